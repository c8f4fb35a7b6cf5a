import { createAction, createLocalAction } from "./create-action.ts";

type TerminalCommand = { windowId: number; source: string };

/** Commands from a menu or a shortcut for a window's active terminal. */
export const selectAll = createAction<TerminalCommand>("SELECT_ALL");
export const openTerminalSearch = createAction<TerminalCommand>("OPEN_TERMINAL_SEARCH");

// These three carry the window's id alone.
export const increaseTerminalFontSize = createAction<number>("INCREASE_TERMINAL_FONT_SIZE");
export const decreaseTerminalFontSize = createAction<number>("DECREASE_TERMINAL_FONT_SIZE");
export const resetTerminalFontSizeToDefault = createAction<number>("RESET_TERMINAL_FONT_SIZE_TO_DEFAULT");

// These change the look of the active terminal only; the last one makes it the default for all.
export const setTerminalFontSize = createAction<{ windowId: number; fontSize: number }>(
  "SET_TERMINAL_FONT_SIZE",
);
export const setTerminalFontName = createAction<{ windowId: number; fontName: string }>(
  "SET_TERMINAL_FONT_NAME",
);
export const setTerminalColorscheme = createAction<{ windowId: number; schemeName: string }>(
  "SET_TERMINAL_COLORSCHEME",
);

// These refer to live objects of the dispatching window, so they are not relayed.

/** A connection has failed or dropped in a way that another attempt may fix. */
export const terminalError = createLocalAction<{ id: string }>("TERMINAL_ERROR");
/** Ends a terminal, by its id: its session, its entry in the history, and its pane. */
export const closeTerminal = createLocalAction<string>("CLOSE_TERMINAL");
/** Reconnects the terminals of a tab. */
export const reconnectTab = createLocalAction<{ tabId: string; connectionOrigin: string }>("RECONNECT_TAB");
