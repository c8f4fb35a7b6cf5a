import { createLocalAction } from "#shared/actions/create-action.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import type { Workspace, WorkspaceMode } from "#shared/state/workspace-record.ts";
import type { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";

// These actions are local: if they were relayed, every window would act on them.

/** Opens a template in a new tab, and connects its terminals. */
export const openWorkspaceTemplate = createLocalAction<{
  /** A template, or the local id of a saved one. */
  template: WorkspaceTemplate | number;
  workspaceMode?: WorkspaceMode;
  connectionOrigin?: string;
  workspaceOrigin?: string;
  targetTabPosition?: number;
}>("OPEN_WORKSPACE_TEMPLATE");

/** Shows the terminals of a template, which have been made from its entries, in a new tab. */
export const openWorkspaceTabWithTerminals = createLocalAction<{
  workspaceTemplate: WorkspaceTemplate;
  terminals: TerminalRecord[];
  newTabId: string;
  workspaceMode?: WorkspaceMode;
  /** The position of the new-tab screen from which the template is opened. */
  targetTabPosition?: number;
  workspaceOrigin: string;
}>("OPEN_WORKSPACE_TAB_WITH_TERMINALS");

/** Makes one more connection inside an open workspace. */
export const openWorkspaceConnection = createLocalAction<{
  workspaceTabId: string;
  connection: Connection;
  title?: string;
}>("OPEN_WORKSPACE_CONNECTION");

/** Puts a terminal beside another one, wherever the two are now. */
export const splitTerminal = createLocalAction<{
  terminalId: string;
  targetTerminalId: string;
  sourceWorkspaceId?: string;
  targetWorkspaceId?: string;
  layout: "horizontal" | "vertical";
  position: "start" | "end";
  workspaceTabOrderTargetIndex?: number;
  windowId: number;
}>("SPLIT_TERMINAL");

/** Gives a terminal of a workspace a tab of its own. */
export const moveWorkspaceTerminalToNewTab = createLocalAction<{
  workspaceId: string;
  terminalId: string;
  newTabId: string;
  newTabIndex: number;
}>("MOVE_WORKSPACE_TERMINAL_TO_NEW_TAB");

export const workspaceFromSplitViewIsCreated = createLocalAction<{ workspace: Workspace }>(
  "WORKSPACE_FROM_SPLIT_VIEW_IS_CREATED",
);
