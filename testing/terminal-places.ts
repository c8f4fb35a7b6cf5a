import assert from "node:assert/strict";
import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isWorkspaceTab } from "#shared/state/tab-record.ts";
import { terminalIdsOfTab } from "#shared/state/terminals-selectors.ts";

/** Checks that panes, lists and tabs agree, and that every terminal has exactly one place. */
export function checkPlaces({ terminals, workspaces }: RootState, live: ReadonlySet<string>): void {
  const places = terminals.tabs.flatMap((tab) => {
    const ids = terminalIdsOfTab(tab, workspaces.all);
    assert.ok(ids.length > 0, "a tab has no terminal");
    return ids;
  });
  assert.deepEqual(places.toSorted(), [...live].toSorted());
  assert.deepEqual(Object.keys(terminals.all).toSorted(), [...live].toSorted());
  const shown = terminals.tabs.filter(isWorkspaceTab).map(({ workspaceId }) => workspaceId);
  assert.deepEqual(Object.keys(workspaces.all).toSorted(), shown.toSorted());
  for (const { layout, orderedTerminalIds } of Object.values(workspaces.all)) {
    const tree = new SplitViewLayoutTree(layout);
    assert.deepEqual([...tree.leafs()].map(({ id }) => id).toSorted(), orderedTerminalIds.toSorted());
    for (const node of tree.getBoundingNodeRects().keys()) {
      const sum = node.children.reduce((total, { size }) => total + size, 0);
      assert.ok(node.children.length === 0 || Math.abs(sum - 1) < 1e-9);
    }
  }
}
