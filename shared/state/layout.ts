/*
 * Remembers whether each tab shows a grid or a list. The map starts empty and gains an entry when
 * setLayout names a tab, so layoutSelector answers "grid" for a tab that was never set.
 */
import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import type { RootState } from "./root-reducer.ts";

/** A screen that lists records and remembers its layout. */
export type ListTab = "hosts" | "keychain" | "knownHosts" | "portForwarding" | "snippets";
export type ListLayout = "grid" | "list";

export const setLayout = createAction<{ tab: ListTab; layout: ListLayout }>("SET_LAYOUT");

export const layout = createReducer<Partial<Record<ListTab, ListLayout>>>({}, (builder) =>
  builder.addCase(setLayout, (state, { payload }) => {
    state[payload.tab] = payload.layout;
  }),
);

export const layoutSelector = (state: RootState, tab: ListTab): ListLayout => state.layout[tab] ?? "grid";
