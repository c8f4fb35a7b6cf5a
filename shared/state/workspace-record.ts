import { invariant } from "../invariant.ts";
import { logger } from "../logger/logger.ts";
import type { LayoutNode } from "../split-view/layout-node.ts";
import type { SplitViewLayoutTree } from "../split-view/split-view-layout-tree.ts";

export type WorkspaceViewMode = "focusView" | "splitView";
/** A snippet workspace runs one snippet on many hosts and is never saved. */
export type WorkspaceMode = "default" | "snippet";

export type TerminalChangeType = "terminal_label" | "terminal_command" | "terminal_directory";
export type WorkspaceChangeType = "terminals" | "layout" | "order" | "workspace_label" | "workspace_view";

/** In what respect a workspace differs from its template. */
export type WorkspaceChange =
  { type: TerminalChangeType; workspaceTerminalId: string } | { type: WorkspaceChangeType };

export interface UnsavedChanges {
  /** There is no template yet. */
  isNewWorkspace: boolean;
  changes: WorkspaceChange[];
}

/** The content of a workspace tab. */
export interface Workspace {
  id: string;
  windowId: number;
  title: string;
  /** The order of the list, and of the template. */
  orderedTerminalIds: string[];
  /** The root of the panes' tree, whose leaves are the same terminals. */
  layout: LayoutNode;
  viewMode: WorkspaceViewMode;
  workspaceMode: WorkspaceMode;
  /** Local id of the template that the workspace was opened from or saved as. */
  templateId?: number;
  lastActiveTerminalId?: string;
  unsavedChanges?: UnsavedChanges;
  /** The pane whose connection flow lies enlarged over the others. */
  maximizedTerminalId?: string;
}

/** The most panes that the split view shows. */
export const MAX_SPLIT_VIEW_TERMINALS_COUNT = 16;

interface WorkspaceInit {
  windowId: number;
  orderedTerminalIds: readonly string[];
  layout: SplitViewLayoutTree;
  templateId?: number | null;
  title?: string;
  viewMode?: WorkspaceViewMode;
  workspaceMode?: WorkspaceMode;
}

export function makeWorkspace(init: WorkspaceInit): Workspace {
  const { windowId, templateId, title, viewMode, workspaceMode = "default" } = init;
  const isNewWorkspace = templateId === null || templateId === undefined;
  return {
    id: crypto.randomUUID(),
    windowId,
    title: title || "Workspace",
    ...reconcileWorkspaceTerminals(init.orderedTerminalIds, init.layout),
    viewMode: viewMode ?? "splitView",
    workspaceMode,
    ...(!isNewWorkspace && { templateId }),
    ...(isNewWorkspace && workspaceMode === "default" && { unsavedChanges: { isNewWorkspace, changes: [] } }),
  };
}

/** The order and the panes must hold the same terminals: keeps those that both have. */
function reconcileWorkspaceTerminals(orderedTerminalIds: readonly string[], layout: SplitViewLayoutTree) {
  const leafIds = [...layout.leafs()].map(({ id }) => id);
  const commonIds = [...new Set(orderedTerminalIds)].filter((id) => leafIds.includes(id));
  if (commonIds.length === 0) {
    throw new Error(
      "Trying to create workspace with invalid terminal IDs - no common IDs found between orderedTerminalIds and layout",
    );
  }
  if (commonIds.length < orderedTerminalIds.length || commonIds.length < leafIds.length) {
    logger.info("Terminal IDs mismatch detected - cleaning up workspace layout and terminal order");
  }
  const tree = leafIds.filter((id) => !commonIds.includes(id)).reduce((rest, id) => rest.remove(id), layout);
  invariant(tree.numberOfLeafs() === commonIds.length);
  return { orderedTerminalIds: commonIds, layout: tree.toJSON() };
}
