import { HttpError, SafeToLogError, SSLVerificationError } from "#shared/errors.ts";
import { type Failure, failureOf, RequestError, refusalOf, UNEXPLAINED } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { GRPCResponseError } from "./gateway/gateway-errors.ts";

/** Turns an error into a status and a message for the user. */
export function toAuthFailure(error: unknown): Partial<Failure> {
  if (error instanceof SSLVerificationError || error instanceof GRPCResponseError) {
    return { status: error.status, message: error.message };
  }
  if (HttpError.networkError(error)) return { status: 0, message: "Network error" };
  if (error instanceof HttpError) {
    const { status, responseJSON } = error;
    return { status, message: findMessage(responseJSON), responseJSON };
  }
  if (error instanceof SafeToLogError) {
    logger.exception(error.message, error);
    return { status: 0, message: UNEXPLAINED };
  }
  // A nested request has already mapped its error.
  const { status } = failureOf(error);
  return error instanceof RequestError && typeof status === "number" ? error : { status: 0, message: "" };
}

/** The first string in the service's response, whichever field it is about. */
function findMessage(body: unknown): string {
  if (typeof body === "string") return body;
  if (typeof body !== "object" || body === null) return "";
  for (const value of Object.values(body)) {
    const message = findMessage(value);
    if (message) return message;
  }
  return "";
}

/** A password change can fail on several fields; the user is shown one message. */
export function toChangePasswordFailure(error: unknown): Partial<Failure> {
  const status = failureOf(error).status ?? 0;
  const messages: Record<number, string | undefined> = {
    0: (error instanceof RequestError && error.message) || "Network error",
    400: refusalOf(error, "authy_token", "old_password", "new_password", "error"),
    401: refusalOf(error, "detail"),
    429: refusalOf(error, "detail"),
    487: refusalOf(error, "otp_token"),
  };
  // The sign-in gateway reports a plain message, without fields.
  const own = error instanceof GRPCResponseError ? error.message : undefined;
  return { status, message: own || messages[status] || "Unknown error" };
}
