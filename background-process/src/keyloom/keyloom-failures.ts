import type { ToFailure } from "#shared/actions/requests.ts";
import { HttpError, SafeToLogError } from "#shared/errors.ts";
import { failureOf, hasStatus, RequestError } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { LoggedOutError } from "../api/logged-out-error.ts";

/** For `catch`: fails with this message, and keeps the error as its cause. */
export const failWith =
  (message: string) =>
  (cause: unknown): never => {
    throw new SafeToLogError(message, { cause });
  };

const isOffline = (error: unknown): boolean => HttpError.networkError(error) || hasStatus(error, 0);

/** A request's failure with one of two messages. What the service did not cause is logged. */
export const failure =
  (message: string, httpMessage = message): ToFailure =>
  (error) => {
    const status = isOffline(error) ? 0 : undefined;
    if (error instanceof HttpError) return { message: httpMessage, status };
    if (!(error instanceof RequestError || error instanceof LoggedOutError)) logger.exception(message, error);
    return { message, status };
  };

/** For a request that only sends others, and fails as they do. */
export const passOn: ToFailure = (error) => ({ message: failureOf(error).message });

/** What the wizard shows under the name. */
export const toCreationFailure: ToFailure = (error, code) => {
  if (isOffline(error)) return { message: "No internet connection" };
  const messages = error instanceof HttpError && Object(error.responseJSON).username;
  const [message] = Array.isArray(messages) ? messages : [];
  return failure(typeof message === "string" ? message : "Something went wrong")(error, code);
};
