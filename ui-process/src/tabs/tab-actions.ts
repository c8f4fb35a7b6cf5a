import { createLocalAction } from "#shared/actions/create-action.ts";

/** Gives the keyboard back to what the tab on screen shows, after something else had it. */
export const focusActiveTerminal = createLocalAction("FOCUS_ACTIVE_TERMINAL");

/** Connects once more to where a terminal is connected. Without `workspaceTerminalId` it is the tab's only one. */
export const duplicateTab = createLocalAction<{
  tabId: string;
  workspaceTerminalId?: string;
  newWindow: boolean;
}>("DUPLICATE_TAB");

/** The user has finished editing a tab's title. */
export const changeTabTitle = createLocalAction<{ tabId: string; title: string }>("CHANGE_TAB_TITLE");
