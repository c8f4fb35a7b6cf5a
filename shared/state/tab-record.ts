import { TABS_PATH, TERMINAL_TABS_PATH } from "./navigation.ts";

interface BaseTab {
  /** The path under which its window shows the tab. */
  id: string;
  title: string;
  windowId: number;
  /** The new-tab screen that this tab has replaced. */
  openedFrom?: string;
}

export interface TerminalTab extends BaseTab {
  tabType: "terminalTab";
  terminalId: string;
  isEditingTitle: boolean;
  hasMultiplayerNotification: boolean;
  showSplitViewHint: boolean;
}

export interface WorkspaceTab extends BaseTab {
  tabType: "workspaceTab";
  workspaceId: string;
  isEditingTitle: boolean;
  hasMultiplayerNotification: boolean;
}

/** The screen on which the user chooses what to open. */
export interface NewTab extends BaseTab {
  tabType: "newTab";
}

export type TabRecord = TerminalTab | WorkspaceTab | NewTab;
export type TabWithTerminal = TerminalTab | WorkspaceTab;

const WORKSPACE_TABS_PATH = `${TABS_PATH}/workspaces/`;
const NEW_TAB_PREFIX = `${TABS_PATH}/new/`;

// An id keeps its prefix when the tab changes its kind, so only `tabType` tells what a tab is.
export const generateTerminalTabId = () => TERMINAL_TABS_PATH + crypto.randomUUID();
export const generateWorkspaceTabId = () => WORKSPACE_TABS_PATH + crypto.randomUUID();
export const generateNewTabId = () => NEW_TAB_PREFIX + crypto.randomUUID();

export const isTerminalTab = (tab: TabRecord | undefined): tab is TerminalTab =>
  tab?.tabType === "terminalTab";
export const isWorkspaceTab = (tab: TabRecord | undefined): tab is WorkspaceTab =>
  tab?.tabType === "workspaceTab";
export const isNewTab = (tab: TabRecord | undefined): tab is NewTab => tab?.tabType === "newTab";
export const isTabWithTerminal = (tab: TabRecord | undefined): tab is TabWithTerminal =>
  isTerminalTab(tab) || isWorkspaceTab(tab);
