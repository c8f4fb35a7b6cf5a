import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { logger } from "#shared/logger/logger.ts";
import { isKeychainUsable, LOCAL_KEY_ACCOUNT, systemKeychain, websiteKeychain } from "./local-key.ts";

/**
 * An installation from the App Store has key-store entries of its own. Where it takes over the data of one from the
 * website, it needs that one's key. Never fails: the next start tries again.
 */
export async function migrateKeychainFromWebsiteToMAS(): Promise<void> {
  if (!(await isMigrationDue())) return;
  logger.info("Beginning keychain migration to MAS");
  const keyInSettings = LocalStorage.getLocalKey();
  try {
    const key = keyInSettings || (await websiteKeychain.getPassword(LOCAL_KEY_ACCOUNT));
    if (!key) return logger.info("No local key in website keychain; nothing to migrate to MAS");
    await systemKeychain().setPassword(LOCAL_KEY_ACCOUNT, key);
    logger.info(
      keyInSettings
        ? "Migrated local key from local storage to MAS keychain"
        : "Migrated local key from website keychain to MAS keychain",
    );
  } catch (error) {
    logger.exception(
      keyInSettings
        ? "Cannot migrate local key from local storage to keychain for MAS"
        : "Cannot migrate keychain from website to MAS",
      error,
    );
  }
}

async function isMigrationDue(): Promise<boolean> {
  if (getEnvironment().installSource !== "App Store" || !LocalStorage.getLocalKeyIsReady()) return false;
  if (!(await isKeychainUsable())) return false;
  // An entry that cannot be read may still be there, and must not be overwritten.
  return systemKeychain()
    .getPassword(LOCAL_KEY_ACCOUNT)
    .then(
      (key) => !key,
      () => false,
    );
}
