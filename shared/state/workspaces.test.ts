/*
 * Checks the workspace reducer and `makeWorkspace` by comparing two orders, that of the list and
 * that of the panes, since an action may change one and not the other. The helpers build a
 * workspace under a fixed id, run actions on it and write both orders as short strings, so that a
 * case fits in a line or a few.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { SplitViewLayoutTree } from "../split-view/split-view-layout-tree.ts";
import { MAX_SPLIT_VIEW_TERMINALS_COUNT, makeWorkspace, type Workspace } from "./workspace-record.ts";
import * as actions from "./workspaces.ts";

/**
 * The spread comes first so that the fixed id replaces the random one; `change` and the actions
 * look the workspace up under it.
 */
const make = (...ids: string[]) => ({
  ...makeWorkspace({
    windowId: 3,
    orderedTerminalIds: ids,
    layout: SplitViewLayoutTree.buildBalancedTree(ids),
  }),
  id: "w",
});

/** The order of the list, then that of the panes. */
const show = ({ orderedTerminalIds, layout }: Workspace) => [
  orderedTerminalIds.join(""),
  [...new SplitViewLayoutTree(layout).leafs()].map(({ id }) => id).join(""),
];

/**
 * Gives undefined when the actions removed the workspace, and the workspace as it was when there
 * are no actions.
 */
function change(workspace: Workspace, ...dispatched: { type: string }[]): Workspace | undefined {
  const start = { all: { w: workspace } };
  return dispatched.reduce(actions.workspaces, start).all.w;
}

const workspaceId = "w";
/**
 * Leaves out the position, so the reducer's default, "start", puts the source before the target
 * unless a case overrides it.
 */
const pane = (source: string, target: string) => ({
  workspaceId,
  sourceTerminalId: source,
  targetTerminalId: target,
  layout: "horizontal" as const,
});

test("panes and their list change together", () => {
  // In the first case c takes b's index 1 in the list, which gives "acb", while "end" puts its
  // pane after b, which gives "abc".
  const cases: [ids: string, action: { type: string }, result: string[] | undefined][] = [
    ["ab", actions.addTerminalToWorkspace({ ...pane("c", "b"), position: "end" }), ["acb", "abc"]],
    [
      "ab",
      actions.addTerminalToWorkspace({ ...pane("c", "b"), workspaceTabOrderTargetIndex: 0 }),
      ["cab", "acb"],
    ],
    ["ab", actions.addTerminalToWorkspace(pane("c", "unknown")), ["ab", "ab"]],
    ["ab", actions.addTerminalToWorkspace(pane("a", "b")), ["ab", "ab"]],
    ["abc", actions.removeWorkspaceTerminal({ workspaceId, terminalId: "b" }), ["ac", "ac"]],
    ["a", actions.removeWorkspaceTerminal({ workspaceId, terminalId: "a" }), undefined],
    // A second click on the button that closed b.
    ["a", actions.removeWorkspaceTerminal({ workspaceId, terminalId: "b" }), ["a", "a"]],
    ["abcd", actions.swapWorkspaceTabs({ workspaceId, item: "a", swapWith: "c" }), ["bcad", "abcd"]],
    ["abc", actions.reorderSplitViewPanes({ ...pane("a", "c"), position: "end" }), ["abc", "bca"]],
    ["abc", actions.reorderSplitViewPanes(pane("a", "a")), ["abc", "abc"]],
    ["abc", actions.reorderSplitViewPanes(pane("a", "unknown")), ["abc", "abc"]],
  ];
  for (const [ids, action, expected] of cases) {
    const changed = change(make(...ids), action);
    assert.deepEqual(changed && show(changed), expected, JSON.stringify(action));
  }
});

test("with more panes than the split view can show, they are shown one at a time", () => {
  const ids = Array.from({ length: MAX_SPLIT_VIEW_TERMINALS_COUNT }, (_, index) => `${index}`);
  const add = (id: string) => actions.addTerminalToWorkspace(pane(id, "0"));
  // Exactly 16 panes still fit; the seventeenth, added below, changes the mode.
  assert.equal(change(make(...ids.slice(1), "0"))?.viewMode, "splitView");
  assert.equal(change(make(...ids), add("x"))?.viewMode, "focusView");
});

// The list c, x, a loses x and keeps its own order, "ca"; the panes a, b, c lose b and keep
// theirs, "ac".
test("a workspace is made of the terminals that its list and its panes share", () => {
  const layout = SplitViewLayoutTree.buildBalancedTree(["a", "b", "c"]);
  const workspace = makeWorkspace({ windowId: 3, orderedTerminalIds: ["c", "x", "a"], layout });
  assert.deepEqual(show(workspace), ["ca", "ac"]);
  assert.deepEqual(workspace.unsavedChanges, { isNewWorkspace: true, changes: [] });
  assert.throws(
    () => makeWorkspace({ windowId: 3, orderedTerminalIds: ["x"], layout }),
    /no common IDs found between orderedTerminalIds and layout/,
  );
});
