import { createReducer, createSelector, isAnyOf } from "@reduxjs/toolkit";
import { loggedIn, logout } from "../actions/account.ts";
import { createAction } from "../actions/create-action.ts";
import {
  fetchKeyloom,
  regenerateKeyloomPasskeys,
  removeKeyloomSecurityKeyBoundPasskey,
} from "../actions/keyloom.ts";
import type { KeyloomConnectionData } from "../connecting/keyloom-contexts.ts";
import { type KeyloomCombinedData, noKeyloomData } from "../records/keyloom-data.ts";
import { fallbackDefaultKeyloomPasskeysType, withPasskeyMeta } from "../records/passkey-types.ts";
import type { RootState } from "./root-reducer.ts";

export interface KeyloomState extends KeyloomCombinedData {
  /** The identity was of a former account. Its passkeys go on working, and a new identity takes them over. */
  isFormer?: boolean | undefined;
  /** How the making of this device's passkeys goes. While it is set, it is the state of this device's row. */
  generation?: "generating" | "generated" | "failed" | undefined;
  /** The security keys that are being removed, by the id of the request. */
  removals: Record<string, number>;
  wizardID: string;
  deviceHadPasskeysBeforeUpload: boolean;
}

export const storeKeyloomData = createAction<KeyloomCombinedData>("STORE_KEYLOOM_DATA");
/** This device's row has said "Done" for long enough. */
export const keyloomGenerationShown = createAction("KEYLOOM_GENERATION_SHOWN");

// Each of these three begins a run of a wizard or a visit of the settings page.
export const keyloomDeviceSetupOffered = createAction<{ wizardID: string }>("KEYLOOM_DEVICE_SETUP_OFFERED");
export const sendKeyloomDetailsScreenOpened = createAction<{ wizardID: string }>(
  "SEND_KEYLOOM_DETAILS_SCREEN_OPENED",
);
export const sendSetupKeyloomWizardPresented = createAction<{
  wizardID: string;
  setupKeyloomSource: string;
}>("SEND_SETUP_KEYLOOM_WIZARD_PRESENTED");

const initialState: KeyloomState = {
  ...noKeyloomData,
  removals: {},
  wizardID: "",
  deviceHadPasskeysBeforeUpload: false,
};

const removal = removeKeyloomSecurityKeyBoundPasskey;

export const keyloom = createReducer(initialState, (builder) =>
  builder
    .addCase(storeKeyloomData, (state, { payload }) => ({
      ...state,
      ...payload,
      data: payload.data,
      isFormer: undefined,
      generation: payload.data && state.generation,
    }))
    .addCase(fetchKeyloom.failure, (state, { payload }) => {
      if (payload.status === 404) state.isFormer = true;
    })
    .addCase(regenerateKeyloomPasskeys.request, (state) => {
      state.generation = "generating";
      state.deviceHadPasskeysBeforeUpload = state.localDeviceBoundPasskeys.length > 0;
    })
    .addCase(regenerateKeyloomPasskeys.success, (state) => {
      state.generation = state.data && "generated";
    })
    .addCase(regenerateKeyloomPasskeys.failure, (state) => {
      state.generation = state.data && "failed";
    })
    .addCase(keyloomGenerationShown, (state) => {
      if (state.generation === "generated") state.generation = undefined;
    })
    // A try fails when its session ends. The new session must find the device idle, or it is never asked again.
    .addCase(loggedIn, (state) => {
      if (state.generation === "failed") state.generation = undefined;
    })
    .addCase(removal.request, (state, { payload, meta }) => {
      state.removals[meta.requestId] = payload.id;
    })
    .addCase(logout.success, () => initialState)
    .addMatcher(isAnyOf(removal.success, removal.failure), (state, { meta }) => {
      delete state.removals[meta.requestId];
    })
    .addMatcher(
      isAnyOf(keyloomDeviceSetupOffered, sendKeyloomDetailsScreenOpened, sendSetupKeyloomWizardPresented),
      (state, { payload }) => {
        state.wizardID = payload.wizardID;
      },
    ),
);

export const keyloomDataSelector = (state: RootState) => state.keyloom.data;
export const keyloomUsernameSelector = (state: RootState): string => state.keyloom.data?.username ?? "";
export const keyloomHasSkPasskeysEnabledSelector = (state: RootState): boolean =>
  state.keyloom.data?.skPasskeysEnabled ?? false;
export const keyloomDefaultPasskeysTypeSelector = (state: RootState) =>
  state.keyloom.data?.defaultPasskeyType ?? fallbackDefaultKeyloomPasskeysType;

/** What connections log in with instead of passwords and keys; nothing until there is an identity. */
export const keyloomConnectionDataSelector = createSelector(
  (state: RootState) => state.keyloom,
  ({ data, localDeviceBoundPasskeys, securityPasskeys }): KeyloomConnectionData | null => {
    if (!data) return null;
    const { username, defaultPasskeyType, skPasskeysEnabled } = data;
    const localPasskeys = localDeviceBoundPasskeys.map(withPasskeyMeta);
    return { localPasskeys, securityPasskeys, username, defaultPasskeyType, skPasskeysEnabled };
  },
);
