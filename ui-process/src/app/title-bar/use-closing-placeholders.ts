import { useCallback, useEffect, useState } from "react";
import { useStore } from "react-redux";
import { closeTab, currentPathSelector } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { TabRecord } from "#shared/state/tab-record.ts";
import { findTabById, selectTabs } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../../base/window/window-identity.ts";

/** How long after the last close the remaining tabs keep their widths. */
const CLOSING_MS = 1000;

interface ClosedTab {
  id: string;
  wasActive: boolean;
}

/**
 * Counts the tabs that were just closed from the strip. Their room is kept for a moment, so that the next close button
 * comes under the pointer.
 */
export function useClosingPlaceholders(tabs: readonly TabRecord[]) {
  const store = useStore<RootState>();
  const [closed, setClosed] = useState<readonly ClosedTab[]>([]);
  useEffect(() => {
    if (closed.length === 0) return;
    const timer = setTimeout(() => setClosed([]), CLOSING_MS);
    return () => clearTimeout(timer);
  }, [closed]);

  const close = useCallback(
    (id: string) => {
      const state = store.getState();
      const isLast = selectTabs(state, windowId()).length === 1;
      const tab = { id, wasActive: id === currentPathSelector(state) };
      setClosed((before) => (isLast ? [] : [...before.filter((other) => other.id !== id), tab]));
      store.dispatch(closeTab(id));
    },
    [store],
  );

  // A closed tab stays in the state for a moment, and takes its own room until then.
  const gone = closed.filter(({ id }) => !findTabById(tabs, id));
  const active = gone.some(({ wasActive }) => wasActive) ? 1 : 0;
  return { close, placeholders: { active, right: gone.length - active }, isClosing: closed.length > 0 };
}
