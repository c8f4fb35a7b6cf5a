import { explainFidoFailure } from "#shared/fido/explain-failure.ts";
import { logger } from "#shared/logger/logger.ts";

const INTERNAL_ERROR = "An internal error occurred.";

export const messageOf = (error: unknown): string => String(Object(error).message);

/** What the user is told of a failure. One that has no explanation is reported. */
export function sanitizeAndLogFidoError(error: unknown): string {
  const text = explainFidoFailure({ message: messageOf(error) });
  if (!text) logger.exception(`Internal fido error occurred: ${messageOf(error)}`, error);
  return text ?? INTERNAL_ERROR;
}
