import { createReducer, type PayloadAction } from "@reduxjs/toolkit";
import { type ActionMeta, createAction } from "../actions/create-action.ts";
import { saveHostOS } from "../actions/entities.ts";
import { openTerminalSearch } from "../actions/terminal.ts";
import { windowDestroyed } from "../actions/windows.ts";
import { logger } from "../logger/logger.ts";
import type { HistoryCommandFields } from "../records/history-command.ts";
import { createEntityAddCase } from "./create-entity-add-case.ts";
import { isNewTab, isTabWithTerminal, isTerminalTab, type NewTab, type TabRecord } from "./tab-record.ts";
import { getUniqueTitle } from "./tab-titles.ts";
import type { ActiveCommand, TerminalRecord } from "./terminal-record.ts";

/** The commands that a terminal's shell has run. */
export interface TerminalHistory {
  commands: HistoryCommandFields[];
  status: string;
}

export interface TerminalSearchState {
  isOpen: boolean;
  query: string;
}

export interface TerminalsState {
  /** The terminals of all windows. */
  all: Record<string, TerminalRecord>;
  /** The tabs of all windows; those of one window are in display order. */
  tabs: TabRecord[];
  /** By window id, like the next two. */
  activeTabIds: Record<number, string>;
  search: Record<number, TerminalSearchState>;
  history: Record<string, TerminalHistory>;
  /** Tabs in which typed input goes to every terminal. */
  splitViewBroadcastTabs: string[];
  shellIntegrationActivatedConnections: string[];
}

const initialState: TerminalsState = {
  all: {},
  tabs: [],
  activeTabIds: {},
  search: {},
  history: {},
  splitViewBroadcastTabs: [],
  shellIntegrationActivatedConnections: [],
};

interface OpenedTab {
  id: string;
  title: string;
  /** The position, within its window, of the new-tab screen from which the tab is opened. */
  targetTabPosition?: number | null;
}

/** Such an action is about the window that dispatches it. */
const createWindowAction = <Payload>(type: string) =>
  createAction(type, (payload: Payload) => ({ payload, meta: {} as ActionMeta }));

// Tabs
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

// Terminals
export const addOrphanTerminal = createAction<{ terminal: TerminalRecord }>("ADD_ORPHAN_TERMINAL");
export const removeTerminal = createAction<string>("REMOVE_TERMINAL");
export const updateTerminal = createAction<{ id: string; changes: Partial<TerminalRecord> }>(
  "UPDATE_TERMINAL",
);
export const updateTerminalTitle = createAction<{ terminalId: string; title: string }>(
  "UPDATE_TERMINAL_TITLE",
);
export const activateTerminal = createAction<string>("ACTIVATE_TERMINAL");
export const deactivateWindowTerminals = createAction<number>("DEACTIVATE_WINDOW_TERMINALS");
export const markTerminalsAsRead = createAction<{ terminalIds: string[] }>("MARK_TERMINALS_AS_READ");
// The id and the time are generated here, because in a reducer every process would get different ones.
export const generateWorkspaceTerminalId = createAction(
  "GENERATE_WORKSPACE_TERMINAL_ID",
  (terminalId: string) => ({ payload: terminalId, meta: { workspaceTerminalId: crypto.randomUUID() } }),
);
export const terminalDisconnect = createAction("TERMINAL_DISCONNECT", (terminalId: string) => ({
  payload: terminalId,
  meta: { timestamp: Date.now() },
}));
export const removeWorkspaceTerminalId = createAction<string>("REMOVE_WORKSPACE_TERMINAL_ID");
export const setAutocompleteStateForTerminalSession = createAction<{
  terminalId: string;
  state: TerminalRecord["autocompleteState"];
}>("SET_AUTOCOMPLETE_STATE_FOR_TERMINAL_SESSION");
export const establishTerminalConnection = createAction<string>("ESTABLISH_TERMINAL_CONNECTION");
export const reconnectTerminal = createAction<{ terminalId: string; connectionOrigin: string }>(
  "RECONNECT_TERMINAL",
);
export const addShellIntegrationActivatedConnection = createAction<string>(
  "ADD_SHELL_INTEGRATION_ACTIVATED_CONNECTION",
);
export const setTerminalCwd = createAction<{
  terminalId: string;
  cwd: string;
  /** The shell reports from its beginning, so the first directory is the one in which it begins. */
  isFromStart?: boolean;
}>("SET_TERMINAL_CWD");
export const setTerminalStartupContextRestorationState = createAction<{
  terminalId: string;
  state: TerminalRecord["startupContextRestorationState"];
}>("SET_TERMINAL_STARTUP_CONTEXT_RESTORATION_STATE");
export const setActiveTerminalCommandStarted = createAction<{
  terminalId: string;
  command: string;
  [detail: string]: unknown;
}>("SET_ACTIVE_TERMINAL_COMMAND_STARTED");
export const setActiveTerminalCommandExited = createAction<{
  terminalId: string;
  exitCode: number;
  endTimestamp: number;
  [detail: string]: unknown;
}>("SET_ACTIVE_TERMINAL_COMMAND_EXITED");
export const markActiveTerminalCommandAsDurational = createAction<{ terminalId: string }>(
  "MARK_ACTIVE_TERMINAL_COMMAND_AS_DURATIONAL",
);
export const markActiveCommandAsRead = createAction<{ terminalId: string }>("MARK_ACTIVE_COMMAND_AS_READ");

