import { randomBytes } from "node:crypto";
import { deviceSettings } from "#shared/device-settings/device-settings.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { type LegacyBaseCryptor, legacyPasswordCryptor } from "./legacy-cryptor.ts";

/** A random password needs no salt. */
const NO_SALT = Buffer.alloc(8).toString("base64");

export const hasLegacyLocalKey = () => LocalStorage.getItem("legacyLocalKey") !== null;

/** Encrypts this device's records until its local key is ready. */
export async function legacyLocalCryptor(): Promise<LegacyBaseCryptor> {
  let password = LocalStorage.getItem("legacyLocalKey");
  if (!password) {
    password = randomBytes(32).toString("base64");
    LocalStorage.setItem("legacyLocalKey", password);
    await deviceSettings.saved();
  }
  return legacyPasswordCryptor(NO_SALT, NO_SALT, password);
}
