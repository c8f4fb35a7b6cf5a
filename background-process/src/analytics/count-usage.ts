/*
 * Translates connection and tab actions into updates of the usage statistics in the store. The
 * counters live in the state, not here; the two watchers only dispatch.
 */
import { put, select, takeEvery } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  addTabDuringSession,
  increaseConnectionsAmount,
  interactDuringSession,
  resetSession,
} from "#shared/state/stats.ts";
import { isTerminalTab } from "#shared/state/tab-record.ts";
import { addTerminalTab } from "#shared/state/tabs.ts";
import { establishTerminalConnection } from "#shared/state/terminal-connection.ts";
import { selectTabs } from "#shared/state/terminals-selectors.ts";

/** Keeps the statistics of all windows. Each run of the program is a usage session of its own. */
export function* countUsage(isProgramStart: boolean): Workflow {
  // The reset comes before the watchers start, so it can't erase anything that they have counted.
  if (isProgramStart) yield* put(resetSession());
  yield* takeEvery(establishTerminalConnection, countConnection);
  yield* takeEvery(addTerminalTab, countTab);
}

function* countConnection(): Workflow {
  yield* put(increaseConnectionsAmount());
  yield* put(interactDuringSession());
}

function* countTab({ payload }: ReturnType<typeof addTerminalTab>): Workflow {
  const { windowId } = payload.terminal;
  // Reducers run before sagas see an action, so this selection already reflects it. If the window
  // then holds three terminal tabs, openedTabs is 3, a total and not an increment.
  const tabs = selectTabs((yield* select()) as RootState, windowId);
  yield* put(addTabDuringSession({ windowId, openedTabs: tabs.filter(isTerminalTab).length }));
}
