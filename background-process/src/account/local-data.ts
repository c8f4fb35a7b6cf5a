import { mkdir } from "node:fs/promises";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import type { LostKeyProblem } from "#shared/device-settings/lost-key.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import type { CredentialsStorage } from "../encryption/credentials-storage.ts";
import { CryptoError } from "../encryption/crypto-error.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import { hasLegacyLocalKey, legacyLocalCryptor } from "../encryption/legacy-local-cryptor.ts";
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
import type { SettingsCollection } from "../storage/local-tables/settings-collection.ts";
import type { Store } from "../storage/store.ts";

/** The key with which the records were encrypted cannot be had: no start will ever read them without it. */
export class DecryptionKeyNotFoundError extends Error {
  override name = "DecryptionKeyNotFoundError";
  readonly problem: LostKeyProblem;

  constructor(problem: LostKeyProblem) {
    super(`The key of this device is lost: ${problem}`);
    this.problem = problem;
  }
}

/** Opens the data that is encrypted with this device's key, and migrates older installations to that key. */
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

  /** Encrypts with this device's key, once the data is open. */
  get cryptor(): Cryptor {
    invariant(this.#localCryptoSystem);
    return this.#localCryptoSystem;
  }

  /** Fails while this device's key is unavailable; nothing is then opened, created or deleted. */
  async open(): Promise<void> {
    await mkdir(getEnvironment().sessionLogsPath, { recursive: true, mode: 0o700 });
    await migrateKeychainFromWebsiteToMAS();
    const { key, isNew } = await this.#getLocalKey();
    const localCryptoSystem = new LocalCryptoSystem(key);
    this.#localCryptoSystem = localCryptoSystem;
    try {
      await this.#openStore(localCryptoSystem, isNew);
    } catch (error) {
      // The key may be another computer's, to which the data folder was copied.
      const isForeign = CryptoError.is(error) && !(await this.#isReadable(localCryptoSystem));
      throw isForeign ? new DecryptionKeyNotFoundError("unfit") : error;
    }
    this.#credentials.setLocalCryptoSystem(localCryptoSystem);
    if (!this.#migrations.hasSecureDataMigration()) await this.#migrateSecureData();
    if (!this.#migrations.hasKeyStoreCleanupMigration()) await this.#cleanUpKeychain();
  }

  /** In some package formats a newer build cannot see the key store entry of an older one. */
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

  /** Re-encrypts everything that `current` can decrypt with this device's key. */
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

  async #getLocalKey(): Promise<{ key: string; isNew: boolean }> {
    const { databaseMetadataRepository: metadata } = this.#store;
    await metadata.init();
    const localKey = await readLocalKey(metadata.isSealed);
    if (localKey.status === "found") return { key: localKey.key, isNew: false };
    if (localKey.status === "unreachable") throw localKey.reason;
    // Creating a new key would make the records encrypted with the missing one unreadable for good. The settings that
    // tell of that key may be lost, too.
    const isNeeded =
      localKey.status === "storeless" ||
      LocalStorage.getLocalKeyIsReady() ||
      (metadata.isSealed && !(await this.#isReadable()));
    if (isNeeded) throw new DecryptionKeyNotFoundError(localKey.status);
    return { key: await createLocalKey(), isNew: true };
  }

  /** Whether the stored records can be read with this cryptor, or with the one from before there was a local key. */
  async #isReadable(cryptor?: Cryptor): Promise<boolean> {
    const { databaseMetadataRepository: metadata } = this.#store;
    if (cryptor && metadata.isSealedWith(cryptor)) return true;
    return hasLegacyLocalKey() && metadata.isSealedWith(await legacyLocalCryptor());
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
    // An interrupted migration to the local key can leave cipher texts of both kinds.
    await this.#store.initWithCryptor(isNewKey ? legacy : new MigrationCryptor(legacy, localCryptoSystem));
    // Data encrypted with the user's password can only be read after they have typed it.
    if (!hasUserInfo) await this.tryToMigrateToLocalCryptoSystem(legacy);
  }

  /** Whether everything is already encrypted with the local key, because the last run ended before recording that. */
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

  /** Older versions stored credentials next to the settings. */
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

  /** Older versions also kept the credentials in the key store; now it only holds this device's key. */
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
