/*
 * Runs drops on the strip and on a focus view's list through the choice of strategy, and compares
 * only the name of the result. Cases that must do nothing stand beside similar ones that act,
 * which shows the condition that makes the difference.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import type { TabRecord } from "#shared/state/tab-record.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { makeWorkspace } from "#shared/state/workspace-record.ts";
import { type DragItem, getOnlyTerminal, TAB_STRIP_AREA_ID, TERMINAL_LIST_AREA_ID } from "./drag-data.ts";
import { pickDropStrategy } from "./drop-strategy.ts";

test("drops that must change nothing have no strategy", () => {
  const terminalOf = (id: string) => ({ id }) as TerminalRecord;
  const workspaceOf = (...ids: string[]) =>
    makeWorkspace({
      windowId: 3,
      orderedTerminalIds: ids,
      layout: SplitViewLayoutTree.buildBalancedTree(ids),
    });
  const tabs = [{ id: "first" }, { id: "second" }] as TabRecord[];
  // The dragged item is given as its id, its group and then its terminals. Their number matters:
  // only exactly one yields an `activeTerminal`. There is no split area, as these cases never aim
  // at a pane.
  const pick = (
    [activeId, group, ...terminalIds]: [string, DragItem["group"], ...string[]],
    [overId, overGroup]: [string, DragItem["group"]],
    workspace = workspaceOf("a", "b"),
  ) => {
    const active = { group, title: "", terminals: terminalIds.map(terminalOf) };
    const details = {
      activeId,
      active,
      activeTerminal: getOnlyTerminal(active),
      overId,
      overGroup,
      overArea: undefined,
    };
    return pickDropStrategy(details, { tabs, workspace })?.strategy;
  };
  // These ids belong to no tab or terminal, so they stand for the free area after the items.
  const stripEnd: [string, "horizontal"] = [TAB_STRIP_AREA_ID, "horizontal"];
  const listEnd: [string, "workspace"] = [TERMINAL_LIST_AREA_ID, "workspace"];

  assert.equal(pick(["first", "horizontal", "x"], stripEnd), "reorderTabs");
  assert.equal(pick(["first", "horizontal", "x"], ["first", "horizontal"]), undefined, "a tab on itself");
  assert.equal(pick(["closed", "horizontal", "x"], stripEnd), undefined, "a tab that has closed meanwhile");
  assert.equal(pick(["a", "workspace", "a"], stripEnd), "moveTerminalToNewTab");
  // The same drag as above, but the workspace holds nothing besides this terminal, so moving it
  // out would gain nothing.
  assert.equal(pick(["a", "workspace", "a"], stripEnd, workspaceOf("a")), undefined, "the last terminal");
  assert.equal(pick(["first", "horizontal", "x"], listEnd), "splitTerminal");
  assert.equal(pick(["first", "horizontal", "x", "y"], listEnd), undefined, "a tab of several terminals");
  assert.equal(pick(["first", "horizontal"], listEnd), undefined, "a new-tab screen");
  // The terminal is already in the list, so it could only swap with another item, and the free
  // area is none.
  assert.equal(
    pick(["a", "workspace", "a"], listEnd),
    undefined,
    "a listed terminal on its own list's free area",
  );
});
