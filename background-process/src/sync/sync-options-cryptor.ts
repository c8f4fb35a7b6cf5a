import { applyVaultConfig, type VaultConfig } from "#shared/records/vault.ts";
import { CryptorVersion, detectCryptorVersion } from "../encryption/cipher-text.ts";
import type { CryptoError } from "../encryption/crypto-error.ts";
import type { SyncOptions } from "./sync-options.ts";

/**
 * Seals and opens single values for the server, such as a comment or the command of a history item, with the key of
 * the vault that they belong to. Raises a `CryptoError` when the user has no key for it.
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

  /** By the form of the text: what was sealed before the account had its newer keys stays readable. */
  decrypt(text: string): string | CryptoError {
    return detectCryptorVersion(text) === CryptorVersion.sodium
      ? this.#cryptor.decryptV5(text, this.#vault)
      : this.#cryptor.decryptV3(text, this.#vault);
  }
}
