import { createSelector } from "@reduxjs/toolkit";
import { getAllowedConfigName } from "../records/protocols.ts";
import { recordFromPlain } from "../records/record-from-plain.ts";
import type { ColorSchemeRecord } from "../terminal/built-in-color-schemes.ts";
import { type ColorSchemeSourceData, getColorSchemeSourceData } from "../terminal/color-scheme-source.ts";
import { colorSchemes } from "../terminal/color-schemes.ts";
import { currentPathSelector } from "./navigation.ts";
import type { RootState } from "./root-reducer.ts";
import {
  isTabWithTerminal,
  isTerminalTab,
  isWorkspaceTab,
  type TabRecord,
  type TabWithTerminal,
  type TerminalTab,
  type WorkspaceTab,
} from "./tab-record.ts";
import { tabsOfWindow } from "./tabs.ts";
import type { TerminalRecord } from "./terminal-record.ts";
import {
  AUTOCOMPLETE_ACTIVATION_STATE,
  fontFamilySelector,
  fontSizeSelector,
  globalColorSchemeName,
  selectAutocompleteDisabledUntilTimestamp,
} from "./terminal-settings.ts";
import type { TerminalHistory } from "./terminals-state.ts";
import { isDarkModeSelector } from "./ui.ts";
import type { Workspace } from "./workspace-record.ts";

const allTabs = (state: RootState) => state.terminals.tabs;
const allTerminals = (state: RootState) => state.terminals.all;
const secondArgument = <Value>(_: RootState, value: Value) => value;

// Workspaces

export const selectWorkspaces = (state: RootState): Record<string, Workspace> => state.workspaces.all;

export const selectWorkspaceById = (state: RootState, id: string | undefined): Workspace | undefined =>
  id === undefined ? undefined : state.workspaces.all[id];

export const selectWorkspaceByTerminalId = (state: RootState, terminalId: string): Workspace | undefined =>
  Object.values(state.workspaces.all).find(({ orderedTerminalIds }) =>
    orderedTerminalIds.includes(terminalId),
  );

export const selectWorkspaceByTab = (state: RootState, tab: TabRecord | undefined): Workspace | undefined =>
  isWorkspaceTab(tab) ? state.workspaces.all[tab.workspaceId] : undefined;

// Tabs

export const findTabById = (tabs: readonly TabRecord[], id: string | undefined): TabRecord | undefined =>
  tabs.find((tab) => tab.id === id);

function findWorkspaceTabById(tabs: readonly TabRecord[], id: string | undefined): WorkspaceTab | undefined {
  const tab = findTabById(tabs, id);
  return isWorkspaceTab(tab) ? tab : undefined;
}

/** Reads the tabs of a window, in the order in which it shows them. It selects none of them for the user. */
export const selectTabs = createSelector([allTabs, secondArgument<number>], tabsOfWindow);

export const workspaceTerminalTabs = createSelector(selectTabs, (tabs) => tabs.filter(isWorkspaceTab));

export const selectTabById = (state: RootState, id: string | undefined) => findTabById(allTabs(state), id);

export function selectTerminalTabById(state: RootState, id: string | undefined): TerminalTab | undefined {
  const tab = selectTabById(state, id);
  return isTerminalTab(tab) ? tab : undefined;
}

export const selectWorkspaceTabById = (state: RootState, id: string | undefined) =>
  findWorkspaceTabById(allTabs(state), id);

export const selectWorkspaceTabByWorkspaceId = (
  state: RootState,
  workspaceId: string,
): WorkspaceTab | undefined =>
  allTabs(state)
    .filter(isWorkspaceTab)
    .find((tab) => tab.workspaceId === workspaceId);

/** The tab that shows a terminal, by itself or in its workspace. */
export function selectTabByTerminalId(state: RootState, terminalId: string): TabWithTerminal | undefined {
  const workspaceId = selectWorkspaceByTerminalId(state, terminalId)?.id;
  return allTabs(state)
    .filter(isTabWithTerminal)
    .find((tab) => (isTerminalTab(tab) ? tab.terminalId === terminalId : tab.workspaceId === workspaceId));
}

export const selectActiveTabId = (state: RootState, windowId: number): string | undefined =>
  state.terminals.activeTabIds[windowId];

const selectActiveTab = (state: RootState, windowId: number) =>
  selectTabById(state, selectActiveTabId(state, windowId));

export function selectActiveTerminalTab(state: RootState, windowId: number): TabWithTerminal | undefined {
  const tab = selectActiveTab(state, windowId);
  return isTabWithTerminal(tab) ? tab : undefined;
}

export const selectIsActiveTabTerminalTab = (state: RootState, windowId: number): boolean =>
  isTerminalTab(selectActiveTab(state, windowId));

/** The tabs whose title holds the text; one of exactly that title comes first. */
export const terminalTabsByStringSelectorWithFilter = createSelector(
  [selectTabs, (_state: RootState, _windowId: number, text: string) => text.trim().toLowerCase()],
  (tabs, text) =>
    tabs
      .filter(({ title }) => title.toLowerCase().includes(text))
      .sort(
        (one, other) => Number(other.title.toLowerCase() === text) - Number(one.title.toLowerCase() === text),
      ),
);

// Terminals

export const getTerminal = (state: RootState, id: string): TerminalRecord | undefined =>
  allTerminals(state)[id];

