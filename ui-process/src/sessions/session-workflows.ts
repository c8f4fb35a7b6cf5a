import { delay, put, select, takeEvery } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  closeTerminalSidePanel,
  type SidepanelScreen,
  sidepanelScreenSelector,
  toggleSidepanel,
} from "#shared/state/sidepanel.ts";
import { closeTerminalSearch } from "#shared/state/terminal-search.ts";
import {
  getActiveTerminal,
  selectWorkspaceByTerminalId,
  windowTerminalsSelector,
} from "#shared/state/terminals-selectors.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";
import { windowId } from "../base/window/window-identity.ts";
import { countLinesBelowCursor } from "../terminal/addons/read-buffer.ts";
import {
  activateSnippetRunAnimation,
  hideSnippetRunAnimation,
  runSnippet,
  runSnippetInActiveTerminals,
} from "./snippet-actions.ts";
import { snippetExecuted } from "./snippet-analytics.ts";
import type { WindowSingletons } from "./window-singletons.ts";

const SNIPPET_RUN_ANIMATION_MS = 1000;
/** The programs that fill the screen with shells. */
const multiplexer = /^\s*(?:tmux|screen|byobu)\b/;

/** Runs snippets in this window's sessions, and reports side panel analytics. */
export function* watchSessions(singletons: WindowSingletons): Workflow {
  yield* takeEvery(runSnippet, runSnippetInTerminal, singletons);
  yield* takeEvery(runSnippetInActiveTerminals, runSnippetInBroadcastTerminals, singletons);
  yield* takeEvery(toggleSidepanel, sendSidepanelToggleAnalytics);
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

/** "Run in all tabs": once, now or never, in every connected terminal of the user's own that waits for a command. */
function* runSnippetInBroadcastTerminals(
  { mediatorPool }: WindowSingletons,
  { payload: snippet }: ReturnType<typeof runSnippetInActiveTerminals>,
): Workflow {
  const state: RootState = yield* select();
  const leftOut: string[] = [];
  for (const terminal of Object.values(windowTerminalsSelector(state, windowId()))) {
    const { id, title, connectionProcess, isActive, activeCommand } = terminal;
    const mediator = mediatorPool.find(id);
    const protocol = mediator?.currentConnection?.protocol;
    if (!mediator || connectionProcess !== "succeeded" || protocol === "stream" || protocol === "session-log")
      continue;
    const { prompt, terminalApi } = mediator;
    const isFullScreen = terminalApi.bufferType === "alternate";
    const isMultiplexer = isFullScreen && multiplexer.test(activeCommand?.command ?? "");
    // Over Mosh, an editor fills the normal screen.
    const isFilled =
      (isFullScreen && !isMultiplexer) ||
      countLinesBelowCursor(terminalApi.terminal) > (isMultiplexer ? 1 : 0);
    // What the user has begun to type is only seen in the active terminal.
    const isFree = prompt.isShown && !isFilled && (isActive || prompt.isLineEmpty);
    if (isFree) mediator.execSnippet(snippet.script, { skipAutoFocus: true });
    else leftOut.push(title);
  }
  if (leftOut.length > 0)
    yield* put(
      failureNotice("The snippet was not run in all tabs", `No empty prompt: ${leftOut.join(", ")}`),
    );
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
