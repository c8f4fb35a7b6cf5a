/*
 * Carries search actions to a terminal and the terminal's own wish to search back to the store.
 * While mounted, it listens for both kinds of step, runs those meant for this terminal and then
 * announces that a search was executed.
 */
import { useEffect } from "react";
import { useStore } from "react-redux";
import { openTerminalSearch } from "#shared/actions/terminal.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getActiveTerminal } from "#shared/state/terminals-selectors.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { listenToActions } from "../../kit/hooks/listen-to-actions.ts";
import type { TerminalApi } from "../terminal-api.ts";
import { findNextMatch, findPrevMatch, type SearchStep, terminalSearchExecuted } from "./search-actions.ts";

/** Lets the window's search work on a terminal while that is the active one. */
export function useTerminalSearchHandlers(terminalApi: TerminalApi): void {
  const store = useStore<RootState>();
  const runner = useWorkflows();

  useEffect(() => {
    const ownWindowId = windowId();
    const listen = (type: string, find: "findNext" | "findPrev") =>
      listenToActions<SearchStep>(runner, type, ({ payload }) => {
        // Each terminal that uses this hook hears each step. The active one is looked up when the
        // step arrives, so a change of tab needs no new subscription.
        const isForThisTerminal =
          payload?.windowId === ownWindowId &&
          getActiveTerminal(store.getState(), ownWindowId)?.id === terminalApi.id;
        if (!payload || !isForThisTerminal) return;
        terminalApi[find](payload.query.criteria, payload.query.options);
        store.dispatch(terminalSearchExecuted());
      });
    const listeners = new DisposableStore()
      .add(listen(findPrevMatch.type, "findPrev"))
      .add(listen(findNextMatch.type, "findNext"))
      .add(
        terminalApi.onSearchRequest.subscribe(() => {
          store.dispatch(openTerminalSearch({ windowId: ownWindowId, source: "Shortcut" }));
        }),
      );
    // Drops all three subscriptions before the effect runs anew; a listener left behind would run
    // a step twice.
    return () => listeners.dispose();
  }, [terminalApi, store, runner]);
}
