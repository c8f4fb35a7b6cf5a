/*
 * Turns text into base64 cipher text and back with a crypto system built from one key. The actual
 * work is done by `encryptWith` and `decryptWith`, and both directions pass their outcome through
 * `reported`. A failure is therefore logged here and still returned as a `CryptoError` value, so
 * callers have to check what they get.
 */
import { FromEncryptionKey, utils } from "#native/libvellmar/crypto.ts";
import { logger } from "#shared/logger/logger.ts";
import { CryptoError } from "./crypto-error.ts";
import { TextCryptor } from "./cryptor.ts";
import { decryptWith, encryptWith } from "./sodium-text.ts";

/** Encrypts what this device stores on disk: the records and the account's credentials. */
export class LocalCryptoSystem extends TextCryptor {
  readonly cryptoName = "LocalCryptoSystem";
  #system: FromEncryptionKey;

  /** `localKey` is base64, as `generateEncryptionKey` makes it. */
  constructor(localKey: string) {
    super();
    this.#system = new FromEncryptionKey(Buffer.from(localKey, "base64"));
  }

  static generateEncryptionKey(): string {
    return Buffer.from(utils.generateEncryptionKey()).toString("base64");
  }

  protected encryptText(plain: string): string | CryptoError {
    return reported(encryptWith(this.#system, plain, diagnostics));
  }

  protected decryptText(sealed: string): string | CryptoError {
    return reported(decryptWith(this.#system, sealed, diagnostics));
  }
}

/**
 * The label ends up in error messages, as in "LocalCryptoSystem.decrypt has failed with error: …".
 */
const diagnostics = { label: "LocalCryptoSystem" };

function reported(outcome: string | CryptoError): string | CryptoError {
  if (CryptoError.is(outcome)) logger.exception(outcome.message, outcome);
  return outcome;
}
