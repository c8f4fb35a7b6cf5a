import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";
import type { Failure } from "../failure.ts";
import type { Result } from "../result.ts";
import type { RootState } from "./root-reducer.ts";

export type SyncKind = "does-not-block-ui" | "blocks-ui" | "sync-all-data";

export interface SyncFailure extends Failure {
  reason: string | null;
  /** A newer sync or a log-out has ended this one. */
  wasCancelled?: true;
}

interface SyncState {
  lastSyncDate: Date | null;
  syncKeysAndIdentities: boolean;
  inProcess: SyncKind | "no";
  isSharingPossible: boolean;
  isResolvingDecryptionError: boolean;
}

export const sync = createRequest<SyncKind, { lastSyncDate: Date | null }>("SYNC");
export const sequentialSync = createRequest<SyncKind, unknown>("SYNC_SEQUENTIALLY");
export const syncOnPushNotification = createRequest<unknown, unknown>("SYNC_ON_PUSH_NOTIFICATION");
export const toggleSyncKeysAndIdentities = createRequest<boolean, unknown>("TOGGLE_SYNC_KEYS_AND_IDENTITIES");
export const tryFixSharingSetup = createRequest<unknown, unknown>("TRY_FIX_SHARING_SETUP");
export const initSyncOptions = createAction<Partial<SyncState>>("INIT_SYNC_OPTIONS");
export const updateSyncKeysAndIdentities = createAction<boolean>("UPDATE_SYNC_KEYS_AND_IDENTITIES");
/** Unknown counts as supported: an old account must not lose sharing because a request failed. */
export const setVaultsSupported = createAction("SET_VAULTS_SUPPORTED", (isSupported: Result<boolean>) => ({
  payload: isSupported.ok ? isSupported.value : true,
}));
export const setDecryptionErrorResolutionInProgress = createAction<boolean>(
  "SET_DECRYPTION_ERROR_RESOLUTION_IN_PROGRESS",
);

const initialState: SyncState = {
  lastSyncDate: null,
  syncKeysAndIdentities: false,
  inProcess: "no",
  isSharingPossible: true,
  isResolvingDecryptionError: false,
};

export const syncReducer = createReducer(initialState, (builder) =>
  builder
    .addCase(initSyncOptions, (state, { payload }) => ({ ...state, ...payload }))
    .addCase(sync.request, (state, { payload }) => {
      state.inProcess = payload;
    })
    .addCase(sync.success, (state, { payload }) => ({ ...state, ...payload, inProcess: "no" }))
    .addCase(sync.failure, (state) => {
      state.inProcess = "no";
    })
    .addCase(updateSyncKeysAndIdentities, (state, { payload }) => {
      state.syncKeysAndIdentities = payload;
    })
    .addCase(setVaultsSupported, (state, { payload }) => {
      state.isSharingPossible = payload;
    })
    .addCase(setDecryptionErrorResolutionInProgress, (state, { payload }) => {
      state.isResolvingDecryptionError = payload;
    })
    .addCase(logout.success, (state) => {
      state.lastSyncDate = null;
    }),
);

export const shouldSyncBlockUi = (state: RootState) => state.sync.inProcess === "blocks-ui";
export const getLastSyncDate = (state: RootState) => state.sync.lastSyncDate;
export const getSyncKeysAndIdentities = (state: RootState) => state.sync.syncKeysAndIdentities;
export const isSharingPossible = (state: RootState) => state.sync.isSharingPossible;
export const isResolvingDecryptionError = (state: RootState) => state.sync.isResolvingDecryptionError;
