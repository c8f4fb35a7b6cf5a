import type { Store } from "@reduxjs/toolkit";
import type { RootState } from "#shared/state/root-reducer.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import { getTerminal, isTerminalOnScreenSelector } from "#shared/state/terminals-selectors.ts";

/** A terminal has printed something: unless the user sees it, its tab gets a dot. */
export function markAsUnread(store: Store<RootState>, terminalId: string): void {
  const state = store.getState();
  if (isTerminalOnScreenSelector(state, terminalId) || getTerminal(state, terminalId)?.hasUnreadOutput)
    return;
  store.dispatch(updateTerminal({ id: terminalId, changes: { hasUnreadOutput: true } }));
}
