/*
 * Holds what this device knows about the team's key: its own key pair, the teammates whose devices
 * are authorised, and whether the form for the key is open. The key pair arrives through a plain
 * action and the teammates through the success of a request. The username request and the two
 * snippet actions are declared here, but the reducer does not react to them.
 */
import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";
import type { MultiKeyFields } from "../records/multi-key.ts";
import type { RootState } from "./root-reducer.ts";

/** This device's part of the key that a team shares. */
type DeviceKeyPair = Record<string, unknown>;

/** A teammate with the devices whose keys the team's key authorises. */
export interface AuthorizedKeysOfUser {
  id: number;
  email: string;
  devices: { id: number; user_id: number; name: string; public_key?: Record<string, unknown> }[];
}

interface MultiKeyState {
  personalDeviceKeyPair: DeviceKeyPair | null;
  authorizedKeys: AuthorizedKeysOfUser[];
  teamMultiKeyFormOpen: boolean;
}

export const hydrateMultiKey = createAction<DeviceKeyPair | null>("@MULTI_KEY/HYDRATE");
export const getAuthorizedKeys = createRequest<void, AuthorizedKeysOfUser[]>(
  "@MULTI_KEY/GET_AUTHORIZED_KEYS",
);
export const setTeamMultiKeyFormOpen = createAction<boolean>("@MULTI_KEY/SET_FORM_OPEN");
export const updateTeamMultiKeyUsername = createRequest<MultiKeyFields, MultiKeyFields>(
  "@MULTI_KEY/UPDATE_USERNAME",
);
export const exportMultiKeySnippetWasCreated = createAction<unknown>("@MULTI_KEY/EXPORT_SNIPPET_WAS_CREATED");
export const exportMultiKeySnippetWasUpdated = createAction<unknown>("@MULTI_KEY/EXPORT_SNIPPET_WAS_UPDATED");

/**
 * Also the state after a successful logout, so a field added here is cleared together with the
 * account's other data.
 */
const initialState: MultiKeyState = {
  personalDeviceKeyPair: null,
  authorizedKeys: [],
  teamMultiKeyFormOpen: false,
};

export const multiKey = createReducer(initialState, (builder) =>
  builder
    .addCase(hydrateMultiKey, (state, { payload }) => {
      // A `null` payload clears the pair.
      state.personalDeviceKeyPair = payload;
    })
    .addCase(getAuthorizedKeys.success, (state, { payload }) => {
      // The answer replaces the list instead of being merged, so a teammate missing from it
      // disappears here too.
      state.authorizedKeys = payload;
    })
    .addCase(setTeamMultiKeyFormOpen, (state, { payload }) => {
      state.teamMultiKeyFormOpen = payload;
    })
    .addCase(logout.success, () => initialState),
);

export const authorizedKeysSelector = (state: RootState) => state.multiKey.authorizedKeys;
export const teamMultiKeyFormOpenSelector = (state: RootState) => state.multiKey.teamMultiKeyFormOpen;
