import { DeviceSettings, deviceSettings } from "#shared/device-settings/device-settings.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { CredentialsStorage } from "./credentials-storage.ts";
import { LocalCryptoSystem } from "./local-crypto-system.ts";
import { type LocalKey, readLocalKey } from "./local-key.ts";

/** What one start of the background process found. It is printed as a line on the program's console. */
export interface DeviceKeysReport {
  pid: number;
  status: "created" | LocalKey["status"];
  key?: string;
  /** The token that an earlier start has left behind. */
  foundToken?: string | null;
  token?: string | null;
}

export const REPORT_MARK = "device keys: ";
export const TOKEN = "token of the signed-in account";

// Preloaded into the program's processes. In the background process it reports which key was found or created, and
// then uses it as a sign-in would.
if (process.argv[1]?.endsWith("start-background.ts")) {
  deviceSettings.follow = (...args) => {
    DeviceSettings.prototype.follow.apply(deviceSettings, args);
    void signIn().then((report) =>
      console.log(REPORT_MARK + JSON.stringify({ pid: process.pid, ...report })),
    );
  };
}

async function signIn(): Promise<Omit<DeviceKeysReport, "pid">> {
  let localKey = await readLocalKey();
  const isNew = localKey.status === "missing" && LocalStorage.getLocalKeyVault() === null;
  if (isNew) {
    await keyMade();
    localKey = await readLocalKey();
  }
  if (localKey.status !== "found") return { status: localKey.status };
  const { key } = localKey;

  const credentials = new CredentialsStorage();
  credentials.setLocalCryptoSystem(new LocalCryptoSystem(key));
  const foundToken = credentials.getApiKey();
  if (!foundToken) {
    credentials.setRNCryptorSet({ encryptionKey: "a", hmacKey: "b", encryptionSalt: "c", hmacSalt: "d" });
    credentials.setApiKey(TOKEN);
    if (process.env.FORGET_PASSWORD) credentials.deleteAllPersistedCredentials();
    await deviceSettings.saved();
  }
  return { status: isNew ? "created" : "found", key, foundToken, token: credentials.getApiKey() };
}

/** Waits for the marker that start-up writes once the key exists. */
function keyMade(): Promise<void> {
  return new Promise((resolve) => {
    const stop = deviceSettings.onChange(({ key }) => {
      if (key !== "local_key_vault") return;
      stop();
      resolve();
    });
  });
}
