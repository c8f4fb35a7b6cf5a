import { createSelector } from "@reduxjs/toolkit";
import { createLocalAction } from "#shared/actions/create-action.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  selectActiveTabId,
  selectTerminalsByTabId,
  windowTerminalsSelector,
} from "#shared/state/terminals-selectors.ts";

const queueSelector = (state: RootState) => state.reconnect.terminalReconnectQueue;

/** The window's terminals that have dropped and wait to be connected again; the queue holds those of all windows. */
export const selectReconnectableTerminals = createSelector(
  [queueSelector, windowTerminalsSelector],
  (queue, terminals) => queue.flatMap(({ id }) => terminals[id] ?? []),
);

export function selectIsActiveTerminalTabScheduledToReconnect(state: RootState, windowId: number): boolean {
  const tabId = selectActiveTabId(state, windowId);
  if (!tabId) return false;
  const terminalIds = selectTerminalsByTabId(state, tabId).map(({ id }) => id);
  return queueSelector(state).some(({ id }) => terminalIds.includes(id));
}

export const closeAllDisconnectedTerminals = createLocalAction("CLOSE_ALL_DISCONNECTED_TERMINALS");
