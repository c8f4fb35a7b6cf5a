import { createHash } from "node:crypto";
import { CryptorVersion, detectCryptorVersion } from "./cipher-text.ts";
import { CryptoError } from "./crypto-error.ts";
import { TextCryptor } from "./cryptor.ts";
import {
  derivePersonalV3Credentials,
  type PersonalV3Credentials,
  RNCryptor,
  RNCryptorError,
} from "./rncryptor.ts";

/**
 * The legacy cipher format, used for the account's records in schema "v3" and for local data from before the local
 * key.
 */
export class LegacyBaseCryptor extends TextCryptor {
  readonly cryptoName = "LegacyBaseCryptor";
  readonly cryptor: RNCryptor;

  constructor(credentials: PersonalV3Credentials) {
    super();
    this.cryptor = new RNCryptor(credentials);
  }

  /** The hash that the server accepts as proof of a password. */
  static generateHash(text: string): string {
    return createHash("sha256").update(text).digest("hex");
  }

  getCryptor(): RNCryptor {
    return this.cryptor;
  }

  /** How the cryptor is set up, without its secrets. */
  getSettings() {
    const { version, salts } = this.cryptor.settings;
    return { version, salts: { ...salts } };
  }

  protected encryptText(plain: string): string | CryptoError {
    // Old stores hold numbers in fields that are encrypted today.
    if (typeof plain !== "string") return plain;
    try {
      return this.cryptor.encrypt(Buffer.from(plain)).toString("base64");
    } catch (error) {
      return toEncryptError(error);
    }
  }

  protected decryptText(sealed: string): string | CryptoError {
    if (typeof sealed !== "string" || sealed === "") return sealed;
    try {
      return this.cryptor.decrypt(Buffer.from(sealed, "base64")).toString();
    } catch (error) {
      return toDecryptError(sealed, error);
    }
  }
}

/** The cryptor that a new password will have, with the salts that the server has issued for it. */
export function legacyPasswordCryptor(
  encryptionSalt: string,
  hmacSalt: string,
  password: string,
): LegacyBaseCryptor {
  return new LegacyBaseCryptor(
    derivePersonalV3Credentials(password, { encryption: encryptionSalt, hmac: hmacSalt }),
  );
}

function toDecryptError(sealed: string, error: unknown): CryptoError {
  if (!(error instanceof RNCryptorError)) {
    return new CryptoError("RNCryptor decryption unknown error", CryptorVersion.unknown, error);
  }
  switch (detectCryptorVersion(sealed)) {
    case CryptorVersion.sodium:
      return new CryptoError(
        "RNCryptor has tried to decrypt a Sodium encrypted message",
        CryptorVersion.sodium,
        error,
      );
    case CryptorVersion.rnCryptorCurrentVersion:
      return new CryptoError(
        "RNCryptor decryption has failed",
        CryptorVersion.rnCryptorCurrentVersion,
        error,
      );
    default:
      return new CryptoError(
        "RNCryptor has got a ciphertext with an unknown version",
        CryptorVersion.unknown,
        error,
      );
  }
}

function toEncryptError(error: unknown): CryptoError {
  const isOwn = error instanceof RNCryptorError;
  const message = isOwn ? "RNCryptor encryption has failed" : "RNCryptor encryption unknown error";
  return new CryptoError(message, CryptorVersion.unknown, error);
}