export const getTerminalByConnectionIdSelector = (
  state: RootState,
  connectionId: string,
): TerminalRecord | undefined =>
  Object.values(allTerminals(state)).find((terminal) => terminal.connectionId === connectionId);

/** The terminals of a window, by id. */
export const windowTerminalsSelector = createSelector(
  [allTerminals, secondArgument<number>],
  (terminals, windowId): Record<string, TerminalRecord> =>
    Object.fromEntries(Object.entries(terminals).filter(([, terminal]) => terminal.windowId === windowId)),
);

export const getActiveTerminal = (state: RootState, windowId: number): TerminalRecord | undefined =>
  Object.values(allTerminals(state)).find((terminal) => terminal.isActive && terminal.windowId === windowId);

export function terminalIdsOfTab(
  tab: TabRecord | undefined,
  workspaces: Record<string, Workspace>,
): readonly string[] {
  if (isTerminalTab(tab)) return [tab.terminalId];
  return (isWorkspaceTab(tab) && workspaces[tab.workspaceId]?.orderedTerminalIds) || [];
}

/** The terminals of a tab; those of a workspace in its order. */
export const selectTerminalsByTab = createSelector(
  [allTerminals, selectWorkspaces, secondArgument<TabRecord | undefined>],
  (terminals, workspaces, tab): TerminalRecord[] =>
    terminalIdsOfTab(tab, workspaces).flatMap((id) => terminals[id] ?? []),
);

export const selectTerminalsByTabId = (state: RootState, tabId: string): TerminalRecord[] =>
  selectTerminalsByTab(state, selectTabById(state, tabId));

export const selectTerminalIdsFromTab = createSelector([selectTerminalsByTabId], (terminals) =>
  terminals.map(({ id }) => id),
);

/** Whether this window shows the terminal now. */
export function isTerminalOnScreenSelector(state: RootState, terminalId: string): boolean {
  const tab = selectTabByTerminalId(state, terminalId);
  if (tab?.id !== currentPathSelector(state)) return false;
  const workspace = selectWorkspaceByTab(state, tab);
  if (workspace?.viewMode !== "focusView") return true;
  return (workspace.lastActiveTerminalId ?? workspace.orderedTerminalIds[0]) === terminalId;
}

export const selectTerminalHistory = (state: RootState, terminalId: string): TerminalHistory | undefined =>
  state.terminals.history[terminalId];

export const getShellIntegrationActivatedConnectionsSelector = (state: RootState): readonly string[] =>
  state.terminals.shellIntegrationActivatedConnections;

const getSplitViewBroadcastTabsSelector = (state: RootState): readonly string[] =>
  state.terminals.splitViewBroadcastTabs;

export const selectIsBroadcastOn = (state: RootState, tabId: string): boolean =>
  getSplitViewBroadcastTabsSelector(state).includes(tabId);

export function selectIsAutocompleteEnabledForTerminal(
  state: RootState,
  terminalId: string,
  protocol: string | null | undefined,
): boolean {
  if (protocol === "stream" || protocol === "session-log") return false;
  if (getTerminal(state, terminalId)?.autocompleteState === "disabled") return false;
  const disabledUntil = selectAutocompleteDisabledUntilTimestamp(state);
  if (disabledUntil === AUTOCOMPLETE_ACTIVATION_STATE.DISABLED) return false;
  return disabledUntil <= Date.now();
}

// The search of a window

export const isSearchFocusedSelector = (state: RootState, windowId: number): boolean =>
  state.terminals.search[windowId]?.isOpen ?? false;

export const searchQuerySelector = (state: RootState, windowId: number): string =>
  state.terminals.search[windowId]?.query ?? "";

export const searchTargetTerminalIdSelector = (state: RootState, windowId: number): string | undefined =>
  isSearchFocusedSelector(state, windowId) ? getActiveTerminal(state, windowId)?.id : undefined;

// Appearance

export const terminalFontNameSelector = (state: RootState, terminalId: string): string =>
  getTerminal(state, terminalId)?.localFontFamily ?? fontFamilySelector(state);

/** In pixels. */
export const terminalFontSizeSelector = (state: RootState, terminalId: string): number =>
  getTerminal(state, terminalId)?.zoom ?? fontSizeSelector(state);

/** The scheme with this name, or the default from the settings. */
export function colorSchemeSelector(state: RootState, name?: string | null): ColorSchemeRecord {
  const isDark = isDarkModeSelector(state);
  if (name === "auto") return colorSchemes.getAutoScheme(isDark);
  const globalName = globalColorSchemeName(state);
  return colorSchemes.get(name, globalName, isDark);
}

export const selectActiveTerminalColorSchemeName = (state: RootState, windowId: number): string | undefined =>
  getActiveTerminal(state, windowId)?.colorScheme.name.toLowerCase();

/** Where the scheme of a terminal is stored, so that a change can be written there. */
export function getTerminalColorSchemeSourceSelector(
  state: RootState,
  { host, connectionProtocol, colorScheme }: TerminalRecord,
): ColorSchemeSourceData {
  const configName = getAllowedConfigName(connectionProtocol);
  return getColorSchemeSourceData(
    recordFromPlain(host),
    configName,
    globalColorSchemeName(state),
    colorScheme,
  );
}
