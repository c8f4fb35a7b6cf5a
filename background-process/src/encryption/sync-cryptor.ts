/*
 * Routes each text to a cryptor chosen by vault and schema. The four public encrypt and decrypt
 * methods differ only in the task they hand to `resolveCryptor`, which holds all the rules.
 * Failure has two forms: a missing key is thrown, while a cryptor's own failure comes back as a
 * `CryptoError` value, so callers must handle both.
 */
import { type VaultConfig, vaultKeyOf } from "#shared/records/vault.ts";
import { CryptorVersion } from "./cipher-text.ts";
import { CryptoError } from "./crypto-error.ts";
import type { Cryptor } from "./cryptor.ts";
import type { VaultKeyMap } from "./vault-key-map.ts";

export type EncryptionSchema = "v3" | "v5";

interface Task {
  config: VaultConfig;
  schema: EncryptionSchema;
  purpose: "encrypt" | "decrypt";
}

type Outcome = string | CryptoError;

/** Encrypts and decrypts records for the server, each with the key of its vault. */
export class SyncCryptor {
  readonly legacyPersonal: Cryptor;
  readonly personal: Cryptor | undefined;
  readonly vaults: VaultKeyMap<Cryptor> | undefined;

  /**
   * With only the first argument, personal records in schema "v3" still work, while personal "v5"
   * and every team vault throw.
   */
  constructor(legacyPersonal: Cryptor, personal?: Cryptor, vaults?: VaultKeyMap<Cryptor>) {
    this.legacyPersonal = legacyPersonal;
    this.personal = personal;
    this.vaults = vaults;
  }

  encryptV3(text: string, config: VaultConfig): Outcome {
    return this.resolveCryptor({ config, schema: "v3", purpose: "encrypt" }).encrypt(text);
  }

  encryptV5(text: string, config: VaultConfig): Outcome {
    return this.resolveCryptor({ config, schema: "v5", purpose: "encrypt" }).encrypt(text);
  }

  decryptV3(text: string, config: VaultConfig): Outcome {
    return this.resolveCryptor({ config, schema: "v3", purpose: "decrypt" }).decrypt(text);
  }

  decryptV5(text: string, config: VaultConfig): Outcome {
    return this.resolveCryptor({ config, schema: "v5", purpose: "decrypt" }).decrypt(text);
  }

  /** Throws when there is no key for the vault, so that a record is never encrypted with another vault's key. */
  resolveCryptor({ config, schema, purpose }: Task): Cryptor {
    // Only for the error messages: "v5" becomes "5".
    const number = schema.slice(1);
    const vaultKey = vaultKeyOf(config);
    if (vaultKey === null) {
      // The schema decides only for personal records, where null is the vault key. There is no
      // fallback from `personal` to `legacyPersonal`, since the result would be in the wrong
      // format for "v5".
      const cryptor = schema === "v5" ? this.personal : this.legacyPersonal;
      if (cryptor) return cryptor;
      throw new CryptoError(
        `A non-migrated individual user has tried to ${purpose} data with encryption schema ${number}`,
        CryptorVersion.sodium,
      );
    }
    // A team's vault has one key for both schemas.
    const cryptor = this.vaults?.get(vaultKey);
    // Reached without a cryptor both when no vault keys were given and when the map lacks this
    // vault.
    if (cryptor) return cryptor;
    throw new CryptoError(
      `An individual user has tried to ${purpose} team data (encryption schema: ${number})`,
      CryptorVersion.sodium,
    );
  }
}
