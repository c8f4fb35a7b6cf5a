import { registerIpcError } from "../codec/errors.ts";

/** The disconnect reason whenever the user asked for the end. */
export const FORCED_TO_CLOSE_BY_USER = "Forced to close by user";

/** The type of the error with which a session ends that the other side has ended, and nothing has gone wrong. */
export const SESSION_ENDED = 3;

/** A connection that could not be made, or was lost. */
export class ConnectionError extends Error {
  override name = "ConnectionError";
  ignorable = true;
  code: number | undefined;
  /** 1: no or a lost connection; 2: the server answered; 3: the other side has ended the session; others unknown. */
  type: number | undefined;
  isLoginRefused: boolean;

  constructor(
    message?: string,
    { code, type, isLoginRefused = false }: { code?: number; type?: number; isLoginRefused?: boolean } = {},
  ) {
    super(message);
    this.code = code;
    this.type = type;
    this.isLoginRefused = isLoginRefused;
  }

  isCancelError(): boolean {
    return this.message === "operation cancelled";
  }

  static isCanceledByUser(reason?: string | null): boolean {
    return reason === FORCED_TO_CLOSE_BY_USER;
  }

  /** A refused login would only be refused again, until the server locks the account. */
  possibleToReconnect(): boolean {
    return !this.isLoginRefused;
  }
}

registerIpcError(ConnectionError);
