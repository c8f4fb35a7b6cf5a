/*
 * Chooses between two cryptors by looking at the format of each text, so a collection with a mix
 * of old and new cipher texts can be read through one object.
 */
import { logger } from "#shared/logger/logger.ts";
import { CryptorVersion, detectCryptorVersion } from "./cipher-text.ts";
import type { CryptoError } from "./crypto-error.ts";
import { type Cryptor, TextCryptor } from "./cryptor.ts";

/** Decrypts both cipher formats, so that records can be loaded while they are being migrated to the local key. */
export class MigrationCryptor extends TextCryptor {
  readonly cryptoName = "MigrationCryptor";
  #rnCryptor: Cryptor;
  #sodiumCryptor: Cryptor;

  constructor(rnCryptor: Cryptor, sodiumCryptor: Cryptor) {
    super();
    this.#rnCryptor = rnCryptor;
    this.#sodiumCryptor = sodiumCryptor;
  }

  protected encryptText(plain: string): string | CryptoError {
    // The call is logged as an error but still answered, in the newer format.
    logger.exception("MigrationCryptor must not encrypt anything");
    return this.#sodiumCryptor.encrypt(plain);
  }

  protected decryptText(sealed: string): string | CryptoError {
    // Any version other than sodium, an unrecognised one included, goes to `#rnCryptor`.
    const isSodium = detectCryptorVersion(sealed) === CryptorVersion.sodium;
    return (isSodium ? this.#sodiumCryptor : this.#rnCryptor).decrypt(sealed);
  }
}
