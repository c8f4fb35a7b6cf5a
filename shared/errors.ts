import { registerIpcError } from "./codec/errors.ts";

/** Status of a connection that failed before any response. */
const CONNECTION_ABORTED_STATUS_CODE = 0;

const SSL_VERIFICATION_FAILED_STATUS_CODE = -104;

/** The error, what has caused it, and so on. A failure that needs no report still needs none once it is wrapped. */
export function* withCauses(error: unknown): Generator<unknown> {
  for (let each = error; each; each = each instanceof Error ? each.cause : undefined) yield each;
}

interface HttpErrorFields {
  statusText?: string;
  status?: number;
  responseJSON?: unknown;
  ignorable?: boolean;
}

/** A failed call to the cloud service. */
export class HttpError extends Error {
  status: number;
  statusText: string;
  responseJSON: unknown;
  override name = "HttpError";
  ignorable: boolean;

  constructor({ statusText = "", status = 0, responseJSON, ignorable = false }: HttpErrorFields = {}) {
    super(statusText);
    this.status = status;
    this.statusText = statusText;
    this.responseJSON = responseJSON;
    this.ignorable = ignorable;
  }

  static connectionAborted(): HttpError {
    return new HttpError({ status: CONNECTION_ABORTED_STATUS_CODE, statusText: "error", ignorable: true });
  }

  /** Failures that the server decided on, for which a crash report would be of no use. */
  static ignorableAPIError(error: unknown): boolean {
    return withCauses(error).some(
      (each) => each instanceof HttpError && (each.status > 400 || each.ignorable),
    );
  }

  static networkError(error: unknown): error is HttpError {
    return error instanceof HttpError && (error.status < 100 || error.status >= 600);
  }
}

interface SyncTransportErrorFields {
  message?: string;
  requestId?: string;
  payload?: unknown;
  status?: number;
  ignorable?: boolean;
}

/** A failure reported by the sync socket. */
export class SyncTransportError extends HttpError {
  safeToLog = true;
  requestId: string | undefined;
  override name = "SyncTransportError";

  constructor({ message, requestId, payload, status = 500, ignorable }: SyncTransportErrorFields = {}) {
    super({ statusText: message, responseJSON: payload, status, ignorable });
    this.requestId = requestId;
  }

  get payload(): unknown {
    return this.responseJSON;
  }

  static fromEvent(event: { status?: number; requestId?: string; payload?: unknown }): SyncTransportError {
    return new SyncTransportError({ message: "[SyncWS] Sync transport error", ...event });
  }
}

/** The server's certificate did not pass verification. */
export class SSLVerificationError extends Error {
  override name = "SSLVerificationError";
  status = SSL_VERIFICATION_FAILED_STATUS_CODE;

  constructor() {
    super("We could not verify the SSL certificate.");
  }

  static isInstanceOf(status: unknown): boolean {
    return status === SSL_VERIFICATION_FAILED_STATUS_CODE;
  }
}

/** A dialog was asked for while the same dialog is open. */
export class DialogAlreadyOpened extends Error {
  override name = "DialogAlreadyOpened";
  ignorable = true;
}

/** A failure whose text holds no user data and may be reported in full. */
export class SafeToLogError extends Error {
  override name = "SafeToLogError";
  safeToLog = true;
}

/** The user closed a dialog or cancelled an awaited step. */
export class UserCancelDialogueError extends Error {
  override name = "UserCancelDialogueError";
  ignorable = true;
  /** Set when it was not the user: the process that owed the answer is gone. */
  declare isProcessLost?: true;

  /** A rejection handler that ignores a cancellation and rethrows everything else. */
  static swallow(error: unknown): UserCancelDialogueError {
    if (error instanceof UserCancelDialogueError) return error;
    throw error;
  }
}

/** The abort signal fired while a session was still opening. Callers stop without showing an error. */
export class ConnectionAborted extends Error {
  override name = "Aborted Connection";
}

/** The user's profile could not be refreshed when a sync started; the sync fails with this name as its reason. */
export class FailedToFetchUser extends Error {
  override name = "FailedToFetchUser";
}

for (const errorClass of [
  HttpError,
  SyncTransportError,
  SSLVerificationError,
  DialogAlreadyOpened,
  SafeToLogError,
  UserCancelDialogueError,
  ConnectionAborted,
  FailedToFetchUser,
]) {
  registerIpcError(errorClass);
}
