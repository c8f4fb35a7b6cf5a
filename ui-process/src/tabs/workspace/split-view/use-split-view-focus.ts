import { useCallback, useEffect, useState } from "react";
import { useStore } from "react-redux";
import type { Direction } from "#shared/split-view/node-rects.ts";
import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { closeTerminalSearch } from "#shared/state/terminal-search.ts";
import { isSearchFocusedSelector } from "#shared/state/terminals-selectors.ts";
import type { Workspace } from "#shared/state/workspace-record.ts";
import { DisposableStore } from "../../../base/events/disposable-store.ts";
import { windowId } from "../../../base/window/window-identity.ts";
import type { ConnectionController } from "../../../sessions/connection-controller.ts";
import { selectUsedTerminalId } from "../../theme-colors-state.ts";

/** The terminals in the order in which they had the focus, the latest last; each is listed once. */
const withLatest = (history: readonly string[], id: string) =>
  history.at(-1) === id ? history : [...history.filter((other) => other !== id), id];

/** Knows the pane that the user works in. When that one is closed, it is the one before it again. */
export function useSplitViewFocus(
  workspace: Workspace,
  controllers: ReadonlyMap<string, ConnectionController>,
) {
  const store = useStore<RootState>();
  const ids = workspace.orderedTerminalIds;
  const [history, setHistory] = useState<readonly string[]>(() => {
    const usedId = selectUsedTerminalId(store.getState(), workspace);
    return usedId === undefined ? [] : [usedId];
  });
  const [knownIds, setKnownIds] = useState(ids);
  if (knownIds !== ids) {
    setKnownIds(ids);
    const added = ids.filter((id) => !knownIds.includes(id));
    setHistory([...history.filter((id) => ids.includes(id)), ...(added.length === 1 ? added : [])]);
  }

  useEffect(() => {
    const listeners = new DisposableStore();
    for (const [id, { mediator }] of controllers) {
      listeners.add(
        mediator.terminalApi.onFocus.subscribe(() => {
          setHistory((before) => withLatest(before, id));
          if (isSearchFocusedSelector(store.getState(), windowId()))
            store.dispatch(closeTerminalSearch(windowId()));
        }),
      );
    }
    return () => listeners.dispose();
  }, [controllers, store]);

  const focus = useCallback(
    (id: string) => {
      setHistory((before) => withLatest(before, id));
      controllers.get(id)?.mediator.terminalApi.focus();
    },
    [controllers],
  );

  const tree = new SplitViewLayoutTree(workspace.layout);
  const focusedId = history.findLast((id) => ids.includes(id)) ?? tree.getFirstLeafId();
  const focusNeighbour = (direction: Direction) => {
    const neighbour = tree.findAdjacentLeaf(({ id }) => id === focusedId, direction);
    if (neighbour && ids.includes(neighbour.id)) focus(neighbour.id);
  };
  return { focusedId, focus, focusNeighbour };
}
