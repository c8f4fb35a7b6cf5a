import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { type CredentialName, credentialNames } from "#shared/device-settings/secret-settings.ts";
import type { Cryptor } from "./cryptor.ts";
import type { PersonalV3Credentials } from "./rncryptor.ts";
import type { KeyPairText, PersonalV4Credentials } from "./vault-cryptors.ts";

const rnCryptorSet = ["encryptionKey", "hmacKey", "encryptionSalt", "hmacSalt"] as const;
const keySet = ["privateKey", "publicKey", "personalKey"] as const;
type CredentialSet<Name extends CredentialName> = Record<Name, string>;

/**
 * How much of the account survives a restart. "Without sharing" means that the key pair or the personal key is
 * missing.
 */
type PasswordRememberStatus = "remembered" | "remembered-without-sharing" | "not-remembered";

/**
 * The signed-in account's secrets: in memory for this run, and on disk encrypted with the device's key. If the user
 * does not want to be remembered, they stay in memory only.
 */
export class CredentialsStorage {
  #cache = new Map<CredentialName, string>();
  #cryptor: Cryptor | undefined;
  #isRemembering = true;

  /** Until this is called, nothing is read from or written to disk. */
  setLocalCryptoSystem(cryptor: Cryptor): void {
    this.#cryptor = cryptor;
  }

  passwordRememberStatus(): PasswordRememberStatus {
    // Also true for a value that can no longer be decrypted: the user still asked to be remembered.
    const isPersisted = (name: CredentialName) => LocalStorage.getCredential(name) !== null;
    if (!isPersisted("apiKey") || !rnCryptorSet.every(isPersisted)) return "not-remembered";
    return keySet.every(isPersisted) ? "remembered" : "remembered-without-sharing";
  }

  getCredential(name: CredentialName): string | null {
    const cached = this.#cache.get(name);
    if (cached !== undefined) return cached;
    const persisted = this.getPersistedCredential(name);
    if (persisted !== null) this.#cache.set(name, persisted);
    return persisted;
  }

  /** Empty for a value that can no longer be decrypted. */
  getPersistedCredential(name: CredentialName): string | null {
    const sealed = LocalStorage.getCredential(name);
    return sealed === null || !this.#cryptor ? null : String(this.#cryptor.decrypt(sealed));
  }

  setCredential(name: CredentialName, value: string): void {
    this.#cache.set(name, value);
    if (!this.#isRemembering) return;
    const sealed = this.#cryptor?.encrypt(value);
    LocalStorage.setCredential(name, typeof sealed === "string" ? sealed : null);
  }

  removeCredential(name: CredentialName, fromCache: boolean): void {
    LocalStorage.removeCredential(name);
    if (fromCache) this.#cache.delete(name);
  }

  deleteAllCredentials(): void {
    this.#isRemembering = true;
    this.#removeAll(credentialNames, true);
  }

  /**
   * For a user who does not want to be remembered. Values in memory last until the program ends, and values set
   * later in this session, such as renewed tokens, are not written to disk either.
   */
  deleteAllPersistedCredentials(): void {
    this.#isRemembering = false;
    this.#removeAll(credentialNames, false);
  }

  getApiKey(): string | null {
    return this.getCredential("apiKey");
  }

  setApiKey(token: string): void {
    this.setCredential("apiKey", token);
  }

  getSalts(): PersonalV3Credentials["salts"] | null {
    const salts = this.#getSet(["encryptionSalt", "hmacSalt"]);
    return salts && { encryption: salts.encryptionSalt, hmac: salts.hmacSalt };
  }

  getKeyPair(): KeyPairText | null {
    return this.#getSet(["privateKey", "publicKey"]);
  }

  setKeyPair({ privateKey, publicKey }: KeyPairText): void {
    this.#setSet({ privateKey, publicKey });
  }

  getPersonalV3Credentials(): PersonalV3Credentials | null {
    const set = this.getRNCryptorSet();
    if (!set) return null;
    const { encryptionKey, hmacKey, encryptionSalt, hmacSalt } = set;
    return { encryptionKey, hmacKey, salts: { encryption: encryptionSalt, hmac: hmacSalt } };
  }

  setPersonalV3Credentials({ encryptionKey, hmacKey, salts }: PersonalV3Credentials): void {
    this.setRNCryptorSet({ encryptionKey, hmacKey, encryptionSalt: salts.encryption, hmacSalt: salts.hmac });
  }

  getPersonalV4Credentials(): PersonalV4Credentials | null {
    const set = this.getKeySet();
    return set && { key: set.personalKey };
  }

  setPersonalV4Credentials({ key }: PersonalV4Credentials): void {
    this.setCredential("personalKey", key);
  }

  getRNCryptorSet(): CredentialSet<(typeof rnCryptorSet)[number]> | null {
    return this.#getSet(rnCryptorSet);
  }

  setRNCryptorSet(values: CredentialSet<(typeof rnCryptorSet)[number]>): void {
    this.#setSet(values);
  }

  getKeySet(): CredentialSet<(typeof keySet)[number]> | null {
    return this.#getSet(keySet);
  }

  setKeySet(values: CredentialSet<(typeof keySet)[number]>): void {
    this.#setSet(values);
  }

  /** Returns the set only if every member has a value. */
  #getSet<Name extends CredentialName>(names: readonly Name[]): CredentialSet<Name> | null {
    const values = names.map((name) => [name, this.getCredential(name)] as const);
    return values.every(([, value]) => value) ? (Object.fromEntries(values) as CredentialSet<Name>) : null;
  }

  /** Skips keys that are not credentials, which records of an older version may contain. */
  #setSet(values: Partial<Record<CredentialName, string>>): void {
    for (const name of credentialNames) if (name in values) this.setCredential(name, values[name]!);
  }

  #removeAll(names: readonly CredentialName[], fromCache: boolean): void {
    for (const name of names) this.removeCredential(name, fromCache);
  }
}
