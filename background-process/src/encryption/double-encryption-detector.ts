/*
 * Looks for cipher texts among values that are about to be encrypted and logs an exception for
 * them, without changing or stopping anything. The check of a single value and the check of a
 * record's secret fields end in the same private method, which remembers what it has reported for
 * as long as the detector exists.
 */
import { SafeToLogError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { isAlreadyEncrypted } from "./cipher-text.ts";
import { describeRecord, type ReportedModel, reportKey } from "./reported-model.ts";

export type EncryptionOperation = "set/local" | "recrypt" | "encrypt/db" | "encrypt/backend";

class DoubleEncryptionError extends SafeToLogError {
  override name = "DoubleEncryptionError";

  constructor(operation: EncryptionOperation) {
    super(`Operation: ${operation}`);
  }
}

/** Reports cipher texts that are about to be encrypted again, each record once, and lets them pass. */
export class DoubleEncryptionDetector {
  #reported = new Set<string>();

  detectValue(model: ReportedModel, value: unknown, operation: EncryptionOperation): void {
    if (isAlreadyEncrypted(value)) this.#report(model, operation);
  }

  detectRecord(
    model: ReportedModel,
    record: Record<string, unknown>,
    operation: EncryptionOperation,
    schema?: string,
  ): void {
    const secretFields = [...model.cryptoFields, ...model.sodiumCryptoFields];
    // The search ends at the first hit, so a record with three encrypted fields still leads to one
    // report.
    if (secretFields.some((field) => isAlreadyEncrypted(record[field])))
      this.#report(model, operation, schema);
  }

  #report(model: ReportedModel, operation: EncryptionOperation, schema?: string): void {
    // The schema is not part of the key: the same model and operation under another schema are not
    // reported again.
    const key = reportKey(model, operation);
    if (this.#reported.has(key)) return;
    this.#reported.add(key);
    logger.exception("A cipher text is about to be encrypted again", new DoubleEncryptionError(operation), {
      contexts: { doubleEncryption: { ...describeRecord(model), operation, schema } },
    });
  }
}

export const doubleEncryptionDetector = new DoubleEncryptionDetector();