// History and search; a search is opened by `openTerminalSearch`.
export const setTerminalHistory = createAction<TerminalHistory & { terminalId: string }>(
  "SET_TERMINAL_HISTORY",
);
export const appendTerminalHistoryCommand = createAction<{
  terminalId: string;
  command: HistoryCommandFields;
}>("APPEND_TERMINAL_HISTORY_COMMAND");
export const closeTerminalSearch = createAction<number>("CLOSE_TERMINAL_SEARCH");
export const setSearchQuery = createAction<{ windowId: number; query: string }>("SET_SEARCH_QUERY");

/** The tab to show once a tab is closed: its right neighbour, else the left one. */
export function closestSiblingRight(ids: readonly string[], id: string | undefined): string | undefined {
  const index = id === undefined ? -1 : ids.indexOf(id);
  return index === -1 ? undefined : (ids[index + 1] ?? ids[index - 1]);
}

export const terminals = createReducer(initialState, (builder) => {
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
      const tab = createTerminalTab(newTabId, getUniqueTitle(terminal.title, titles), terminal);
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

    .addCase(addOrphanTerminal, (state, { payload }) => keepTerminal(state, payload.terminal))
    .addCase(updateTerminal, (state, { payload: { id, changes } }) => {
      const terminal = state.all[id];
      if (!terminal) return logger.info("Action updateTerminal: Terminal was not found");
      Object.assign(terminal, changes);
    })
    .addCase(activateTerminal, (state, { payload: id }) => {
      for (const terminal of Object.values(state.all)) terminal.isActive = terminal.id === id;
      const terminal = state.all[id];
      if (terminal) terminal.hasUnreadOutput = false;
    })
    .addCase(deactivateWindowTerminals, (state, { payload: windowId }) => {
      for (const terminal of Object.values(state.all)) {
        if (terminal.windowId === windowId) terminal.isActive = false;
      }
    })
    .addCase(markTerminalsAsRead, (state, { payload: { terminalIds } }) => {
      for (const id of terminalIds) {
        const terminal = state.all[id];
        if (terminal) terminal.hasUnreadOutput = false;
      }
    })
    .addCase(establishTerminalConnection, (state, { payload: id }) => {
      const terminal = state.all[id];
      if (terminal) terminal.connectionEstablished = true;
    })
    .addCase(terminalDisconnect, (state, { payload: id, meta }) => {
      const terminal = state.all[id];
      if (!terminal) return;
      forgetShellIntegration(state, terminal.connectionId);
      terminal.disconnectTimestamp = meta.timestamp;
      terminal.connectionProcess = "error";
    })
    .addCase(reconnectTerminal, (state, { payload: { terminalId } }) => {
      const terminal = state.all[terminalId];
      if (terminal) terminal.disconnectTimestamp = null;
    })
    .addCase(addShellIntegrationActivatedConnection, (state, { payload: connectionId }) => {
      state.shellIntegrationActivatedConnections.push(connectionId);
    })

    .addCase(setTerminalHistory, (state, { payload: { terminalId, ...history } }) => {
      // What has been run here stays, whatever the shell's own history says.
      const ownCommands = (state.history[terminalId]?.commands ?? []).filter(
        ({ completed_at }) => completed_at,
      );
      const isOwn = ({ script }: HistoryCommandFields) => ownCommands.some((own) => own.script === script);
      const imported = history.commands.filter((command) => !isOwn(command));
      state.history[terminalId] = { ...history, commands: [...imported, ...ownCommands] };
    })
    .addCase(appendTerminalHistoryCommand, (state, { payload: { terminalId, command } }) => {
      const history = state.history[terminalId];
      if (!history) {
        return logger.info("Action appendTerminalHistoryCommand: Terminal history was not found");
      }
      const known = history.commands.find(({ script }) => script === command.script);
      if (!known) return void history.commands.push(command);
      known.completed_at = command.completed_at;
      known.exit_code = command.exit_code;
      known.rating += 1;
    })
    .addCase(openTerminalSearch, (state, { payload: { windowId } }) => {
      searchOf(state, windowId).isOpen = true;
    })
    .addCase(closeTerminalSearch, (state, { payload: windowId }) => {
      searchOf(state, windowId).isOpen = false;
    })
    .addCase(setSearchQuery, (state, { payload: { windowId, query } }) => {
      searchOf(state, windowId).query = query;
    })
    .addCase(windowDestroyed, forgetWindow);

  const addTerminalCase = createEntityAddCase(
    builder,
    (state: TerminalsState, id) => state.all[id],
    "Terminal",
    "terminalId",
  );
  addTerminalCase(removeTerminal, ({ id }, _, state) => forgetTerminal(state, id));
  builder.addCase(generateWorkspaceTerminalId, (state, { payload: id, meta }) => {
    const terminal = state.all[id];
    if (!terminal) return logger.info(`Action ${generateWorkspaceTerminalId.type}: Terminal was not found`);
    terminal.workspaceTerminalId ??= meta.workspaceTerminalId;
  });
  addTerminalCase(
    removeWorkspaceTerminalId,
    (terminal) => {
      delete terminal.workspaceTerminalId;
    },
    { skipWarning: true },
  );
  addTerminalCase(saveHostOS, (terminal, { os }) => {
    if (os) terminal.osName = os;
    else delete terminal.osName;
  });
  addTerminalCase(setAutocompleteStateForTerminalSession, (terminal, { state }) => {
    terminal.autocompleteState = state;
  });
  addTerminalCase(updateTerminalTitle, (terminal, { title }) => {
    terminal.title = title;
    terminal.isEditingTitle = false;
  });
  addTerminalCase(setTerminalCwd, (terminal, { cwd, isFromStart }) => {
    if (isFromStart && terminal.cwd === undefined) terminal.homeDirectory ??= cwd;
    terminal.cwd = cwd;
  });
  addTerminalCase(setTerminalStartupContextRestorationState, (terminal, { state }) => {
    terminal.startupContextRestorationState = state;
    if (state !== "canceled") return;
    delete terminal.cwd;
    delete terminal.activeCommand;
  });
  addTerminalCase(setActiveTerminalCommandStarted, (terminal, { terminalId: _, ...command }) => {
    terminal.activeCommand = {
      ...command,
      isDurational: false,
      isRead: terminal.isActive,
      isRestorationCommand: terminal.startupContextRestorationState === "restoring",
    };
    delete terminal.activeCommand.exitCode;
    delete terminal.activeCommand.endTimestamp;
  });
  const changeActiveCommand = (terminal: TerminalRecord, changes: Partial<ActiveCommand>) => {
    if (terminal.activeCommand) Object.assign(terminal.activeCommand, changes);
  };
  addTerminalCase(setActiveTerminalCommandExited, (terminal, { terminalId: _, ...result }) =>
    changeActiveCommand(terminal, { ...result, isRead: terminal.isActive }),
  );
  addTerminalCase(markActiveTerminalCommandAsDurational, (terminal) =>
    changeActiveCommand(terminal, { isDurational: true }),
  );
  addTerminalCase(markActiveCommandAsRead, (terminal) => changeActiveCommand(terminal, { isRead: true }));
});

