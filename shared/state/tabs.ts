import { createReducer } from "@reduxjs/toolkit";
import { type ActionMeta, createAction } from "../actions/create-action.ts";
import { windowDestroyed } from "../actions/windows.ts";
import { logger } from "../logger/logger.ts";
import { isNewTab, isTabWithTerminal, isTerminalTab, type NewTab, type TabRecord } from "./tab-record.ts";
import { UniqueTitles } from "./tab-titles.ts";
import type { TerminalRecord } from "./terminal-record.ts";
import { keepTerminal } from "./terminals.ts";
import { initialTerminalsState, type TerminalsState } from "./terminals-state.ts";

interface OpenedTab {
  id: string;
  title: string;
  /** The position, within its window, of the new-tab screen from which the tab is opened. */
  targetTabPosition?: number | null;
}

/** Such an action is about the window that dispatches it. */
const createWindowAction = <Payload>(type: string) =>
  createAction(type, (payload: Payload) => ({ payload, meta: {} as ActionMeta }));

export const addNewTab = createAction<NewTab>("ADD_NEW_TAB");
export const addTerminalTab = createAction<
  OpenedTab & { terminal: TerminalRecord; variant: "animated" | "instant" }
>("ADD_TERMINAL_TAB");
export const addWorkspaceTab = createAction<OpenedTab & { workspaceId: string; windowId: number }>(
  "ADD_WORKSPACE_TAB",
);
export const moveTerminalToNewTab = createAction<{
  terminalId: string;
  newTabIndex: number;
  newTabId: string;
}>("MOVE_TERMINAL_TO_NEW_TAB");
export const updateTab = createAction<{ tab: TabRecord }>("UPDATE_TAB");
export const removeTab = createAction<string>("REMOVE_TAB");
export const reorderTerminalTabs = createWindowAction<{ oldIndex: number; newIndex: number }>(
  "REORDER_TERMINAL_TABS",
);
export const setActiveTabId = createWindowAction<string | null | undefined>("SET_ACTIVE_TAB_ID");
export const activateTab = createAction<string>("ACTIVATE_TAB");
export const updateTerminalTab = createAction<{
  id: string;
  changes: Partial<Omit<TabRecord, "id" | "tabType">>;
}>("UPDATE_TERMINAL_TAB");
export const startTabTitleEditing = createAction<{ tabId: string }>("START_TAB_TITLE_EDITING");
export const updateTabTitle = createAction<{ tabId: string; title: string }>("UPDATE_TAB_TITLE");
export const showSplitViewHint = createAction<string>("SHOW_SPLIT_VIEW_HINT");
export const dismissSplitViewHint = createAction<string>("DISMISS_SPLIT_VIEW_HINT");
export const setMultiplayerNotification = createAction<{
  tabId: string;
  hasMultiplayerNotification: boolean;
}>("SET_MULTIPLAYER_NOTIFICATION");
export const toggleSplitViewBroadcastMode = createAction<string>("TOGGLE_SPLIT_VIEW_BROADCAST_MODE");
export const stopSplitViewBroadcast = createAction<string>("STOP_SPLIT_VIEW_BROADCAST");

/** The tab to show once a tab is closed: its right neighbour, else the left one. */
export function closestSiblingRight(ids: readonly string[], id: string | undefined): string | undefined {
  const index = id === undefined ? -1 : ids.indexOf(id);
  return index === -1 ? undefined : (ids[index + 1] ?? ids[index - 1]);
}

