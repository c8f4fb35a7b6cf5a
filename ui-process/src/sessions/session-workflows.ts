import { delay, fork, join, put, race, select, take, takeEvery } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { POST_SNIPPET_DELAY_MS } from "#shared/connecting/constants.ts";
import { lastLineOfIntegration } from "#shared/connecting/shell-integration-sequences.ts";
import { StartupContextSnippet } from "#shared/connecting/startup-context-snippet.ts";
import { removeTerminalFromReconnectQueue } from "#shared/state/reconnect.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  closeTerminalSidePanel,
  type SidepanelScreen,
  sidepanelScreenSelector,
  toggleSidepanel,
} from "#shared/state/sidepanel.ts";
import {
  closeTerminalSearch,
  reconnectTerminal,
  setActiveTerminalCommandStarted,
  setTerminalStartupContextRestorationState,
  updateTerminal,
} from "#shared/state/terminals.ts";
import {
  getActiveTerminal,
  getTerminal,
  selectTabByTerminalId,
  selectTerminalsByTab,
  selectWorkspaceByTerminalId,
  windowTerminalsSelector,
} from "#shared/state/terminals-selectors.ts";
import { windowId } from "../base/window/window-identity.ts";
import { awaitRelay } from "../base/workflows/put-accepted.ts";
import { isKeyboardHeld } from "../terminal/keyboard-holder.ts";
import type { ConnectionController } from "./connection-controller.ts";
import { isReconnectKey } from "./reconnect/reconnect-key.ts";
import { sessionStarted, takeStartupSnippet } from "./session-steps.ts";
import {
  activateSnippetRunAnimation,
  hideSnippetRunAnimation,
  runSnippet,
  runSnippetInActiveTerminals,
} from "./snippet-actions.ts";
import { snippetExecuted } from "./snippet-analytics.ts";
import type { WindowSingletons } from "./window-singletons.ts";

const LONGEST_COMMAND_START_MS = 10_000;
const SNIPPET_RUN_ANIMATION_MS = 1000;

/** Runs snippets in this window's sessions, and reports side panel analytics. */
export function* watchSessions(singletons: WindowSingletons): Workflow {
  yield* takeEvery(runSnippet, runSnippetInTerminal, singletons);
  yield* takeEvery(runSnippetInActiveTerminals, runSnippetInBroadcastTerminals, singletons);
  yield* takeEvery(toggleSidepanel, sendSidepanelToggleAnalytics);
}

/**
 * Completes the start of a session whose terminal has just got a tab of its own. While it moved, the shell may have
 * become ready when nobody listened, or when its connection flow was already gone.
 */
export function* completeStart({ controllerMap }: WindowSingletons, id: string): Workflow {
  // Another report of the start may be on its way.
  yield* awaitRelay();
  const controller = controllerMap.get(id);
  if (!controller?.mediator.isShellReady) return;
  yield* put(updateTerminal({ id, changes: { connectionProcess: "succeeded" } }));
  const state: RootState = yield* select();
  if (getTerminal(state, id)?.connectionEstablished) return;
  const { connection } = controller;
  for (const action of sessionStarted(state, { terminalId: id, connection })) yield* put(action);
  yield* runStartupSnippet(controller);
}

/** Restores a new workspace session's directory and command, or runs its host's startup snippet. */
export function* runStartupSnippet({ connection, mediator }: ConnectionController): Workflow {
  const { id } = mediator;
  const startupSnippet = takeStartupSnippet(mediator, connection);
  const settle = (state: "skipped" | "canceled" | "restored") =>
    put(setTerminalStartupContextRestorationState({ terminalId: id, state }));
  if (!startupSnippet) return void (yield* settle("skipped"));
  const isRestoring =
    startupSnippet instanceof StartupContextSnippet && startupSnippet.requiresShellIntegration();
  // Without shell integration, the command could be typed into a running program.
  if (isRestoring && !mediator.isShellIntegrationSucceeded()) {
    return void (yield* settle("canceled"));
  }
  const workspace = selectWorkspaceByTerminalId(yield* select(), id);
  const source = workspace?.workspaceMode === "snippet" ? "Snippets Screen" : "Startup";
  const commandStart = isRestoring ? yield* fork(awaitCommandStart, id) : undefined;
  mediator.execSnippet(startupSnippet.script, { skipAutoFocus: workspace !== undefined || isKeyboardHeld() });
  yield* put(snippetExecuted(startupSnippet, { source, connection }));
  yield* delay(POST_SNIPPET_DELAY_MS);
  if (commandStart) yield* join(commandStart);
  yield* settle("restored");
}

/** On a busy machine the shell takes longer; the command must have started to count as a restored one. */
function* awaitCommandStart(terminalId: string): Workflow {
  const isStart = (action: Action) =>
    setActiveTerminalCommandStarted.match(action) &&
    action.payload.terminalId === terminalId &&
    // The end of the typed integration, which the shell reports as well.
    action.payload.command !== lastLineOfIntegration;
  yield* race([take(isStart), delay(LONGEST_COMMAND_START_MS)]);
}

