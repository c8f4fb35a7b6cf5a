/*
 * Derives device rows from the keyloom slice, and the progress of the set-up from those rows.
 * Regular devices and security keys are turned into rows by separate selectors and then joined,
 * regular ones first. The set-up state needs both the joined list and the row of the current
 * device, so a change to a security key can alter it too. Nothing is written to the store here;
 * createSelector only reuses a result while its inputs stay the same.
 */
import { createSelector } from "@reduxjs/toolkit";
import type { KeyloomDevice } from "../cloud/keyloom.ts";
import {
  haveDevicePasskeysChanged,
  type RemotePasskey,
  type SecurityPasskey,
} from "../records/keyloom-data.ts";
import { type PasskeyTypeMeta, withPasskeyMeta } from "../records/passkey-types.ts";
import { dialogsByNameSelector } from "./dialogs.ts";
import { type KeyloomState, keyloomDataSelector, keyloomDefaultPasskeysTypeSelector } from "./keyloom.ts";
import type { RootState } from "./root-reducer.ts";

// The identity's devices and security keys as the screens list them, and how far the set-up has come.

type DeviceState = "idle" | "generating" | "generated" | "done" | "failed" | "removing" | "unsupported";

interface PasskeyWithMeta {
  passkey: RemotePasskey | SecurityPasskey;
  meta: PasskeyTypeMeta | undefined;
}

export interface DeviceRow {
  /** A security key has the id of its passkey, which may also be the id of a device. */
  device: KeyloomDevice;
  /**
   * The first biometric type found among the device's passkeys, or null if none of them has one.
   */
  biometryType: NonNullable<RemotePasskey["biometric_type"]> | null;
  passkeys: PasskeyWithMeta[];
  defaultPasskey: PasskeyWithMeta | undefined;
  state: DeviceState;
}

interface SetupState {
  state: "idle" | "generating-passkeys" | "generating-passkeys-failed" | "waiting-other-devices" | "ready";
  showSetupWarning: boolean;
  ableToCompleteNow: boolean;
  ableToCompleteLater: boolean;
  ableToCompletePostponedSetup: boolean;
}

export const isFIDO2Row = ({ device }: DeviceRow): boolean => device.mobile_type === "FIDO2";
export const isDone = ({ state }: DeviceRow): boolean => state === "done";

const sliceOf = (state: RootState) => state.keyloom;

/**
 * Another device is judged only by whether the service lists passkeys for it. For the current
 * device a set generation wins over the comparison of keys, so a failed try stays "failed" even
 * when the keys match. Without one, the row is "done" only if passkeys are listed and
 * haveDevicePasskeysChanged reports no change.
 */
function deviceStateOf(keyloom: KeyloomState, device: KeyloomDevice, hasPasskeys: boolean): DeviceState {
  if (!device.is_current_device) return hasPasskeys ? "done" : "idle";
  return keyloom.generation ?? (hasPasskeys && !haveDevicePasskeysChanged(keyloom) ? "done" : "idle");
}

/** This device comes first. */
const regularDevicesSelector = createSelector(
  sliceOf,
  keyloomDefaultPasskeysTypeSelector,
  (keyloom, defaultType) =>
    keyloom.devices
      .toSorted((one, other) => Number(other.is_current_device) - Number(one.is_current_device))
      .map((device): DeviceRow => {
        const own = keyloom.remoteDeviceBoundPasskeys.filter((passkey) => passkey.device.id === device.id);
        const passkeys = own.map(withPasskeyMeta);
        return {
          device,
          biometryType: own.find(({ biometric_type }) => biometric_type)?.biometric_type ?? null,
          passkeys,
          defaultPasskey: passkeys.find(({ meta }) => meta?.type === defaultType),
          state: deviceStateOf(keyloom, device, own.length > 0),
        };
      }),
);

/**
 * The removals map goes from request id to passkey id, so the values are searched, not the keys:
 * with { "2": 7 } the security key whose remote_id is 7 shows "removing". Once that request ends
 * either way, its entry is deleted and a key that is still listed reads "done" again.
 */
export const keyloomFIDO2DevicesSelector = createSelector(sliceOf, ({ securityPasskeys, removals }) =>
  securityPasskeys.map(withPasskeyMeta).map((entry): DeviceRow => {
    const { remote_id: id, label: name } = entry.passkey;
    return {
      device: { id, name, mobile_type: "FIDO2", is_current_device: false },
      biometryType: null,
      passkeys: [entry],
      defaultPasskey: entry,
      state: Object.values(removals).includes(id) ? "removing" : "done",
    };
  }),
);

