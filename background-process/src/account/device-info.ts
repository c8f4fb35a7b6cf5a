import { randomUUID } from "node:crypto";
import type { DeviceRecord } from "#shared/cloud/records.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { getEnvironment } from "#shared/environment/environment.ts";

const TOKEN = "deviceToken";

/** Identifies this device among the user's devices. Each log-in takes the token from the database. */
export function getDeviceToken(): string {
  const stored = LocalStorage.getItem(TOKEN);
  if (stored) return stored;
  const token = randomUUID();
  LocalStorage.setItem(TOKEN, token);
  return token;
}

export function setDeviceToken(token: string): void {
  LocalStorage.setItem(TOKEN, token);
}

/** This device, as every sign-in and device update describes it. */
export function describeDevice(): DeviceRecord {
  const { appVersion, osInfo, hostName } = getEnvironment();
  return {
    token: getDeviceToken(),
    app_version: appVersion,
    os_version: osInfo,
    name: hostName,
    sub_name: "",
    mobile_type: "Desktop",
  };
}
