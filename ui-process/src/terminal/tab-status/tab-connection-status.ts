/*
 * Reduces the terminals of a tab to one status, and the statuses of many tabs to the most urgent
 * one. A tab's terminal ids are found through the workspaces, each record is joined with the state
 * of its sharing, and the most urgent connection process among them stands for the tab. Tabs are
 * then compared by a score. The selector at the end feeds this from the store and computes anew
 * only when one of its five inputs has changed.
 */
import { createSelector } from "@reduxjs/toolkit";
import type { MultiplayerState, SharedConnection } from "#shared/state/multiplayer.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTabWithTerminal, type TabWithTerminal } from "#shared/state/tab-record.ts";
import type { ConnectionProcess, TerminalRecord } from "#shared/state/terminal-record.ts";
import { selectTabs, selectWorkspaces, terminalIdsOfTab } from "#shared/state/terminals-selectors.ts";
import type { Workspace } from "#shared/state/workspace-record.ts";

/** The state of a tab's connections. */
export interface TabConnectionStatus {
  connectionProcess: ConnectionProcess;
  hasUnreadOutput: boolean;
  hasMultiplayerNotification: boolean;
}

/**
 * Looked up by connection id; a truthy entry means that sharing is being set up.
 */
type SharingInProcess = MultiplayerState["connectionsInProcessing"];

interface Surroundings {
  allTerminals: Record<string, TerminalRecord>;
  /**
   * If missing, no connection counts as shared.
   */
  multiplayerConnections?: readonly SharedConnection[];
  multiplayerProcessingConnections: SharingInProcess;
  workspaces: Record<string, Workspace>;
}

/** The most urgent state comes first. */
const urgency: ConnectionProcess[] = ["error", "blocked", "connecting"];

/**
 * Goes through the urgencies, not the terminals, so their order does not matter: "succeeded",
 * "connecting" and "error" give "error". An empty list gives "succeeded".
 */
export const connectionProcessFromTerminals = (
  terminals: readonly Pick<TerminalRecord, "connectionProcess">[],
): ConnectionProcess =>
  urgency.find((process) => terminals.some(({ connectionProcess }) => connectionProcess === process)) ??
  "succeeded";

type MappedTerminal = TerminalRecord & {
  /** The state of the terminal's sharing, if it is shared. */
  multiplayConnectionProcess?: "connecting" | "succeeded";
};

/** A terminal together with the state of its sharing. */
export function mapTerminal(
  terminal: TerminalRecord,
  sharedConnections: readonly SharedConnection[],
  sharingInProcess: SharingInProcess,
): MappedTerminal {
  const { connectionId } = terminal;
  const shared = sharedConnections.find(({ terminalConnectionId }) => terminalConnectionId === connectionId);
  // A terminal that is not shared is returned as it is, without the extra field.
  if (!shared && !sharingInProcess[connectionId]) return terminal;
  // An entry in process outweighs the status of a shared connection that already exists.
  const isConnecting = sharingInProcess[connectionId] || shared?.status === "connecting";
  return { ...terminal, multiplayConnectionProcess: isConnecting ? "connecting" : "succeeded" };
}

export function getTerminalTabConnectionStatus({
  tab,
  ...surroundings
}: Surroundings & { tab: TabWithTerminal }): TabConnectionStatus {
  const terminals = mappedTerminalsOfTab(tab, surroundings);
  const isSharingStarted = terminals.some((each) => each.multiplayConnectionProcess === "connecting");
  const process = connectionProcessFromTerminals(terminals);
  // Sharing that has begun shows as "connecting" only over terminals that have all succeeded;
  // "error" and "blocked" stay visible.
  return {
    connectionProcess: process === "succeeded" && isSharingStarted ? "connecting" : process,
    hasUnreadOutput: terminals.some(({ hasUnreadOutput }) => hasUnreadOutput),
    hasMultiplayerNotification: tab.hasMultiplayerNotification,
  };
}

function mappedTerminalsOfTab(tab: TabWithTerminal, surroundings: Surroundings): MappedTerminal[] {
  const { allTerminals, multiplayerConnections = [], multiplayerProcessingConnections } = surroundings;
  // An id without a record is dropped, so a tab with no known terminals ends up as "succeeded".
  return terminalIdsOfTab(tab, surroundings.workspaces)
    .flatMap((id) => allTerminals[id] ?? [])
    .map((terminal) => mapTerminal(terminal, multiplayerConnections, multiplayerProcessingConnections));
}

/**
 * The search for the most urgent tab stops at this score, so no state may score higher.
 */
const HIGHEST_TERMINAL_TAB_STATE_SCORE = 4;

/**
 * Connecting has no score of its own: such a tab counts by its notification or unread output, or
 * 0.
 */
function getTerminalTabConnectionStatusScore(status: TabConnectionStatus): number {
  if (status.connectionProcess === "error") return HIGHEST_TERMINAL_TAB_STATE_SCORE;
  if (status.connectionProcess === "blocked") return 3;
  if (status.hasMultiplayerNotification) return 2;
  return status.hasUnreadOutput ? 1 : 0;
}

/** The status of the most urgent tab; among equals, that of the first. */
export function getOverallTerminalTabsConnectionStatus({
  tabsWithTerminal,
  ...surroundings
}: Surroundings & { tabsWithTerminal: readonly TabWithTerminal[] }): TabConnectionStatus | undefined {
  let most: { status: TabConnectionStatus; score: number } | undefined;
  for (const tab of tabsWithTerminal) {
    const status = getTerminalTabConnectionStatus({ tab, ...surroundings });
    const score = getTerminalTabConnectionStatusScore(status);
    // With scores 1, 3 and 3 the second tab's status is kept, as an equal score does not replace
    // it.
    if (!most || score > most.score) most = { status, score };
    if (score === HIGHEST_TERMINAL_TAB_STATE_SCORE) break;
  }
  return most?.status;
}

/**
 * The new arrays are made in the last function, not in the inputs, where a fresh array on each
 * call would defeat the memoising.
 */
export const overallTerminalTabsConnectionStatusSelector = createSelector(
  [
    selectTabs,
    (state: RootState) => state.terminals.all,
    (state: RootState) => state.multiplayer.connections,
    (state: RootState) => state.multiplayer.connectionsInProcessing,
    selectWorkspaces,
  ],
  (tabs, allTerminals, connections, multiplayerProcessingConnections, workspaces) =>
    getOverallTerminalTabsConnectionStatus({
      tabsWithTerminal: tabs.filter(isTabWithTerminal),
      allTerminals,
      multiplayerConnections: Object.values(connections),
      multiplayerProcessingConnections,
      workspaces,
    }),
);