export const tabs = createReducer(initialTerminalsState, (builder) => {
  builder
    .addCase(addNewTab, (state, { payload }) => {
      state.tabs.push(payload);
    })
    .addCase(addTerminalTab, (state, { payload: { id, title, terminal, targetTabPosition } }) => {
      keepTerminal(state, terminal);
      const tab = createTerminalTab(id, title, terminal);
      placeOpenedTab(state, tab, targetTabPosition);
    })
    .addCase(addWorkspaceTab, (state, { payload: { targetTabPosition, ...tab } }) => {
      const flags = { isEditingTitle: false, hasMultiplayerNotification: false };
      placeOpenedTab(state, { ...tab, ...flags, tabType: "workspaceTab" }, targetTabPosition);
    })
    .addCase(moveTerminalToNewTab, (state, { payload: { terminalId, newTabIndex, newTabId } }) => {
      const terminal = state.all[terminalId];
      if (!terminal) return logger.info("Terminal was not found");
      const titles = state.tabs.map(({ title }) => title);
      const tab = createTerminalTab(newTabId, new UniqueTitles(titles).keep(terminal.title), terminal);
      insertIntoWindow(state.tabs, tab, newTabIndex);
    })
    .addCase(updateTab, (state, { payload: { tab } }) => {
      const index = state.tabs.findIndex(({ id }) => id === tab.id);
      if (index === -1) return logger.info("Action updateTab: Tab was not found");
      state.tabs[index] = tab;
      // Or it would be on again, unasked, once the tab is split anew.
      if (isTerminalTab(tab)) stopBroadcast(state, tab.id);
    })
    .addCase(removeTab, (state, { payload: id }) => {
      const tab = findTab(state, id);
      if (!tab) return logger.info("Tab was not found");
      const { windowId } = tab;
      if (state.activeTabIds[windowId] === id) {
        const ids = tabsOfWindow(state.tabs, windowId).map((each) => each.id);
        setActiveTab(state, windowId, closestSiblingRight(ids, id));
      }
      forgetTab(state, id);
    })
    .addCase(reorderTerminalTabs, (state, { payload: { oldIndex, newIndex }, meta }) => {
      const tab = tabsOfWindow(state.tabs, meta.windowId)[oldIndex];
      if (!tab) return;
      state.tabs.splice(state.tabs.indexOf(tab), 1);
      insertIntoWindow(state.tabs, tab, newIndex);
    })
    .addCase(setActiveTabId, (state, { payload: id, meta }) => {
      if (meta.windowId !== undefined) setActiveTab(state, meta.windowId, id);
    })
    .addCase(activateTab, (state, { payload: id }) => {
      const tab = findTab(state, id);
      if (!tab) return logger.info("Action activateTab: Tab was not found");
      setActiveTab(state, tab.windowId, id);
      if (isTabWithTerminal(tab)) tab.hasMultiplayerNotification = false;
    })
    .addCase(updateTerminalTab, (state, { payload: { id, changes } }) => {
      const tab = findTab(state, id);
      if (!tab) return logger.info("Action updateTerminalTab: Tab was not found");
      Object.assign(tab, changes);
      const terminal = isTerminalTab(tab) && state.all[tab.terminalId];
      if (terminal && changes.title) terminal.title = changes.title;
    })
    .addCase(startTabTitleEditing, (state, { payload: { tabId } }) => {
      const tab = findTab(state, tabId);
      if (!tab) return logger.info("Action startTabTitleEditing: Tab was not found");
      if (isNewTab(tab)) {
        return logger.info(`Action startTabTitleEditing: Tab ${tab.tabType} cannot be renamed`);
      }
      tab.isEditingTitle = true;
    })
    .addCase(updateTabTitle, (state, { payload: { tabId, title } }) => {
      const tab = findTab(state, tabId);
      if (!tab) return logger.info("Action updateTabTitle: Tab was not found");
      tab.title = title;
      if (isTabWithTerminal(tab)) tab.isEditingTitle = false;
    })
    .addCase(showSplitViewHint, (state, { payload: id }) => setSplitViewHint(state, id, true))
    .addCase(dismissSplitViewHint, (state, { payload: id }) => setSplitViewHint(state, id, false))
    .addCase(setMultiplayerNotification, (state, { payload: { tabId, hasMultiplayerNotification } }) => {
      const tab = findTab(state, tabId);
      if (isTabWithTerminal(tab)) tab.hasMultiplayerNotification = hasMultiplayerNotification;
    })
    .addCase(toggleSplitViewBroadcastMode, (state, { payload: id }) => {
      const others = state.splitViewBroadcastTabs.filter((tabId) => tabId !== id);
      const wasOn = others.length < state.splitViewBroadcastTabs.length;
      state.splitViewBroadcastTabs = wasOn ? others : [...others, id];
    })
    .addCase(stopSplitViewBroadcast, (state, { payload: id }) => stopBroadcast(state, id))
    .addCase(windowDestroyed, (state, { payload: windowId }) => {
      for (const { id } of tabsOfWindow(state.tabs, windowId)) forgetTab(state, id);
      delete state.activeTabIds[windowId];
    });
});

const findTab = (state: TerminalsState, id: string) => state.tabs.find((tab) => tab.id === id);

export const tabsOfWindow = (tabs: readonly TabRecord[], windowId: number | undefined): TabRecord[] =>
  tabs.filter((tab) => tab.windowId === windowId);

function createTerminalTab(
  id: string,
  title: string,
  { id: terminalId, windowId }: TerminalRecord,
): TabRecord {
  const flags = { isEditingTitle: false, hasMultiplayerNotification: false, showSplitViewHint: false };
  return { id, title, ...flags, windowId, tabType: "terminalTab", terminalId };
}

/** Puts a tab at a position among those of its window. */
function insertIntoWindow(tabs: TabRecord[], tab: TabRecord, position: number): void {
  const successor = tabsOfWindow(tabs, tab.windowId)[position];
  tabs.splice(successor ? tabs.indexOf(successor) : tabs.length, 0, tab);
}

/** The first tab opened from a new-tab screen replaces it; further ones follow in order. */
function placeOpenedTab(state: TerminalsState, tab: TabRecord, position: number | null | undefined): void {
  if (position === null || position === undefined) return void state.tabs.push(tab);
  const windowTabs = tabsOfWindow(state.tabs, tab.windowId);
  const holder = windowTabs[position];
  if (!isNewTab(holder)) {
    const openedFrom = holder?.openedFrom;
    const isSibling = (other: TabRecord) => openedFrom !== undefined && other.openedFrom === openedFrom;
    const last = windowTabs.findLastIndex(isSibling);
    insertIntoWindow(state.tabs, { ...tab, openedFrom }, last === -1 ? position : last + 1);
    return;
  }
  state.tabs[state.tabs.indexOf(holder)] = { ...tab, openedFrom: holder.id };
  if (state.activeTabIds[tab.windowId] === holder.id) state.activeTabIds[tab.windowId] = tab.id;
}

function setActiveTab(state: TerminalsState, windowId: number, id: string | null | undefined): void {
  if (id) state.activeTabIds[windowId] = id;
  else delete state.activeTabIds[windowId];
}

function setSplitViewHint(state: TerminalsState, id: string, isShown: boolean): void {
  const tab = findTab(state, id);
  if (isTerminalTab(tab)) tab.showSplitViewHint = isShown;
}

function forgetTab(state: TerminalsState, id: string): void {
  state.tabs = state.tabs.filter((tab) => tab.id !== id);
  stopBroadcast(state, id);
}

function stopBroadcast(state: TerminalsState, id: string): void {
  state.splitViewBroadcastTabs = state.splitViewBroadcastTabs.filter((tabId) => tabId !== id);
}
