import type { CryptoError } from "./crypto-error.ts";

type NoValue = null | undefined;

/** Encrypts and decrypts texts synchronously. A failure is returned as a `CryptoError`, not thrown. */
export interface Cryptor {
  /** Names the cryptor in reports. */
  readonly cryptoName: string;
  /** Set when its keys cannot be used. */
  readonly initializationError?: CryptoError | undefined;
  encrypt(plain: string): string | CryptoError;
  encrypt(plain: string | NoValue): string | NoValue | CryptoError;
  decrypt(sealed: string): string | CryptoError;
  decrypt(sealed: string | NoValue): string | NoValue | CryptoError;
}

/** Passes missing values through, so that subclasses only deal with strings. */
export abstract class TextCryptor implements Cryptor {
  abstract readonly cryptoName: string;

  protected abstract encryptText(plain: string): string | CryptoError;
  protected abstract decryptText(sealed: string): string | CryptoError;

  encrypt(plain: string): string | CryptoError;
  encrypt(plain: string | NoValue): string | NoValue | CryptoError;
  encrypt(plain: string | NoValue): string | NoValue | CryptoError {
    return plain === null || plain === undefined ? plain : this.encryptText(plain);
  }

  decrypt(sealed: string): string | CryptoError;
  decrypt(sealed: string | NoValue): string | NoValue | CryptoError;
  decrypt(sealed: string | NoValue): string | NoValue | CryptoError {
    return sealed === null || sealed === undefined ? sealed : this.decryptText(sealed);
  }
}
