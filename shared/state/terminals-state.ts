import type { ActionReducerMapBuilder } from "@reduxjs/toolkit";
import type { HistoryCommandFields } from "../records/history-command.ts";
import { createEntityAddCase } from "./create-entity-add-case.ts";
import type { TabRecord } from "./tab-record.ts";
import type { TerminalRecord } from "./terminal-record.ts";

/** The commands that a terminal's shell has run. */
export interface TerminalHistory {
  commands: HistoryCommandFields[];
  status: string;
}

export interface TerminalSearchState {
  isOpen: boolean;
  query: string;
}

/** The slice `terminals`, of which each subject has a reducer of its own; `root-reducer.ts` lists them. */
export interface TerminalsState {
  /** The terminals of all windows. */
  all: Record<string, TerminalRecord>;
  /** The tabs of all windows; those of one window are in display order. */
  tabs: TabRecord[];
  /** By window id, like the searches. */
  activeTabIds: Record<number, string>;
  search: Record<number, TerminalSearchState>;
  /** By terminal id. */
  history: Record<string, TerminalHistory>;
  /** Tabs in which typed input goes to every terminal. */
  splitViewBroadcastTabs: string[];
  shellIntegrationActivatedConnections: string[];
}

export const initialTerminalsState: TerminalsState = {
  all: {},
  tabs: [],
  activeTabIds: {},
  search: {},
  history: {},
  splitViewBroadcastTabs: [],
  shellIntegrationActivatedConnections: [],
};

/** Registers cases that change one terminal; see `createEntityAddCase`. */
export const createTerminalAddCase = (builder: ActionReducerMapBuilder<TerminalsState>) =>
  createEntityAddCase(builder, (state: TerminalsState, id) => state.all[id], "Terminal", "terminalId");
