/*
 * Answers from the shared state which window had the focus last, and whether a given window shows
 * a terminal tab without having the focus.
 */
import type { RootState } from "#shared/state/root-reducer.ts";
import { selectIsActiveTabTerminalTab } from "#shared/state/terminals-selectors.ts";

export const lastFocusedWindowSelector = (state: RootState) => state.windows.lastFocused;

/** False for every window while another program has the focus. */
const isCurrentWindowFocusedSelector = ({ windows }: RootState, windowId: number): boolean =>
  windows.isFocused && windows.lastFocused === windowId;

/**
 * In the focused window the first test already decides, and the tab is not looked up.
 */
export const currentTabIsTerminalInBlurredWindowSelector = (state: RootState, windowId: number): boolean =>
  !isCurrentWindowFocusedSelector(state, windowId) && selectIsActiveTabTerminalTab(state, windowId);