export const keyloomDevicesSelector = createSelector(
  regularDevicesSelector,
  keyloomFIDO2DevicesSelector,
  (regular, fido2) => [...regular, ...fido2],
);

/**
 * This starts from the regular rows because security key rows have a null biometryType and would
 * otherwise pass the filter.
 */
export const keyloomNonBiometricRegularDevicesSelector = createSelector(regularDevicesSelector, (rows) =>
  rows.filter(({ biometryType }) => !biometryType),
);

export const currentKeyloomDeviceSelector = (state: RootState): DeviceRow | undefined =>
  regularDevicesSelector(state).find(({ device }) => device.is_current_device);

/**
 * The current device decides first, and the other rows matter only once it is "done". A security
 * key that is being removed counts as not done, so it moves the result from "ready" to
 * "waiting-other-devices". A missing current row gives "idle".
 */
function setupStateTypeOf(rows: DeviceRow[], current: DeviceRow | undefined): SetupState["state"] {
  switch (current?.state) {
    case "generating":
    case "generated":
      return "generating-passkeys";
    case "failed":
      return "generating-passkeys-failed";
    case "done":
      return rows.every(isDone) ? "ready" : "waiting-other-devices";
    default:
      return "idle";
  }
}

function computeSetupState(rows: DeviceRow[], current: DeviceRow | undefined): SetupState {
  const state = setupStateTypeOf(rows, current);
  const hasFailed = state === "generating-passkeys-failed";
  // The length check is needed because every() is true for an empty list, which would make a
  // set-up without devices look complete. With this device done and a second one idle,
  // ableToCompleteNow is false and ableToCompleteLater is true. A single done row gives
  // ableToCompleteNow together with showSetupWarning.
  const ableToCompleteNow = rows.length > 0 && rows.every(isDone);
  return {
    state,
    showSetupWarning: ableToCompleteNow && rows.length === 1,
    ableToCompleteNow,
    ableToCompleteLater: !ableToCompleteNow && (hasFailed || (rows.length > 1 && current?.state === "done")),
    ableToCompletePostponedSetup: ableToCompleteNow && !hasFailed && state !== "generating-passkeys",
  };
}

export const keyloomSetupStateSelector = createSelector(
  keyloomDevicesSelector,
  currentKeyloomDeviceSelector,
  computeSetupState,
);

const hasOpenedSetupDialogSelector = (state: RootState) =>
  dialogsByNameSelector(state, "KeyloomSetupDialog").length > 0;

export const combinedKeyloomDataSelector = createSelector(
  keyloomDataSelector,
  hasOpenedSetupDialogSelector,
  keyloomSetupStateSelector,
  keyloomDevicesSelector,
  regularDevicesSelector,
  keyloomFIDO2DevicesSelector,
  (data, hasOpenedSetupDialog, setupState, devices, regularDevices, fido2Devices) => ({
    data,
    username: data?.username ?? "",
    isSetupCompleted: data?.isSetupCompleted ?? false,
    skPasskeysEnabled: data?.skPasskeysEnabled ?? false,
    isDefaultPasskeysTypeBiometric: data?.defaultPasskeyType === "ECDSA-SK",
    hasOpenedSetupDialog,
    setupState,
    devices,
    regularDevices,
    fido2Devices,
  }),
);

/**
 * Counts regular devices only; security keys are left out. A row that is generating or failed
 * still counts as one to set up, and with no rows at all allDevicesHaveBiometry is false.
 */
export const keyloomAnalyticsDataSelector = createSelector(
  sliceOf,
  keyloomDefaultPasskeysTypeSelector,
  regularDevicesSelector,
  ({ wizardID, deviceHadPasskeysBeforeUpload }, keyloomDefaultPasskeyType, rows) => ({
    wizardID,
    keyloomDefaultPasskeyType,
    numberOfDevicesForKeyloomToSetup: rows.filter((row) => !isDone(row)).length,
    numberOfDevicesWithUploadedPasskeys: rows.filter(({ passkeys }) => passkeys.length > 0).length,
    allDevicesHaveBiometry: rows.length > 0 && rows.every(({ biometryType }) => biometryType),
    deviceHadPasskeysBeforeUpload,
  }),
);
