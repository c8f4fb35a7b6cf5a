/*
 * Mirrors the system's preference for dark colours, which counts as false until the first report.
 */
import { createSlice, type PayloadAction } from "@reduxjs/toolkit";

/** What the operating system prefers at the moment. */
export interface NativeThemeState {
  shouldUseDarkColors: boolean;
}

const slice = createSlice({
  name: "nativeTheme",
  initialState: { shouldUseDarkColors: false } as NativeThemeState,
  reducers: {
    // Returns the payload as the new state, so it must be complete.
    setNativeTheme: (_, { payload }: PayloadAction<NativeThemeState>) => payload,
  },
});

export const { setNativeTheme } = slice.actions;
export const nativeTheme = slice.reducer;
