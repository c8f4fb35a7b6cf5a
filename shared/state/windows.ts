import { createReducer } from "@reduxjs/toolkit";
import { windowBlurred, windowFocused } from "../actions/windows.ts";

interface WindowsState {
  lastFocused: number | null;
  isFocused: boolean;
}

const initialState: WindowsState = { lastFocused: null, isFocused: false };

export const windows = createReducer(initialState, (builder) =>
  builder
    .addCase(windowFocused, (_, { payload }) => ({ lastFocused: payload, isFocused: true }))
    // Going from one window to another may report the old one's blur after the new one's focus.
    .addCase(windowBlurred, (state, { payload }) => {
      if (payload === state.lastFocused) state.isFocused = false;
    }),
);
