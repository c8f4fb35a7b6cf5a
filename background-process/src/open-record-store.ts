import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { logger } from "#shared/logger/logger.ts";
import { LocalCryptoSystem } from "./encryption/local-crypto-system.ts";
import { createLocalKey, type LocalKey, readLocalKey } from "./encryption/local-key.ts";
import { SessionLogCleaner } from "./history/session-log-cleaner.ts";
import { Store } from "./storage/store.ts";

/**
 * Opens what this device keeps of the user's records. While its key cannot be had, nothing is opened, made or
 * deleted: `askToTryAgain` tells the user so, and settles when it is worth another look.
 */
export async function openRecordStore(askToTryAgain: () => Promise<void>): Promise<Store> {
  const { userDataPath, sessionLogsPath } = getEnvironment();
  const databasePath = join(userDataPath, "store", "records.sqlite");
  const store = new Store({ databasePath }, new SessionLogCleaner(sessionLogsPath));
  for (;;) {
    try {
      await mkdir(sessionLogsPath, { recursive: true, mode: 0o700 });
      await store.initWithCryptor(new LocalCryptoSystem(await getLocalKey()));
      if (!LocalStorage.getLocalKeyIsReady()) LocalStorage.setLocalKeyIsReady();
      return store;
    } catch (error) {
      logger.exception("The user's records cannot be opened", error);
      store.database.close();
      await askToTryAgain();
    }
  }
}

async function getLocalKey(): Promise<string> {
  const localKey: LocalKey = await readLocalKey();
  if (localKey.status === "found") return localKey.key;
  if (localKey.status === "unreachable") throw localKey.reason;
  // Records that were sealed with a lost key would be lost for good under a new one.
  if (LocalStorage.getLocalKeyIsReady()) throw new Error("The key of this device is missing");
  return createLocalKey();
}
