import { DeviceSettings, deviceSettings } from "#shared/device-settings/device-settings.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { CredentialsStorage } from "./credentials-storage.ts";
import { LocalCryptoSystem } from "./local-crypto-system.ts";
import { createLocalKey, readLocalKey } from "./local-key.ts";

/** What one start of the background process has found, as a line on the program's console. */
export interface DeviceKeysReport {
  pid: number;
  status: "created" | "found" | "missing" | "unreachable";
  key?: string;
  /** The token that an earlier start has left behind. */
  foundToken?: string | null;
  token?: string | null;
}

export const REPORT_MARK = "device keys: ";
export const TOKEN = "token of the signed-in account";

// Loaded into the program's processes before their own code. In the background process it does what a start and a
// sign-in do with the keys of this device, as soon as the device settings are there.
if (process.argv[1]?.endsWith("start-background.ts")) {
  deviceSettings.follow = (...args) => {
    DeviceSettings.prototype.follow.apply(deviceSettings, args);
    void signIn().then((report) =>
      console.log(REPORT_MARK + JSON.stringify({ pid: process.pid, ...report })),
    );
  };
}

async function signIn(): Promise<Omit<DeviceKeysReport, "pid">> {
  const isFirstStart = LocalStorage.getLocalKeyVault() === null;
  const localKey = await readLocalKey();
  const isNew = localKey.status === "missing" && isFirstStart;
  const key = localKey.status === "found" ? localKey.key : isNew ? await createLocalKey() : undefined;
  if (!key) return { status: localKey.status };

  const credentials = new CredentialsStorage();
  credentials.setLocalCryptoSystem(new LocalCryptoSystem(key));
  const foundToken = credentials.getApiKey();
  if (!foundToken) {
    credentials.setRNCryptorSet({ encryptionKey: "a", hmacKey: "b", encryptionSalt: "c", hmacSalt: "d" });
    credentials.setApiKey(TOKEN);
    if (process.env.FORGET_PASSWORD) credentials.deleteAllPersistedCredentials();
    await deviceSettings.saved();
  }
  return { status: isNew ? "created" : localKey.status, key, foundToken, token: credentials.getApiKey() };
}
