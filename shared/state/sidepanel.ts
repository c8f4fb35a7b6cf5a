import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { windowDestroyed } from "../actions/windows.ts";
import type { RootState } from "./root-reducer.ts";
import { selectActiveTerminalTab, selectWorkspaceByTab } from "./terminals-selectors.ts";

export type SidepanelScreen = "productivity" | "snippets" | "history" | "theme";

/** The panel beside a terminal. */
interface SidepanelState {
  visible: boolean;
  /** For windows without an entry of their own. */
  screen: SidepanelScreen;
  windows: Record<string, { screen: SidepanelScreen }>;
  interacted: boolean;
  hintWasShown: boolean;
  topThreePromoClosed: boolean;
}

export const setSidepanelTab = createAction<{ screen: SidepanelScreen; windowId: number }>(
  "SET_SIDEPANEL_TAB",
);
export const toggleSidepanel = createAction<{ windowId: number; openedFrom: string }>("TOGGLE_SIDEPANEL");
export const closeTerminalSidePanel = createAction<number>("CLOSE_TERMINAL_SIDE_PANEL");
export const setTopThreePromoClosed = createAction("SET_TOP_THREE_PROMO_CLOSED");

const initialState: SidepanelState = {
  visible: true,
  screen: "theme",
  windows: {},
  interacted: false,
  hintWasShown: false,
  topThreePromoClosed: false,
};

export const sidepanel = createReducer(initialState, (builder) =>
  builder
    .addCase(setSidepanelTab, (state, { payload: { screen, windowId } }) => {
      state.windows[windowId] = { screen };
      state.interacted = true;
    })
    .addCase(toggleSidepanel, (state) => {
      state.visible = !state.visible;
      state.interacted = true;
    })
    .addCase(closeTerminalSidePanel, (state) => {
      state.visible = false;
    })
    .addCase(setTopThreePromoClosed, (state) => {
      state.topThreePromoClosed = true;
    })
    .addCase(windowDestroyed, (state, { payload: windowId }) => {
      // The next window, also after a restart, begins with what the user has last worked with.
      state.screen = state.windows[windowId]?.screen ?? state.screen;
      delete state.windows[windowId];
    }),
);

export const isSidepanelVisibleSelector = (state: RootState) => state.sidepanel.visible;
export const isTopThreePromoClosedSelector = (state: RootState) => state.sidepanel.topThreePromoClosed;

export const SIDE_PANEL_DEFAULT_WIDTH = 300;

export const sidepanelWidthSelector = (state: RootState) =>
  state.sidepanel.visible ? SIDE_PANEL_DEFAULT_WIDTH : 0;

/** A split view has one panel for all its terminals, so there is no single history to show. */
export const hiddenTabsInSplitView: readonly SidepanelScreen[] = ["history"];
const defaultReplacementForHiddenTabs: SidepanelScreen = "snippets";

/** The screen that a window shows. The stored one comes back when a split view that hides it ends. */
export function sidepanelScreenSelector(state: RootState, windowId: number): SidepanelScreen {
  const { screen } = state.sidepanel.windows[windowId] ?? state.sidepanel;
  const workspace = selectWorkspaceByTab(state, selectActiveTerminalTab(state, windowId));
  const isHidden = workspace?.viewMode === "splitView" && hiddenTabsInSplitView.includes(screen);
  return isHidden ? defaultReplacementForHiddenTabs : screen;
}
