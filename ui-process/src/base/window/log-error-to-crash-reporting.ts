import { HttpError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";

/**
 * Reports a failure that a screen has dealt with. What the service refuses or a broken line causes is no fault of the
 * program; a request that the service takes for malformed is.
 */
export function logErrorToCrashReporting(error: unknown, message: string): void {
  const { status } = Object(error);
  const isExpected = status === 0 || (error instanceof HttpError && status !== 400);
  if (!isExpected) logger.exception(message, error);
}
