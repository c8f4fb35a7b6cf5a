import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { appStarted } from "../actions/windows.ts";

interface SessionTabs {
  totalTerminalTabs: number;
  maxTerminalTabs: number;
}

/** How the program is used; times are milliseconds since the epoch. */
interface StatsState {
  connectionsAmount: number;
  firstLaunchDate: number;
  /** Start of the current usage session. */
  firstInteractionDate: number;
  lastInteractionDate: number;
  sessionTabs: Record<string, SessionTabs>;
}

const withTime = () => ({ payload: Date.now() });

export const increaseConnectionsAmount = createAction("INCREASE_CONNECTIONS_AMOUNT");
export const setFirstLaunchDate = createAction<number>("SET_FIRST_LAUNCH_DATE");
export const resetSession = createAction("RESET_SESSION", withTime);
export const interactDuringSession = createAction("INTERACT_DURING_SESSION", withTime);
export const addTabDuringSession = createAction<{ windowId: number; openedTabs: number }>(
  "ADD_TAB_DURING_SESSION",
);

const initialState: StatsState = {
  connectionsAmount: 0,
  firstLaunchDate: 0,
  firstInteractionDate: 0,
  lastInteractionDate: 0,
  sessionTabs: {},
};

export const stats = createReducer(initialState, (builder) =>
  builder
    // Stored statistics are restored later and replace these times.
    .addCase(appStarted, (state, { meta: { startedAt } }) => {
      state.firstLaunchDate = startedAt;
      state.firstInteractionDate = startedAt;
      state.lastInteractionDate = startedAt;
    })
    .addCase(increaseConnectionsAmount, (state) => {
      state.connectionsAmount += 1;
    })
    .addCase(setFirstLaunchDate, (state, { payload }) => {
      state.firstLaunchDate = payload;
    })
    .addCase(resetSession, (state, { payload: now }) => {
      state.sessionTabs = {};
      state.firstInteractionDate = now;
      state.lastInteractionDate = now;
    })
    .addCase(interactDuringSession, (state, { payload: now }) => {
      state.lastInteractionDate = now;
    })
    .addCase(addTabDuringSession, (state, { payload: { windowId, openedTabs } }) => {
      const tabs = state.sessionTabs[windowId];
      state.sessionTabs[windowId] = {
        totalTerminalTabs: tabs ? tabs.totalTerminalTabs + 1 : openedTabs,
        maxTerminalTabs: Math.max(openedTabs, tabs?.maxTerminalTabs ?? 0),
      };
    }),
);
