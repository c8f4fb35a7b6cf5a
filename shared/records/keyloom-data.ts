import type { KeyloomDevice, NewDeviceKey } from "../cloud/keyloom.ts";
import { withoutComments } from "./passkey-comment.ts";
import type { PasskeyTypeName } from "./passkey-types.ts";

/** The properties of the user's Keyloom identity. */
export interface KeyloomData {
  username: string;
  defaultPasskeyType: PasskeyTypeName;
  isSetupCompleted: boolean;
  skPasskeysEnabled: boolean;
}

/** A passkey that this device has made. */
export interface LocalPasskey extends NewDeviceKey {
  /** Empty when the hardware holds the key. */
  private_key: string;
  /** Only of a key in Windows Hello. */
  credential_id?: string;
  /** Once it is uploaded. */
  remote_id?: number;
}

/** A passkey of any of the user's devices, as the service knows it. */
export interface RemotePasskey extends NewDeviceKey {
  remote_id: number;
  device: { id: number };
}

export interface SecurityPasskey extends Omit<NewDeviceKey, "biometric_type"> {
  remote_id: number;
  type: "security";
  label: string;
  /** The key's private file. */
  metadata: string;
}

/** All that this device knows of the identity. */
export interface KeyloomCombinedData {
  /** Absent without an identity. */
  data?: KeyloomData | undefined;
  devices: KeyloomDevice[];
  localDeviceBoundPasskeys: LocalPasskey[];
  remoteDeviceBoundPasskeys: RemotePasskey[];
  securityPasskeys: SecurityPasskey[];
}

export const noKeyloomData: KeyloomCombinedData = {
  data: undefined,
  devices: [],
  localDeviceBoundPasskeys: [],
  remoteDeviceBoundPasskeys: [],
  securityPasskeys: [],
};

export const isSameKey = (one: { public_key: string }, other: { public_key: string }): boolean =>
  withoutComments(one.public_key) === withoutComments(other.public_key);

/** Whether the service lists other passkeys for this device than those that it holds. */
export function haveDevicePasskeysChanged(combined: KeyloomCombinedData): boolean {
  const current = combined.devices.find(({ is_current_device }) => is_current_device);
  if (!current) return false;
  const local = combined.localDeviceBoundPasskeys;
  const remote = combined.remoteDeviceBoundPasskeys.filter(({ device }) => device.id === current.id);
  if (remote.length !== local.length) return true;
  const keysOf = (passkeys: { public_key: string }[]) =>
    new Set(passkeys.map(({ public_key }) => withoutComments(public_key)));
  return keysOf(remote).symmetricDifference(keysOf(local)).size > 0;
}
