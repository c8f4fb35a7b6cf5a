import { randomUUID } from "node:crypto";
import { keytar, NoKeyStoreError } from "#native/keytar/keytar.ts";
import { deviceSettings } from "#shared/device-settings/device-settings.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { logger } from "#shared/logger/logger.ts";
import { attemptAsync, valueOr } from "#shared/result.ts";
import { LocalCryptoSystem } from "./local-crypto-system.ts";
import { SystemKeychain } from "./system-keychain.ts";

/**
 * The key that encrypts all data on this device. "missing" means that its storage was checked and is empty, and
 * "storeless" that the key is in a key store, of which this session has none. "unreachable" means that it could not be
 * checked, so nothing may be recreated, overwritten or deleted.
 */
export type LocalKey =
  | { status: "found"; key: string }
  | { status: "missing" | "storeless" }
  | { status: "unreachable"; reason: unknown };

type Vault = "keychain" | "localStorage";

export const LOCAL_KEY_ACCOUNT = "localKey";

/** The entries that all installations share, except one from the App Store. */
export const websiteKeychain = new SystemKeychain("vellmar", keytar);
const appStoreKeychain = new SystemKeychain("vellmar (MAS)", keytar);

/** This installation's entries in the system's key store. */
export const systemKeychain = (): SystemKeychain =>
  getEnvironment().installSource === "App Store" ? appStoreKeychain : websiteKeychain;

/** With `holdsRecords`, there is data that depends on the key, even if the settings don't say where it is. */
export async function readLocalKey(holdsRecords = false): Promise<LocalKey> {
  switch (LocalStorage.getLocalKeyVault()) {
    case "keychain":
      try {
        return toLocalKey(await systemKeychain().getPassword(LOCAL_KEY_ACCOUNT));
      } catch (reason) {
        return reason instanceof NoKeyStoreError
          ? { status: "storeless" }
          : { status: "unreachable", reason };
      }
    case "localStorage":
      return toLocalKey(LocalStorage.getLocalKey());
    default:
      return findUnmarkedKey(holdsRecords);
  }
}

/** To be called when `readLocalKey` has answered "missing" or "storeless", and no record needs the former key. */
export async function createLocalKey(): Promise<string> {
  logger.info("Generating a new local crypto system");
  if (await isKeychainUsable()) {
    // Another installation may have created a key meanwhile, or the key store may have opened only after the first
    // check.
    const existing = await systemKeychain().getPassword(LOCAL_KEY_ACCOUNT);
    return confirm("keychain", existing ?? (await addToKeychain(LocalCryptoSystem.generateEncryptionKey())));
  }
  const key = LocalCryptoSystem.generateEncryptionKey();
  LocalStorage.setLocalKey(key);
  return confirm("localStorage", key);
}

/** Whether the system's key store really stores values; some respond but keep nothing. */
export async function isKeychainUsable(): Promise<boolean> {
  const [account, text] = [`trial ${randomUUID()}`, randomUUID()];
  try {
    await systemKeychain().setPassword(account, text);
    const kept = await systemKeychain().getPassword(account);
    return (await systemKeychain().deletePassword(account)) && kept === text;
  } catch (error) {
    logger.info("The system has no usable key store", { reason: String(error) });
    return false;
  }
}

/**
 * On its first start an installation adopts the key of another one. An unreachable key store counts as empty then,
 * because no data of this installation depends on it yet.
 */
async function findUnmarkedKey(holdsRecords: boolean): Promise<LocalKey> {
  const read = await attemptAsync(() => systemKeychain().getPassword(LOCAL_KEY_ACCOUNT));
  if (!read.ok && holdsRecords && !(read.error instanceof NoKeyStoreError))
    return { status: "unreachable", reason: read.error };
  const inKeychain = valueOr(read, null);
  const key = inKeychain ?? LocalStorage.getLocalKey();
  if (!key) return { status: "missing" };
  // From now on data depends on this key, so record where the next start must look for it.
  await markVault(inKeychain ? "keychain" : "localStorage");
  return { status: "found", key };
}

async function addToKeychain(key: string): Promise<string> {
  try {
    await systemKeychain().setPassword(LOCAL_KEY_ACCOUNT, key);
    return key;
  } catch (error) {
    logger.exception("Cannot set a localKey in keychain", error);
    throw error;
  }
}

async function confirm(vault: Vault, key: string): Promise<string> {
  await markVault(vault);
  const confirmed = await readLocalKey();
  if (confirmed.status === "found" && confirmed.key === key) return key;
  const error = new Error("localKey !== confirmedLocalKey");
  logger.exception("Cannot verify the LocalCryptoSystem's key", error);
  throw error;
}

/** Resolves once the marker is on disk, along with a key that was put into the settings. */
async function markVault(vault: Vault): Promise<void> {
  LocalStorage.setLocalKeyVault(vault);
  await deviceSettings.saved();
  logger.setCryptoContext({ localKeyVault: vault });
}

const toLocalKey = (key: string | null): LocalKey => (key ? { status: "found", key } : { status: "missing" });
