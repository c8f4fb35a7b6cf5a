/*
 * Keeps the data path and version, both empty until the start action replaces them together.
 */
import { createReducer } from "@reduxjs/toolkit";
import { appStarted } from "../actions/windows.ts";

interface AppState {
  userDataPath: string;
  version: string;
}

export const app = createReducer<AppState>({ userDataPath: "", version: "" }, (builder) =>
  builder.addCase(appStarted, (_, { payload }) => payload),
);
