import type { AccountFailure } from "#shared/actions/account.ts";
import { HttpError, SafeToLogError, SSLVerificationError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { GRPCResponseError } from "./gateway/gateway-errors.ts";

type Failure = Omit<AccountFailure, "code">;

const UNEXPECTED = { status: 0, message: "Something went wrong, try again." };

/** Turns an error into a status and a message for the user. */
export function toAuthFailure(error: unknown): Failure {
  if (error instanceof SSLVerificationError || error instanceof GRPCResponseError) {
    return { status: error.status, message: error.message };
  }
  if (HttpError.networkError(error)) return { status: 0, message: "Network error" };
  if (error instanceof HttpError) {
    const { status, responseJSON } = error;
    const { detail } = Object(responseJSON);
    return { status, message: findMessage(responseJSON), responseJSON, detail };
  }
  if (error instanceof SafeToLogError) {
    logger.exception(error.message, error);
    return UNEXPECTED;
  }
  // A nested request has already mapped its error.
  if (!(error instanceof Error) && typeof Object(error).status === "number") return error as Failure;
  return { status: 0, message: "" };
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

const firstOf = (value: unknown) => (Array.isArray(value) ? value[0] : value) as string | undefined;

/** A password change can fail on several fields; the user is shown one message. */
export function toChangePasswordFailure(error: unknown): Failure {
  const { status, responseJSON } = { status: 0, responseJSON: undefined, ...Object(error) };
  const body = Object(responseJSON);
  const messages: Record<number, string | undefined> = {
    0: "Network error",
    400: firstOf(body.authy_token ?? body.old_password ?? body.new_password ?? body.error),
    401: body.detail,
    429: body.detail,
    487: firstOf(body.otp_token),
  };
  // The sign-in gateway reports a plain message, without fields.
  const own = error instanceof GRPCResponseError ? error.message : undefined;
  return { status, message: own || messages[status] || "Unknown error" };
}
