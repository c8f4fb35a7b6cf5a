import { createSlice, type PayloadAction } from "@reduxjs/toolkit";
import { isAllowedAction, type ShortcutAction } from "../shortcuts/available-actions.ts";
import type { ShortcutEntry, ShortcutScheme } from "../shortcuts/scheme.ts";
import type { RootState } from "./root-reducer.ts";

/** The keyboard shortcuts in force; none while the user has turned them off. */
const slice = createSlice({
  name: "shortcuts",
  initialState: null as ShortcutScheme | null,
  reducers: {
    updateShortcutsScheme: (_, { payload }: PayloadAction<ShortcutScheme | null | undefined>) =>
      payload ?? null,
  },
});

export const { updateShortcutsScheme } = slice.actions;
export const shortcuts = slice.reducer;

export const shortcutsSchemeSelector = (state: RootState): ShortcutScheme | undefined =>
  state.shortcuts ?? undefined;

export function shortcutSelector(state: RootState, type: ShortcutAction): ShortcutEntry | undefined {
  if (!isAllowedAction(type)) return undefined;
  return state.shortcuts?.shortcuts.find((entry) => entry.type === type);
}
