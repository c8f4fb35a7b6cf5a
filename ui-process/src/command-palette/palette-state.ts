import { createReducer } from "@reduxjs/toolkit";
import { createLocalAction } from "#shared/actions/create-action.ts";
import type { CommandPaletteFilter } from "#shared/records/list-constants.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";

export interface PaletteMode {
  isOpen: boolean;
  filter?: CommandPaletteFilter;
}

/** The palette of this window. */
interface CommandPaletteState extends PaletteMode {
  /** The text with which it opens. */
  userInput?: string;
  /** Drawn anew at each opening, for product events. */
  commandPaletteInstanceID?: string;
  isJumpToButtonVisible: boolean;
}

export interface PaletteRequest extends Partial<PaletteMode> {
  userInput?: string;
  commandPaletteStateChangedVia?: "Shortcut" | "Click" | "Backspace";
  commandPaletteOpenedVia?: string;
}

/** Asks to open or close the palette, or to change its mode. Without `isOpen`, it toggles. */
export const requestCommandPaletteToggle = createLocalAction<PaletteRequest>(
  "REQUEST_COMMAND_PALETTE_TOGGLE",
);
export const toggleCommandPalette = createLocalAction<PaletteMode & { userInput?: string }>(
  "TOGGLE_COMMAND_PALETTE",
);
export const setCommandPaletteInstanceID = createLocalAction<string>("SET_COMMAND_PALETTE_INSTANCE_ID");
export const trackCommandPaletteJumpToButtonState = createLocalAction<{ isJumpToButtonVisible: boolean }>(
  "TRACK_COMMAND_PALETTE_JUMP_TO_BUTTON_STATE",
);
export const trackCommandPaletteSelectItem = createLocalAction<{
  commandPaletteItemType: "Host" | "Tab" | "Quick Connect" | "Terminal" | "Serial";
  commandPaletteItemSelectedVia: "Click" | "Enter";
  position?: number;
}>("TRACK_COMMAND_PALETTE_SELECT_ITEM");

export const commandPalette = createReducer<CommandPaletteState>(
  { isOpen: false, isJumpToButtonVisible: false },
  (builder) =>
    builder
      .addCase(toggleCommandPalette, (state, { payload: { isOpen, filter, userInput } }) => ({
        ...state,
        isOpen,
        filter,
        userInput,
      }))
      .addCase(setCommandPaletteInstanceID, (state, { payload }) => {
        state.commandPaletteInstanceID = payload;
      })
      .addCase(trackCommandPaletteJumpToButtonState, (state, { payload }) => {
        state.isJumpToButtonVisible = payload.isJumpToButtonVisible;
      }),
);

export const toggleCommandPaletteSelector = (state: UiState): CommandPaletteState => state.commandPalette;

export const isJumpToButtonVisibleSelector = (state: UiState) => state.commandPalette.isJumpToButtonVisible;

export function commandPaletteAnalyticsSelector({
  commandPalette: { commandPaletteInstanceID, isJumpToButtonVisible },
}: UiState) {
  return { commandPaletteInstanceID, isJumpToButtonVisible };
}
