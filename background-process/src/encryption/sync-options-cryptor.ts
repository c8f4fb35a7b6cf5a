import { applyVaultConfig, type VaultConfig } from "#shared/records/vault.ts";
import type { SyncOptions } from "../sync/sync-options.ts";
import { CryptorVersion, detectCryptorVersion } from "./cipher-text.ts";
import type { CryptoError } from "./crypto-error.ts";

/**
 * Encrypts and decrypts single values for the server, such as a comment or a history item's command, with the key
 * of their vault. Throws a `CryptoError` when the user has no key for that vault.
 */
export class SyncOptionsCryptor {
  #cryptor: SyncOptions["cryptor"];
  #vault: VaultConfig;

  /** Without a vault the value is a personal one. */
  constructor({ cryptor }: Pick<SyncOptions, "cryptor">, vault: Partial<VaultConfig> = {}) {
    this.#cryptor = cryptor;
    this.#vault = applyVaultConfig(vault);
  }

  encrypt(text: string): string | CryptoError {
    return this.#cryptor.encryptV5(text, this.#vault);
  }

  /** Picks the cryptor by the text's format, so that values from before the account's newer keys stay readable. */
  decrypt(text: string): string | CryptoError {
    return detectCryptorVersion(text) === CryptorVersion.sodium
      ? this.#cryptor.decryptV5(text, this.#vault)
      : this.#cryptor.decryptV3(text, this.#vault);
  }
}
