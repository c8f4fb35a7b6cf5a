import type { ToFailure } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";

/** Logs why a request failed. The caller only learns that it failed, because the error may contain a secret. */
export const toPlainFailure: ToFailure = (error, code) => {
  logger.exception(code, error);
  return {};
};
