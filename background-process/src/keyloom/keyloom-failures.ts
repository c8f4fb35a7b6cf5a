import type { KeyloomFailure } from "#shared/actions/keyloom.ts";
import type { ToFailure } from "#shared/actions/requests.ts";
import { HttpError, SafeToLogError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { LoggedOutError } from "../api/logged-out-error.ts";

/** For `catch`: fails with this message, and keeps the error as its cause. */
export const failWith =
  (message: string) =>
  (cause: unknown): never => {
    throw new SafeToLogError(message, { cause });
  };

const isOffline = (error: unknown): boolean =>
  HttpError.networkError(error) || Object(error).isOffline === true;

/** A request's failure with one of two messages. What the service did not cause is logged. */
export const failure =
  (message: string, httpMessage = message): ToFailure =>
  (error): KeyloomFailure => {
    if (error instanceof HttpError) return { message: httpMessage, isOffline: isOffline(error) };
    if (error instanceof Error && !(error instanceof LoggedOutError)) logger.exception(message, error);
    return { message, isOffline: isOffline(error) };
  };

/** For a request that only sends others, and fails as they do. */
export const passOn: ToFailure = (error): KeyloomFailure => ({ message: Object(error).message ?? "" });

/** What the wizard shows under the name. */
export const toCreationFailure: ToFailure = (error, code) => {
  if (isOffline(error)) return { message: "No internet connection" };
  const messages = error instanceof HttpError && Object(error.responseJSON).username;
  const [message] = Array.isArray(messages) ? messages : [];
  return failure(typeof message === "string" ? message : "Something went wrong")(error, code);
};
