/*
 * Turns a drag into a plain description of its effect, and that description into a Redux action.
 * The choice goes by what the pointer is over: the strip, a focus view's list, or else the side of
 * a terminal. It dispatches nothing, so it can also be asked during a drag, as the draft tab does
 * to find its place. Both steps may yield undefined, which means that the drop does nothing, and
 * the second looks up tabs again in the state that it is given.
 */
import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import { currentPathSelector } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { generateTerminalTabId, type TabRecord } from "#shared/state/tab-record.ts";
import { reorderTerminalTabs } from "#shared/state/tabs.ts";
import {
  selectTabById,
  selectTabByTerminalId,
  selectTabs,
  selectWorkspaceByTab,
} from "#shared/state/terminals-selectors.ts";
import type { Workspace } from "#shared/state/workspace-record.ts";
import { reorderSplitViewPanes, swapWorkspaceTabs } from "#shared/state/workspaces.ts";
import { moveWorkspaceTerminalToNewTab, splitTerminal } from "../../workspaces/workspace-actions.ts";
import type { DragDetails, SplitDropArea } from "./drag-data.ts";

type Side = Pick<SplitDropArea, "layout" | "position">;

export type DropStrategy =
  | { strategy: "reorderTabs"; payload: { oldIndex: number; newIndex: number } }
  | { strategy: "moveTerminalToNewTab"; payload: { terminalId: string; newTabIndex: number } }
  | { strategy: "reorderPanes"; payload: Side & { sourceTerminalId: string; targetTerminalId: string } }
  | {
      /**
       * Covers drops on the side of a terminal and on a focus view's list. Only the latter set
       * `workspaceTabOrderTargetIndex`, as only there the pointer also names a place in the order.
       */
      strategy: "splitTerminal";
      payload: Side & { terminalId: string; targetTerminalId: string; workspaceTabOrderTargetIndex?: number };
    }
  | { strategy: "swapWorkspaceTabs"; payload: { item: string; swapWith: string } };

interface DropSurroundings {
  tabs: readonly TabRecord[];
  /** The workspace on screen: panes and list items can only be dragged from there. */
  workspace: Workspace | undefined;
}

/**
 * The current path serves as the tab id, so the workspace is that of the tab on screen, if it has
 * one.
 */
export function selectDropSurroundings(state: RootState, windowId: number): DropSurroundings {
  const workspace = selectWorkspaceByTab(state, selectTabById(state, currentPathSelector(state)));
  return { tabs: selectTabs(state, windowId), workspace };
}

/** What a drop would do; nothing when it changes nothing. */
export function pickDropStrategy(
  details: DragDetails | undefined,
  surroundings: DropSurroundings,
): DropStrategy | undefined {
  if (details?.overGroup === "horizontal") return getTabStripDropStrategy(details, surroundings);
  if (details?.overGroup === "workspace") return getTerminalListDropStrategy(details, surroundings);
  // Neither strip nor list is under the pointer, so only a split area can still take the drop.
  return details && getPaneDropStrategy(details);
}

/** The free area means the place after the last item. */
const indexOrEnd = (ids: readonly string[], id: string) => (ids.includes(id) ? ids.indexOf(id) : ids.length);

/**
 * Items of the strip change their order, while a terminal from a workspace gets a tab of its own.
 * The new index may equal the number of tabs: with two tabs, the first one dropped on the free
 * area goes from 0 to 2.
 */
function getTabStripDropStrategy(
  { activeId, active, activeTerminal, overId }: DragDetails,
  { tabs, workspace }: DropSurroundings,
): DropStrategy | undefined {
  const ids = tabs.map(({ id }) => id);
  const newIndex = indexOrEnd(ids, overId);
  if (active.group === "horizontal") {
    const oldIndex = ids.indexOf(activeId);
    // The index is -1 if the tab closed during the drag.
    if (oldIndex === -1 || oldIndex === newIndex) return undefined;
    return { strategy: "reorderTabs", payload: { oldIndex, newIndex } };
  }
  // A terminal that is alone in its workspace has nothing to be parted from.
  if (!activeTerminal || !workspace || workspace.orderedTerminalIds.length === 1) return undefined;
  return {
    strategy: "moveTerminalToNewTab",
    payload: { terminalId: activeTerminal.id, newTabIndex: newIndex },
  };
}

