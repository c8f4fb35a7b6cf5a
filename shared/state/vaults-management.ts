import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { setSelectIdFromOutside } from "../actions/vaults.ts";
import type { RootState } from "./root-reducer.ts";

/** What other windows ask of the Vaults page. The request waits here, because the page may not be open yet. */
const initialState: { openVaultRemotelyById?: number } = {};

export const vaultsManagement = createReducer(initialState, (builder) =>
  builder
    .addCase(setSelectIdFromOutside, (_, { payload }) => ({ openVaultRemotelyById: payload ?? undefined }))
    .addCase(logout.success, () => initialState),
);

export const openVaultRemotelyByIdSelector = (state: RootState) =>
  state.vaultsManagement.openVaultRemotelyById;
