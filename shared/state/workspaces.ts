/*
 * Holds the open workspaces of all windows by id and applies the actions that change them. Apart
 * from adding a workspace and closing a window, each action names its workspace, and its handler
 * edits that workspace in place. A workspace keeps its terminals twice, as an ordered list and as
 * the leaves of a layout tree, so adding or removing a terminal must change both, while moving a
 * pane or a tab changes just one. The layout is stored as plain JSON and becomes a tree object
 * only while a handler works on it.
 */
import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { windowDestroyed } from "../actions/windows.ts";
import { logger } from "../logger/logger.ts";
import { SplitViewLayoutTree } from "../split-view/split-view-layout-tree.ts";
import { createEntityAddCase } from "./create-entity-add-case.ts";
import {
  MAX_SPLIT_VIEW_TERMINALS_COUNT,
  type UnsavedChanges,
  type Workspace,
  type WorkspaceViewMode,
} from "./workspace-record.ts";

interface WorkspacesState {
  /** The workspaces of all windows. */
  all: Record<string, Workspace>;
}

/** Where a pane goes: beside another one, before or after it. */
interface PanePlace {
  sourceTerminalId: string;
  targetTerminalId: string;
  layout: "horizontal" | "vertical";
  position?: "start" | "end";
}

/**
 * Adds `workspaceId` to the payload, the key by which the cases made with `addWorkspaceCase` find
 * their workspace.
 */
const createWorkspaceAction = <Payload = unknown>(type: string) =>
  createAction<Payload & { workspaceId: string }>(type);

export const addWorkspace = createAction<{ workspace: Workspace; workspaceOrigin: string }>("ADD_WORKSPACE");
export const removeWorkspace = createWorkspaceAction("REMOVE_WORKSPACE");
export const addTerminalToWorkspace = createWorkspaceAction<
  PanePlace & { workspaceTabOrderTargetIndex?: number }
>("ADD_TERMINAL_TO_WORKSPACE");
export const removeWorkspaceTerminal = createWorkspaceAction<{ terminalId: string }>(
  "REMOVE_WORKSPACE_TERMINAL",
);
/**
 * Moves a pane within the tree; the order of the list stays as it is.
 */
export const reorderSplitViewPanes = createWorkspaceAction<PanePlace>("REORDER_SPLIT_VIEW_PANES");
export const swapWorkspaceTabs = createWorkspaceAction<{ item: string; swapWith: string }>(
  "SWAP_WORKSPACE_TABS",
);
export const resizeSplitView = createWorkspaceAction<{ nodeId: string; sizes: number[] }>(
  "RESIZE_SPLIT_VIEW",
);
export const changeWorkspaceViewMode = createWorkspaceAction<{ viewMode: WorkspaceViewMode }>(
  "CHANGE_WORKSPACE_VIEW_MODE",
);
export const renameWorkspace = createWorkspaceAction<{ title: string }>("RENAME_WORKSPACE");
export const updateWorkspaceTemplateId = createWorkspaceAction<{ workspaceTemplateId: number }>(
  "UPDATE_WORKSPACE_TEMPLATE_ID",
);
export const clearWorkspaceTemplateId = createWorkspaceAction("CLEAR_WORKSPACE_TEMPLATE_ID");
export const setLastActiveTerminalId = createWorkspaceAction<{ terminalId: string }>(
  "SET_LAST_ACTIVE_TERMINAL_ID",
);
export const unsavedChangesDetected = createWorkspaceAction<{ unsavedChanges: UnsavedChanges }>(
  "UNSAVED_CHANGES_DETECTED",
);
export const unsavedChangesCleared = createWorkspaceAction("UNSAVED_CHANGES_CLEARED");
export const maximizeSplitViewConnectionFlow = createWorkspaceAction<{ terminalId: string }>(
  "MAXIMIZE_SPLIT_VIEW_CONNECTION_FLOW",
);
export const minimizeSplitViewConnectionFlow = createWorkspaceAction("MINIMIZE_SPLIT_VIEW_CONNECTION_FLOW");

const initialState: WorkspacesState = { all: {} };

/**
 * The state holds only the JSON form, so a change made through this tree is lost unless its
 * `toJSON()` is assigned back to `workspace.layout`.
 */
const treeOf = (workspace: Workspace) => new SplitViewLayoutTree(workspace.layout);