const findTab = (state: TerminalsState, id: string) => state.tabs.find((tab) => tab.id === id);

export const tabsOfWindow = (tabs: readonly TabRecord[], windowId: number | undefined): TabRecord[] =>
  tabs.filter((tab) => tab.windowId === windowId);

function keepTerminal(state: TerminalsState, terminal: TerminalRecord): void {
  state.all[terminal.id] = terminal;
}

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

function searchOf(state: TerminalsState, windowId: number): TerminalSearchState {
  state.search[windowId] ??= { isOpen: false, query: "" };
  return state.search[windowId];
}

function forgetTab(state: TerminalsState, id: string): void {
  state.tabs = state.tabs.filter((tab) => tab.id !== id);
  stopBroadcast(state, id);
}

function stopBroadcast(state: TerminalsState, id: string): void {
  state.splitViewBroadcastTabs = state.splitViewBroadcastTabs.filter((tabId) => tabId !== id);
}

function forgetShellIntegration(state: TerminalsState, connectionId: string): void {
  state.shellIntegrationActivatedConnections = state.shellIntegrationActivatedConnections.filter(
    (id) => id !== connectionId,
  );
}

function forgetTerminal(state: TerminalsState, id: string): void {
  const terminal = state.all[id];
  if (terminal) forgetShellIntegration(state, terminal.connectionId);
  delete state.all[id];
  delete state.history[id];
}

/** A window that has crashed could not clean up after itself. */
function forgetWindow(state: TerminalsState, { payload: windowId }: PayloadAction<number>): void {
  for (const { id } of tabsOfWindow(state.tabs, windowId)) forgetTab(state, id);
  for (const terminal of Object.values(state.all)) {
    if (terminal.windowId === windowId) forgetTerminal(state, terminal.id);
  }
  delete state.activeTabIds[windowId];
  delete state.search[windowId];
}
