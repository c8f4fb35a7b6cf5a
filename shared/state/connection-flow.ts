import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import type { RootState } from "./root-reducer.ts";

/** Settings shared by all connection flows. */
interface ConnectionFlowSettings {
  /** Whether the user last chose to save the entered credentials to the host. */
  saveCredentials: boolean;
}

export const changeSaveCredentials = createAction<boolean>("CHANGE_SAVE_CREDENTIALS");

const initialState: ConnectionFlowSettings = { saveCredentials: true };

export const connectionFlow = createReducer(initialState, (builder) =>
  builder.addCase(changeSaveCredentials, (state, { payload }) => {
    state.saveCredentials = payload;
  }),
);

export const saveCredentialsSelector = (state: RootState) => state.connectionFlow.saveCredentials;