export function* handleReconnectHotkey({ mediator }: ConnectionController, event: KeyboardEvent): Workflow {
  const { id } = mediator;
  if (!isReconnectKey(event)) return;
  const terminal = yield* select(getTerminal, id);
  if (!terminal || terminal.connectionFlow || terminal.connectionProcess !== "error") return;
  event.preventDefault();
  yield* put(reconnectTerminal({ terminalId: id, connectionOrigin: "Reconnect Hotkey" }));
  yield* put(removeTerminalFromReconnectQueue({ id }));
}

/** Matches a paste in bracketed paste mode, by which a program tells it from typed input. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the marks begin with one
const bracketedPaste = /^\x1b\[200~(.*)\x1b\[201~$/s;

/** What is typed into one terminal of a broadcasting tab is typed into all that are connected. */
export function* broadcastToSplitViewTerminals(
  { mediatorPool }: Pick<WindowSingletons, "mediatorPool">,
  sourceId: string,
  text: string,
): Workflow {
  const state: RootState = yield* select();
  const source = getTerminal(state, sourceId);
  const tab = selectTabByTerminalId(state, sourceId);
  if (
    !source?.isActive ||
    source.connectionFlow?.isConnected === false ||
    source.connectionProcess === "error"
  )
    return;
  if (!tab || !state.terminals.splitViewBroadcastTabs.includes(tab.id)) return;
  const pasted = bracketedPaste.exec(text)?.[1];
  const isBackspace = text === mediatorPool.find(sourceId)?.terminalApi.backspaceCode;
  for (const { id, connectionProcess } of selectTerminalsByTab(state, tab)) {
    if (id === sourceId || connectionProcess !== "succeeded") continue;
    const terminalApi = mediatorPool.find(id)?.terminalApi;
    if (!terminalApi) continue;
    // Whether bracketed paste is on, and what Backspace sends, differs from one terminal to the next.
    if (pasted === undefined) terminalApi.type(isBackspace ? terminalApi.backspaceCode : text);
    else terminalApi.paste(pasted);
  }
}

function* runSnippetInTerminal(
  { mediatorPool }: WindowSingletons,
  { payload }: ReturnType<typeof runSnippet>,
): Workflow {
  const { snippet, runImmediately, mediatorId } = payload;
  const mediator = mediatorPool.find(mediatorId);
  if (!mediator) return;
  if (!runImmediately) return mediator.pasteSnippet(snippet.script);
  mediator.execSnippet(snippet.script);
  const isInSplitView = selectWorkspaceByTerminalId(yield* select(), mediatorId)?.viewMode === "splitView";
  const connection = mediator.currentConnection;
  yield* put(snippetExecuted(snippet, { source: "Snippets Panel", connection, isInSplitView }));
}

/** "Run in all tabs": once in every connected terminal of this window that is the user's own to type in. */
function* runSnippetInBroadcastTerminals(
  { mediatorPool }: WindowSingletons,
  { payload: snippet }: ReturnType<typeof runSnippetInActiveTerminals>,
): Workflow {
  const state: RootState = yield* select();
  for (const { id, connectionProcess } of Object.values(windowTerminalsSelector(state, windowId()))) {
    const mediator = mediatorPool.find(id);
    const protocol = mediator?.currentConnection?.protocol;
    if (connectionProcess !== "succeeded" || protocol === "stream" || protocol === "session-log") continue;
    mediator?.execSnippet(snippet.script, { skipAutoFocus: true });
  }
  yield* put(snippetExecuted(snippet, { source: "Snippets Panel" }));
  yield* put(activateSnippetRunAnimation());
  const active = getActiveTerminal(state, windowId());
  if (active) mediatorPool.find(active.id)?.terminalApi.focus();
  yield* delay(SNIPPET_RUN_ANIMATION_MS);
  yield* put(hideSnippetRunAnimation());
}

/** The analytics event for each screen of the side panel that opens. */
export const sidepanelScreenEvents: Record<
  SidepanelScreen,
  { event: string; properties?: Record<string, string> }
> = {
  productivity: { event: "productivityPanelOpened" },
  history: {
    event: "commandsHistoryPanelOpened",
    properties: { commandsHistorySource: "Host History" },
  },
  snippets: { event: "snippetsPanelOpened" },
  theme: { event: "appearancePanelOpened" },
};

function* sendSidepanelToggleAnalytics({ payload }: ReturnType<typeof toggleSidepanel>): Workflow {
  if (payload.windowId !== windowId()) return;
  const { sidepanel }: RootState = yield* select();
  const properties = { terminalSidePanelToggledVia: payload.openedFrom };
  if (!sidepanel.visible) {
    yield* put(analytics("terminalSidePanelClosed", properties));
    yield* put(closeTerminalSearch(payload.windowId));
    yield* put(closeTerminalSidePanel(payload.windowId));
    return;
  }
  const screen = yield* select(sidepanelScreenSelector, payload.windowId);
  const { event, properties: ofScreen } = sidepanelScreenEvents[screen];
  yield* put(analytics(event, { ...properties, ...ofScreen }));
}
