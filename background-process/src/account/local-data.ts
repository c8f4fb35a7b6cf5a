import { mkdir } from "node:fs/promises";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { logger } from "#shared/logger/logger.ts";
import type { CredentialsStorage } from "../encryption/credentials-storage.ts";
import { CryptoError } from "../encryption/crypto-error.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import { legacyLocalCryptor } from "../encryption/legacy-local-cryptor.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import {
  createLocalKey,
  isKeychainUsable,
  LOCAL_KEY_ACCOUNT,
  readLocalKey,
  systemKeychain,
} from "../encryption/local-key.ts";
import { migrateKeychainFromWebsiteToMAS } from "../encryption/migrate-keychain-to-app-store.ts";
import { migrateLocalKeyInKeychain } from "../encryption/migrate-local-key-in-keychain.ts";
import { MigrationCryptor } from "../encryption/migration-cryptor.ts";
import { MigrationLog } from "../encryption/migration-log.ts";
import type { SettingsCollection } from "../storage/settings-collection.ts";
import type { Store } from "../storage/store.ts";

/** Opens what this device keeps under its own key, and moves older installations to that. */
export class LocalData {
  readonly #store: Store;
  readonly #settings: SettingsCollection;
  readonly #credentials: CredentialsStorage;
  readonly #migrations = new MigrationLog();
  #localCryptoSystem: LocalCryptoSystem | undefined;

  constructor(store: Store, settings: SettingsCollection, credentials: CredentialsStorage) {
    this.#store = store;
    this.#settings = settings;
    this.#credentials = credentials;
  }

  /** Fails while the key of this device cannot be had; then nothing is opened, made or deleted. */
  async open(): Promise<void> {
    await mkdir(getEnvironment().sessionLogsPath, { recursive: true, mode: 0o700 });
    await migrateKeychainFromWebsiteToMAS();
    const { key, isNew } = await getLocalKey();
    const localCryptoSystem = new LocalCryptoSystem(key);
    this.#localCryptoSystem = localCryptoSystem;
    await this.#openStore(localCryptoSystem, isNew);
    this.#credentials.setLocalCryptoSystem(localCryptoSystem);
    if (!this.#migrations.hasSecureDataMigration()) await this.#migrateSecureData();
    if (!this.#migrations.hasKeyStoreCleanupMigration()) await this.#cleanUpKeychain();
  }

  /** Some package formats hide the entry of an older build from a newer one. */
  async tryToMigrateSnapLocalKey(): Promise<void> {
    logger.info(`Migrating ${LOCAL_KEY_ACCOUNT} on Snapcraft`);
    if (getEnvironment().installSource !== "Snapcraft") {
      logger.info(`Skipping ${LOCAL_KEY_ACCOUNT} migration, install source is not Snapcraft`);
    } else if (this.#migrations.hasSnapLocalKeyMigration()) {
      logger.info(`Skipping ${LOCAL_KEY_ACCOUNT} migration, already migrated`);
    } else if ((await migrateLocalKeyInKeychain(systemKeychain(), LOCAL_KEY_ACCOUNT)) === "migrated") {
      this.#migrations.addSnapLocalKeyMigration();
    }
  }

  /** Seals everything with the key of this device that is still sealed as `current` can read it. */
  async tryToMigrateToLocalCryptoSystem(current: Cryptor): Promise<void> {
    if (LocalStorage.getLocalKeyIsReady()) return;
    if (!this.#localCryptoSystem) {
      logger.exception("Cannot start migration because a local crypto system is unavailable");
      return;
    }
    logger.info("Beginning a local crypto system migration");
    await this.#store.updateCryptor(new MigrationCryptor(current, this.#localCryptoSystem));
    await this.#store.updateCryptor(this.#localCryptoSystem, true);
    this.#markAsReady();
    logger.info("Finished a local crypto system migration");
  }

  async #openStore(localCryptoSystem: LocalCryptoSystem, isNewKey: boolean): Promise<void> {
    if (LocalStorage.getLocalKeyIsReady()) {
      logger.info("init store with localCryptoSystem");
      logger.setCryptoContext({ initial: localCryptoSystem.cryptoName });
      return this.#store.initWithCryptor(localCryptoSystem);
    }
    if (!isNewKey && (await this.#openMoved(localCryptoSystem))) return this.#markAsReady();
    const hasUserInfo = Boolean(this.#settings.getDeprecatedUserStr());
    logger.info("init store with RNCryptor", { localKeyIsReady: false, isNewKey, hasUserInfo });
    const legacy = await legacyLocalCryptor();
    logger.setCryptoContext({ initial: legacy.cryptoName, generatedLocalSystem: isNewKey });
    // A run that has ended on the way to the local key can have left texts of both kinds.
    await this.#store.initWithCryptor(isNewKey ? legacy : new MigrationCryptor(legacy, localCryptoSystem));
    // What a user's own password has sealed can only be read once he has typed it.
    if (!hasUserInfo) await this.tryToMigrateToLocalCryptoSystem(legacy);
  }

  /** Whether everything is sealed with the local key already: the last run has ended before it could say so. */
  async #openMoved(localCryptoSystem: LocalCryptoSystem): Promise<boolean> {
    try {
      await this.#store.initWithCryptor(localCryptoSystem);
      return true;
    } catch (error) {
      if (!CryptoError.is(error)) throw error;
      return false;
    }
  }

  #markAsReady(): void {
    LocalStorage.setLocalKeyIsReady();
    logger.setCryptoContext({ migratedToLocalSystem: true });
  }

  /** Credentials once lay beside the settings. */
  async #migrateSecureData(): Promise<void> {
    logger.info("ApiFacade: Migrating secure data");
    try {
      const secureData = this.#settings.getDeprecatedUserData();
      if (secureData) {
        const { api_key, encryption_key, encryption_salt, hmac_key, hmac_salt } = secureData;
        this.#credentials.setRNCryptorSet({
          encryptionKey: encryption_key,
          encryptionSalt: encryption_salt,
          hmacKey: hmac_key,
          hmacSalt: hmac_salt,
        });
        this.#credentials.setApiKey(api_key);
        await this.#settings.setUserData(null);
      }
      this.#migrations.addSecureDataMigration();
    } catch (error) {
      logger.exception(
        "Cannot move credentials from the settings database to the local crypto system",
        error,
      );
    }
  }

  /** Once, the key store held the credentials, too; now it holds the key of this device alone. */
  async #cleanUpKeychain(): Promise<void> {
    if (!(await isKeychainUsable())) return;
    logger.info("ApiFacade: Migrating keychain");
    const entries = await systemKeychain()
      .findCredentials()
      .catch((error) => {
        logger.exception("Cannot get a list of secure data from keychain", error);
      });
    if (!entries) return;
    const old = entries.filter(({ account }) => account !== LOCAL_KEY_ACCOUNT);
    const removals = await Promise.allSettled(
      old.map(({ account }) => systemKeychain().deletePassword(account)),
    );
    const failed = removals.find((removal) => removal.status === "rejected");
    if (failed) logger.exception("Cannot remove secure data from keychain", failed.reason);
    else this.#migrations.addKeyStoreCleanupMigration();
  }
}

async function getLocalKey(): Promise<{ key: string; isNew: boolean }> {
  const localKey = await readLocalKey();
  if (localKey.status === "found") return { key: localKey.key, isNew: false };
  if (localKey.status === "unreachable") throw localKey.reason;
  // Records that were sealed with a lost key would be lost for good under a new one.
  if (LocalStorage.getLocalKeyIsReady()) throw new Error("The key of this device is missing");
  return { key: await createLocalKey(), isNew: true };
}
