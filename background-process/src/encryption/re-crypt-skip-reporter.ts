/*
 * Logs a skipped field with the record's identity and the kind of value found, but never the value
 * itself. A set of keys built from record and field suppresses repeats.
 */
import { logger } from "#shared/logger/logger.ts";
import { CryptoError } from "./crypto-error.ts";
import { describeRecord, type ReportedModel, reportKey } from "./reported-model.ts";

/** Reports, once per field, secret fields that re-encryption copied unchanged. */
export class ReCryptSkipReporter {
  #reported = new Set<string>();

  report(model: ReportedModel, field: string, value: unknown): void {
    const key = reportKey(model, field);
    if (this.#reported.has(key)) return;
    this.#reported.add(key);
    logger.exception("reCrypt skipped a non-string crypto value", undefined, {
      contexts: { reCryptSkip: { ...describeRecord(model), field, valueType: describeValueType(value) } },
    });
  }
}

function describeValueType(value: unknown): string {
  // Checked first, because `typeof` would only say "object" for an error, as it does for null.
  if (CryptoError.is(value)) return "CryptoError";
  return Array.isArray(value) ? "array" : typeof value;
}

/**
 * Sharing this instance makes the suppression span its users.
 */
export const reCryptSkipReporter = new ReCryptSkipReporter();
