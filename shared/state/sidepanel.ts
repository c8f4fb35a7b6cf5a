import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { windowDestroyed } from "../actions/windows.ts";
import type { RootState } from "./root-reducer.ts";

export type SidepanelScreen = "productivity" | "snippets" | "history" | "theme";

/** The panel beside a terminal. */
export interface SidepanelState {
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
      delete state.windows[windowId];
    }),
);

export const isSidepanelVisibleSelector = (state: RootState) => state.sidepanel.visible;
