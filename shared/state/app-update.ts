/*
 * Holds the progress of an app update as one phase with its versions, and changes it through a
 * single action.
 */
import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";

export type AppUpdatePhase =
  | "idle"
  | "checkingForUpdate"
  | "updateAvailable"
  | "downloadProgress"
  | "updateDownloaded"
  | "verifyingUpdate"
  | "restarting"
  | "error";

interface AppUpdateState {
  phase: AppUpdatePhase;
  pendingVersion?: string;
  downloadedVersion?: string;
  /** Percent. */
  downloadProgress: number;
}

export const updateAppUpdateState = createAction<AppUpdateState>("UPDATE_APP_UPDATE_STATE");

const initialState: AppUpdateState = { phase: "idle", downloadProgress: 0 };

/**
 * The payload replaces the whole state without merging, so a version that the sender leaves out is
 * forgotten.
 */
export const appUpdate = createReducer(initialState, (builder) =>
  builder.addCase(updateAppUpdateState, (_, { payload }) => payload),
);
