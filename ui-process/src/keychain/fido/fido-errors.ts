import { failureOf } from "#shared/failure.ts";
import { explainFidoFailure } from "#shared/fido/explain-failure.ts";
import { logger } from "#shared/logger/logger.ts";

const INTERNAL_ERROR = "An internal error occurred.";

/** What the user is told of a failure. One that has no explanation is reported. */
export function sanitizeAndLogFidoError(error: unknown): string {
  const { message } = failureOf(error);
  const text = explainFidoFailure({ message });
  if (!text) logger.exception(`Internal fido error occurred: ${message}`, error);
  return text ?? INTERNAL_ERROR;
}
