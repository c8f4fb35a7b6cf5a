import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import type { ListTab } from "./layout.ts";

export type SortType = "name" | "date";

export interface Sorting {
  by: SortType;
  reverse: boolean;
}

export interface LogsSorting {
  date: "asc" | "desc";
  /** "asc" lists bookmarked logs first, "desc" does not group. */
  bookmarks: "asc" | "desc";
}

type SortingState = Record<ListTab, Sorting> & { logs: LogsSorting };

export const setSorting = createAction<{ tab: ListTab; sort: SortType; reverse: boolean }>("SET_SORTING");
export const setLogsSorting = createAction<Partial<LogsSorting>>("SET_LOGS_SORTING");

const byName: Sorting = { by: "name", reverse: false };

const initialState: SortingState = {
  hosts: byName,
  keychain: byName,
  knownHosts: byName,
  portForwarding: byName,
  snippets: byName,
  logs: { date: "desc", bookmarks: "desc" },
};

export const sorting = createReducer(initialState, (builder) =>
  builder
    .addCase(setSorting, (state, { payload: { tab, sort, reverse } }) => {
      state[tab] = { by: sort, reverse };
    })
    .addCase(setLogsSorting, (state, { payload }) => {
      Object.assign(state.logs, payload);
    }),
);