/**
 * The area itself decides whether it accepts the item. A pane is then moved within its layout,
 * while a terminal from the strip or a list splits the target.
 */
function getPaneDropStrategy({ active, activeTerminal, overArea }: DragDetails): DropStrategy | undefined {
  if (!activeTerminal || !overArea?.accepts(active)) return undefined;
  const { terminalId: targetTerminalId, layout, position } = overArea;
  const place = { targetTerminalId, layout, position };
  return active.group === "pane"
    ? { strategy: "reorderPanes", payload: { ...place, sourceTerminalId: activeTerminal.id } }
    : { strategy: "splitTerminal", payload: { ...place, terminalId: activeTerminal.id } };
}

/**
 * A terminal that is already in the list trades places with the item under the pointer. Any other
 * joins the workspace, with two separate places: a pane to split in the layout and an index in the
 * list. For the list a, b, a drop on b gives index 1 and one on the free area gives 2.
 */
function getTerminalListDropStrategy(
  { activeTerminal, overId }: DragDetails,
  { workspace }: DropSurroundings,
): DropStrategy | undefined {
  if (!activeTerminal || !workspace) return undefined;
  const { id: terminalId } = activeTerminal;
  const ids = workspace.orderedTerminalIds;
  if (ids.includes(terminalId)) {
    // A swap needs a partner, which neither the terminal itself nor the free area can be.
    if (overId === terminalId || !ids.includes(overId)) return undefined;
    return { strategy: "swapWorkspaceTabs", payload: { item: terminalId, swapWith: overId } };
  }
  const { terminalId: targetTerminalId, ...side } = getFocusViewDropPlace(workspace);
  const workspaceTabOrderTargetIndex = indexOrEnd(ids, overId);
  return {
    strategy: "splitTerminal",
    payload: { ...side, terminalId, targetTerminalId, workspaceTabOrderTargetIndex },
  };
}

/** A focus view shows no panes to aim at, so a terminal that is dropped there halves the largest one. */
export function getFocusViewDropPlace({ layout: root }: Workspace): Side & { terminalId: string } {
  // The found node brings the direction of the split along, and the newcomer takes its first half.
  const { id, layout } = new SplitViewLayoutTree(root).findNodeWithBiggestSquare();
  return { terminalId: id, layout, position: "start" };
}

/** The action that carries a drop out. */
export function getDropAction(drop: DropStrategy, state: RootState, { workspace }: DropSurroundings) {
  // Reordering tabs and splitting come before the check for a workspace, as they must also work
  // when the tab on screen has none.
  if (drop.strategy === "reorderTabs") return reorderTerminalTabs(drop.payload);
  if (drop.strategy === "splitTerminal") {
    const source = selectTabByTerminalId(state, drop.payload.terminalId);
    const target = selectTabByTerminalId(state, drop.payload.targetTerminalId);
    // A missing source or target, or two different windows, ends the drop here. After this line
    // both tabs are known to exist.
    if (!source || source.windowId !== target?.windowId) return undefined;
    return splitTerminal({
      ...drop.payload,
      sourceWorkspaceId: selectWorkspaceByTab(state, source)?.id,
      targetWorkspaceId: selectWorkspaceByTab(state, target)?.id,
      windowId: target.windowId,
    });
  }
  // The remaining strategies change the workspace on screen and need its id.
  if (!workspace) return undefined;
  const workspaceId = workspace.id;
  if (drop.strategy === "reorderPanes") return reorderSplitViewPanes({ ...drop.payload, workspaceId });
  if (drop.strategy === "swapWorkspaceTabs") return swapWorkspaceTabs({ ...drop.payload, workspaceId });
  // Only the move to a new tab is left. Its tab id is made here, so each call yields a different
  // action.
  return moveWorkspaceTerminalToNewTab({ ...drop.payload, workspaceId, newTabId: generateTerminalTabId() });
}
