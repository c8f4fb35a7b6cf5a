import { createAction } from "./create-action.ts";

type TerminalCommand = { windowId: number; source: string };

/** What a menu or a shortcut asks of the active terminal of a window. */
export const selectAll = createAction<TerminalCommand>("SELECT_ALL");
export const openTerminalSearch = createAction<TerminalCommand>("OPEN_TERMINAL_SEARCH");

// These three carry the window's id alone.
export const increaseTerminalFontSize = createAction<number>("INCREASE_TERMINAL_FONT_SIZE");
export const decreaseTerminalFontSize = createAction<number>("DECREASE_TERMINAL_FONT_SIZE");
export const resetTerminalFontSizeToDefault = createAction<number>("RESET_TERMINAL_FONT_SIZE_TO_DEFAULT");