export const workspaces = createReducer(initialState, (builder) => {
  builder
    .addCase(addWorkspace, (state, { payload: { workspace } }) => {
      state.all[workspace.id] = workspace;
    })
    .addCase(windowDestroyed, (state, { payload: windowId }) => {
      // `filter` has built its own array before the first deletion, so removing entries does not
      // disturb the loop.
      for (const { id } of Object.values(state.all).filter((each) => each.windowId === windowId)) {
        delete state.all[id];
      }
    });

  const addWorkspaceCase = createEntityAddCase(
    builder,
    (state: WorkspacesState, id) => state.all[id],
    "Workspace",
    "workspaceId",
  );
  // A workspace cannot delete itself from the record that holds it, hence the use of the whole
  // state.
  addWorkspaceCase(removeWorkspace, ({ id }, _, state) => {
    delete state.all[id];
  });
  addWorkspaceCase(addTerminalToWorkspace, (workspace, payload) => {
    const { sourceTerminalId, targetTerminalId, layout, position = "start" } = payload;
    const order = workspace.orderedTerminalIds;
    const targetIndex = order.indexOf(targetTerminalId);
    // Checked before anything is changed, so that an unknown target or a terminal already present
    // leaves list and tree as they were. A second copy of an id would break the match between
    // them.
    if (targetIndex === -1 || order.includes(sourceTerminalId)) return;
    // Without an index the terminal takes the target's place in the list and so stands before it,
    // even when `position` is "end" and its pane goes after. `??` lets an index of 0 through.
    order.splice(payload.workspaceTabOrderTargetIndex ?? targetIndex, 0, sourceTerminalId);
    const tree = treeOf(workspace).split(targetTerminalId, sourceTerminalId, { layout, position });
    workspace.layout = tree.toJSON();
    // The seventeenth terminal switches the mode. Removing terminals later does not switch it
    // back.
    if (order.length > MAX_SPLIT_VIEW_TERMINALS_COUNT) workspace.viewMode = "focusView";
  });
  addWorkspaceCase(
    removeWorkspaceTerminal,
    (workspace, { terminalId }, state) => {
      const order = workspace.orderedTerminalIds;
      // A second click on "close" names a terminal that is already gone, and must not remove its neighbour.
      if (!order.includes(terminalId)) return;
      // The last terminal takes the workspace with it, so no workspace is left with an empty list
      // and tree.
      if (order.length === 1) return void delete state.all[workspace.id];
      workspace.orderedTerminalIds = order.filter((id) => id !== terminalId);
      workspace.layout = treeOf(workspace).remove(terminalId).toJSON();
      // Neither this id nor the next may go on naming a terminal that has left the workspace.
      if (workspace.lastActiveTerminalId === terminalId) delete workspace.lastActiveTerminalId;
      if (workspace.maximizedTerminalId === terminalId) delete workspace.maximizedTerminalId;
    },
    { skipWarning: true },
  );
  addWorkspaceCase(reorderSplitViewPanes, (workspace, payload) => {
    const { sourceTerminalId, targetTerminalId, layout, position = "start" } = payload;
    const complain = (which: string) =>
      logger.info(`Action reorderSplitViewPanes: ${which} terminal not found in the workspace`);
    if (!workspace.orderedTerminalIds.includes(targetTerminalId)) return complain("Target");
    if (!workspace.orderedTerminalIds.includes(sourceTerminalId)) return complain("Source");
    // Must come before the tree is touched: removing the source would remove the target too, and
    // leave `split` nothing to stand beside.
    if (sourceTerminalId === targetTerminalId) return;
    // The source is removed first so that its id never has two leaves. With panes a, b, c, moving
    // a to the end side of c gives b, c and then b, c, a.
    workspace.layout = treeOf(workspace)
      .remove(sourceTerminalId)
      .split(targetTerminalId, sourceTerminalId, { layout, position })
      .toJSON();
  });
  // Moves `item` to the index that `swapWith` had, and the terminals between them shift by one;
  // the two do not trade places. In a, b, c, d, moving a to c goes from index 0 to 2: without a
  // the list is b, c, d, and inserting at 2 gives b, c, a, d. Both indexes are read before the
  // first `splice`, which would shift them. The panes keep their places.
  addWorkspaceCase(swapWorkspaceTabs, ({ orderedTerminalIds: order }, { item, swapWith }) => {
    const [from, to] = [order.indexOf(item), order.indexOf(swapWith)];
    if (from === -1 || to === -1) return;
    order.splice(from, 1);
    order.splice(to, 0, item);
  });
  addWorkspaceCase(resizeSplitView, (workspace, { nodeId, sizes }) => {
    workspace.layout = treeOf(workspace).resize(nodeId, sizes).toJSON();
  });
  addWorkspaceCase(changeWorkspaceViewMode, (workspace, { viewMode }) => {
    workspace.viewMode = viewMode;
  });
  addWorkspaceCase(renameWorkspace, (workspace, { title }) => {
    workspace.title = title;
  });
  addWorkspaceCase(updateWorkspaceTemplateId, (workspace, { workspaceTemplateId }) => {
    workspace.templateId = workspaceTemplateId;
  });
  addWorkspaceCase(clearWorkspaceTemplateId, (workspace) => {
    delete workspace.templateId;
  });
  addWorkspaceCase(setLastActiveTerminalId, (workspace, { terminalId }) => {
    workspace.lastActiveTerminalId = terminalId;
  });
  // The new record replaces the former one whole; changes are not merged, so the payload must
  // carry all that still hold.
  addWorkspaceCase(unsavedChangesDetected, (workspace, { unsavedChanges }) => {
    workspace.unsavedChanges = unsavedChanges;
  });
  addWorkspaceCase(unsavedChangesCleared, (workspace) => {
    delete workspace.unsavedChanges;
  });
  // There is one such id per workspace, so enlarging another pane takes the place of the former.
  addWorkspaceCase(maximizeSplitViewConnectionFlow, (workspace, { terminalId }) => {
    workspace.maximizedTerminalId = terminalId;
  });
  addWorkspaceCase(minimizeSplitViewConnectionFlow, (workspace) => {
    delete workspace.maximizedTerminalId;
  });
});
