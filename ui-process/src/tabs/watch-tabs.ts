import { put, select, takeEvery } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { Host } from "#shared/records/host.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import { HOSTS_TAB_ID, openHostForm, openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTerminalTab, isWorkspaceTab } from "#shared/state/tab-record.ts";
import { updateTabTitle } from "#shared/state/tabs.ts";
import { updateTerminalTitle } from "#shared/state/terminals.ts";
import { getTerminal, selectTabById, selectTerminalTabById } from "#shared/state/terminals-selectors.ts";
import { renameWorkspace } from "#shared/state/workspaces.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { getColorSchemeName } from "#shared/terminal/color-schemes.ts";
import { enterHosts } from "../sessions/connection-actions.ts";
import type { WindowSingletons } from "../sessions/window-singletons.ts";
import { changeTabTitle, duplicateTab } from "./tab-actions.ts";

/** Carries out the tab operations that take more than one action. */
export function* watchTabs(singletons: Pick<WindowSingletons, "controllerMap">): Workflow {
  yield* takeEvery(duplicateTab, handleDuplicateTab, singletons);
  yield* takeEvery(changeTabTitle, handleChangeTabTitle);
  yield* takeEvery(openHostForm, function* (): Workflow {
    yield* put(openTab(HOSTS_TAB_ID));
  });
}

function* handleDuplicateTab(
  { controllerMap }: Pick<WindowSingletons, "controllerMap">,
  { payload: { tabId, workspaceTerminalId, newWindow } }: ReturnType<typeof duplicateTab>,
): Workflow {
  const state: RootState = yield* select();
  const terminalId = workspaceTerminalId ?? selectTerminalTabById(state, tabId)?.terminalId;
  const terminal = terminalId === undefined ? undefined : getTerminal(state, terminalId);
  const original = terminal && controllerMap.get(terminal.id)?.connection;
  if (!terminal || !original) return;
  const connection = duplicateConnection(
    original,
    terminal.colorScheme,
    hostByIdSelector(state, original.host.local_id),
  );
  const workspaceTabId = workspaceTerminalId === undefined ? undefined : tabId;
  yield* put(enterHosts([{ connection, connectionOrigin: "Duplicate" }], { newWindow, workspaceTabId }));
}

/** The copy shares nothing live with the original, so that closing one of them does not end the other. */
function duplicateConnection(
  original: Connection,
  colorScheme: ColorSchemeRecord,
  storedHost?: Host,
): Connection {
  return original.clone({
    id: null,
    // A host that has been deleted is an unsaved one from now on.
    host: storedHost ?? original.host.clone({ local_id: null }),
    colorSchemeName: getColorSchemeName(colorScheme),
    abortController: null,
    delegate: null,
    analyticsHelper: null,
    // For a replay this names the recording to show; a live session gets a recording of its own.
    sessionLogData: original.protocol === "session-log" ? original.sessionLogData : null,
    isWorkspaceConnection: false,
    workspaceTemplateLocalId: null,
    startupSnippetOverwrite: null,
  });
}

function* handleChangeTabTitle({ payload: { tabId, title } }: ReturnType<typeof changeTabTitle>): Workflow {
  const tab = yield* select(selectTabById, tabId);
  yield* put(updateTabTitle({ tabId, title }));
  if (tab?.title === title) return;
  if (isWorkspaceTab(tab)) yield* put(renameWorkspace({ workspaceId: tab.workspaceId, title }));
  if (isTerminalTab(tab)) yield* put(updateTerminalTitle({ terminalId: tab.terminalId, title }));
}
