import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { openTerminalSearch } from "../actions/terminal.ts";
import { windowDestroyed } from "../actions/windows.ts";
import { initialTerminalsState, type TerminalSearchState, type TerminalsState } from "./terminals-state.ts";

export const closeTerminalSearch = createAction<number>("CLOSE_TERMINAL_SEARCH");
export const setSearchQuery = createAction<{ windowId: number; query: string }>("SET_SEARCH_QUERY");

/** The search in the terminals of each window. */
export const terminalSearch = createReducer(initialTerminalsState, (builder) => {
  builder
    .addCase(openTerminalSearch, (state, { payload: { windowId } }) => {
      searchOf(state, windowId).isOpen = true;
    })
    .addCase(closeTerminalSearch, (state, { payload: windowId }) => {
      searchOf(state, windowId).isOpen = false;
    })
    .addCase(setSearchQuery, (state, { payload: { windowId, query } }) => {
      searchOf(state, windowId).query = query;
    })
    .addCase(windowDestroyed, (state, { payload: windowId }) => {
      delete state.search[windowId];
    });
});

function searchOf(state: TerminalsState, windowId: number): TerminalSearchState {
  state.search[windowId] ??= { isOpen: false, query: "" };
  return state.search[windowId];
}
