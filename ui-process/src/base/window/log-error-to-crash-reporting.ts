import { HttpError } from "#shared/errors.ts";
import { hasStatus } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";

/**
 * Reports an error that a screen has handled. Refusals by the service and network failures are not faults of the
 * program; a request that the service considers malformed is.
 */
export function logErrorToCrashReporting(error: unknown, message: string): void {
  const isExpected = hasStatus(error, 0) || (error instanceof HttpError && error.status !== 400);
  if (!isExpected) logger.exception(message, error);
}
