import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import type { KeyloomConnectionData } from "../connecting/keyloom-contexts.ts";
import type { RootState } from "./root-reducer.ts";

/** The user's identity in the identity service. */
export interface KeyloomData {
  isSetupCompleted: boolean;
  defaultPasskeyType: string | null;
}

export const storeKeyloomData = createAction<{ data: KeyloomData }>("STORE_KEYLOOM_DATA");

/** Analytics events of its settings page, to which the background process adds what it knows of the identity. */
export const sendKeyloomDetailsScreenOpened = createAction<{ wizardID: string }>(
  "SEND_KEYLOOM_DETAILS_SCREEN_OPENED",
);
export const sendSetupKeyloomWizardPresented = createAction<{
  wizardID: string;
  setupKeyloomSource: string;
}>("SEND_SETUP_KEYLOOM_WIZARD_PRESENTED");

const initialState = { data: { isSetupCompleted: false, defaultPasskeyType: null } as KeyloomData };

export const keyloom = createReducer(initialState, (builder) =>
  builder.addCase(storeKeyloomData, (state, { payload }) => {
    state.data = payload.data;
  }),
);

export const keyloomDataSelector = (state: RootState) => state.keyloom.data;

/** What connections log in with instead of passwords and keys; nothing until this device has an identity. */
export const keyloomConnectionDataSelector = (_state: RootState): KeyloomConnectionData | null => null;
export const keyloomUsernameSelector = (state: RootState): string =>
  keyloomConnectionDataSelector(state)?.username ?? "";
