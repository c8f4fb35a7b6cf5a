import { type Failure, failureOf } from "#shared/failure.ts";

/** 1: no connection, or it was lost; 2: an error that the server reported. */
type SshErrorType = 1 | 2;

/** Why a session could not be started, or has ended. */
export class SshError extends Error {
  override name = "SshError";
  type: SshErrorType;
  code: number | undefined;
  /** The server has rejected the offered credentials, so that the same login would only be refused again. */
  isLoginRefused = false;
  /** The server has hung up at once, as one does that has no room for another login. */
  isTurnedAway = false;

  constructor(message: string, type: SshErrorType, code?: number) {
    super(message);
    this.type = type;
    this.code = code;
  }

  /** The server has said why it disconnects. */
  get isServersWord(): boolean {
    return this.type === 2 && this.code !== undefined;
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

/** Turns a system or protocol error into one that the user can understand. */
export function toSshError(error: unknown): SshError {
  if (error instanceof SshError) return error;
  const { message, code, level, errno, errors } = failureOf<
    Failure & { level?: string; errno?: number; errors?: unknown[] }
  >(error);
  // A name with several addresses fails once for each of them.
  if (errors?.[0]) return toSshError(errors[0]);
  if (typeof code === "string") return new SshError(networkFailures[code] ?? message, 1, errno);
  if (typeof code === "number") return new SshError(message, 2, code);
  if (level === "client-timeout") return new SshError("The server does not answer", 1);
  return new SshError(message, level === "handshake" ? 2 : 1);
}
