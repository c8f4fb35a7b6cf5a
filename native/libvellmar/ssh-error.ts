/** 1: there is no connection, or it was lost; 2: all that the server has answered. */
export type SshErrorType = 1 | 2;

/** Why there is no session, or no longer one. */
export class SshError extends Error {
  override name = "SshError";
  type: SshErrorType;
  code: number | undefined;
  /** The server wants none of what it was offered to log in with. */
  isLoginRefused = false;

  constructor(message: string, type: SshErrorType, code?: number) {
    super(message);
    this.type = type;
    this.code = code;
  }
}

const networkFailures: Record<string, string> = {
  ECONNREFUSED: "Connection refused",
  ECONNRESET: "The connection was lost",
  EPIPE: "The connection was lost",
  EHOSTUNREACH: "No route to the host",
  ENETUNREACH: "The network is unreachable",
  ETIMEDOUT: "Connection timed out",
  ENOTFOUND: "The host name could not be found",
  EAI_AGAIN: "The host name could not be looked up",
};

/** What a user can make of an error of the system or of the protocol. */
export function toSshError(error: unknown): SshError {
  if (error instanceof SshError) return error;
  const { message, code, level, errno, errors } = error as NodeJS.ErrnoException & {
    level?: string;
    errors?: unknown[];
  };
  // A name with several addresses fails once for each of them.
  if (errors?.[0]) return toSshError(errors[0]);
  if (typeof code === "string") return new SshError(networkFailures[code] ?? message, 1, errno);
  if (typeof code === "number") return new SshError(message, 2, code);
  if (level === "client-timeout") return new SshError("The server does not answer", 1);
  return new SshError(message, level === "handshake" ? 2 : 1);
}
