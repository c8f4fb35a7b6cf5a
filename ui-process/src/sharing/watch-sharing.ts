/*
 * Answers the start requests meant for this window by opening a host session for the terminal, and
 * brings a terminal to the front when asked to. A request passes the checks, loads the session
 * code on demand and races against a time limit. Meanwhile the store is told of the progress,
 * which the start menu shows. The bridges in the registry and the set of running starts are shared
 * by all requests, and together they keep a terminal from being shared twice.
 */
import { call, delay, put, race, select, spawn, takeEvery } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import { handleRequest, type Workflow } from "#shared/actions/requests.ts";
import { MultiplayerError, SERVICE_UNREACHABLE } from "#shared/sharing/multiplayer-error.ts";
import {
  forgetWindowSharing,
  jumpToTerminal,
  type SharingFailure,
  startMultiplayerRequest,
  toggleMultiplayerWidgetOpened,
  toggleStartMultiplayerMenuOpened,
  updateProcessingConnection,
  updateStartMultiplayerMenuStatus,
} from "#shared/state/multiplayer.ts";
import { getAllConnections, isMultiplayerMenuOpen } from "#shared/state/multiplayer-selectors.ts";
import { openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isShareable } from "#shared/state/terminal-record.ts";
import { activateTerminal } from "#shared/state/terminals.ts";
import { selectTabByTerminalId, windowTerminalsSelector } from "#shared/state/terminals-selectors.ts";
import { DISPLAY_LINK_COPIED_TIMEOUT, MULTIPLAYER_REQUEST_TTL } from "#shared/terminal/multiplayer.ts";
import { windowId } from "../base/window/window-identity.ts";
import { awaitRelay } from "../base/workflows/put-accepted.ts";
import type { MultiplayerApiRegistry } from "./multiplayer-api-registry.ts";

type StartRequest = ReturnType<typeof startMultiplayerRequest.request>;

const NOT_CONNECTED = "Only a connected terminal can be shared.";

/** Starts sharing this window's terminals, for the user or for a teammate. */
export function* watchSharing(registry: MultiplayerApiRegistry): Workflow {
  // `takeEvery` lets requests overlap, so this set is kept outside the single request. It holds a
  // connection id from the moment a start passes its checks until that start has ended.
  const starting = new Set<string>();
  yield* takeEvery(startMultiplayerRequest.request, function* (request): Workflow {
    const { targetWindowId, connectionId } = request.payload;
    // Requests for another window are dropped here without an answer.
    if (targetWindowId !== windowId()) return;
    // Only the text of a `MultiplayerError` is passed on. Any other error, such as a failed
    // import, is reported with the `NOT_CONNECTED` message.
    yield* handleRequest(
      startMultiplayerRequest,
      (payload) => startSharingSession(registry, starting, payload),
      request,
      (error): Partial<SharingFailure> => ({
        connectionId,
        message: error instanceof MultiplayerError ? error.message : NOT_CONNECTED,
      }),
    );
  });
  yield* takeEvery(jumpToTerminal, showTerminal);
  const sessions = yield* select(getAllConnections);
  // Checked once, after the listeners above are in place. One session that the store assigns to
  // this window, but whose terminal the registry does not know, is enough to have the window's
  // sharing forgotten.
  const isLeftOver = sessions.some(
    (session) => session.windowId === windowId() && !registry.find(session.terminalId),
  );
  if (isLeftOver) yield* put(forgetWindowSharing(windowId()));
}

function* startSharingSession(
  registry: MultiplayerApiRegistry,
  starting: Set<string>,
  { connectionId, startSharingSource }: StartRequest["payload"],
): Workflow<ReturnType<typeof startMultiplayerRequest.success>["payload"]> {
  const state: RootState = yield* select();
  const terminals = Object.values(windowTerminalsSelector(state, windowId()));
  const terminal = terminals.find((each) => each.connectionId === connectionId && isShareable(each));
  // An unknown connection id, a terminal that is not shareable and a terminal without a bridge all
  // leave this undefined, and so get the same refusal.
  const bridge = terminal && registry.find(terminal.id);
  if (!bridge) throw new MultiplayerError(NOT_CONNECTED);
  const { lifetime, sender } = bridge.multiplayerApi;
  // `sender` covers a terminal that is shared already, the set one whose start is still running.
  // No yield lies between this check and the `add` below, so two overlapping requests for one
  // connection cannot both pass.
  if (sender || starting.has(connectionId))
    throw new MultiplayerError("This terminal is being shared already.");

  const { id: terminalId } = terminal;
  // The refusals above are thrown before the `try`. If they were inside it, the cleanup would stop
  // the very session that a second request has run into.
  starting.add(connectionId);
  yield* put(updateStartMultiplayerMenuStatus({ terminalId, status: "loading" }));
  yield* put(updateProcessingConnection({ terminalConnectionId: connectionId, isProcessing: true }));
  try {
    // Loaded inside the `try`, so that a failed import is cleaned up too. The time it takes does
    // not count towards the limit below.
    const { startMultiplayerByHost } = yield* call(() => import("./session/host-session.ts"));
    // If the delay wins, `session` is undefined, and the throw leads to the `catch` block, which
    // stops what the attempt has begun.
    const { session } = yield* race({
      session: call(() => startMultiplayerByHost(bridge, terminal, lifetime)),
      tooLate: delay(MULTIPLAYER_REQUEST_TTL),
    });
    if (!session) throw new MultiplayerError(SERVICE_UNREACHABLE);
    const properties = {
      connectionID: connectionId,
      terminalSharingSource: startSharingSource,
      isWorkspace: "no",
    };
    yield* put(analytics("sharedTerminalSessionStarted", properties));
    // Spawned and thus detached: the pause in `handOverToWidget` does not hold back the answer to
    // the request, and an error in it does not turn the start into a failure.
    yield* spawn(handOverToWidget, terminalId, session.sessionId);
    yield* awaitRelay();
    return { ...session, connectionId, startSharingSource };
  } catch (error) {
    // Read before the bridge is stopped, so that it tells whether the connection had already ended
    // by itself and not through this cleanup.
    const hasDisconnected = lifetime.aborted;
    bridge.stopMultiplayer();
    yield* put(updateStartMultiplayerMenuStatus({ terminalId }));
    yield* put(analytics("sharedTerminalSessionFailed", { connectionID: connectionId }));
    throw hasDisconnected ? new MultiplayerError(NOT_CONNECTED) : error;
  } finally {
    // Runs on success, failure and cancellation alike; an id left in the set would block each
    // later start for that connection.
    starting.delete(connectionId);
    yield* put(updateProcessingConnection({ terminalConnectionId: connectionId, isProcessing: false }));
  }
}

/** The start menu says for a moment that the link is copied, then gives way to the list of participants. */
function* handOverToWidget(terminalId: string, sessionId: string): Workflow {
  yield* put(updateStartMultiplayerMenuStatus({ terminalId, status: "success" }));
  yield* delay(DISPLAY_LINK_COPIED_TIMEOUT);
  // The user may have closed the menu during the pause, and then nothing should pop up. The check
  // also matters for the second toggle below, which would reopen a closed menu.
  if (!(yield* select(isMultiplayerMenuOpen, terminalId))) return;
  yield* put(toggleMultiplayerWidgetOpened({ sessionId }));
  yield* put(toggleStartMultiplayerMenuOpened({ terminalId }));
}

function* showTerminal({ payload: terminalId }: ReturnType<typeof jumpToTerminal>): Workflow {
  const tab = yield* select(selectTabByTerminalId, terminalId);
  // Also true if no tab holds the terminal, as undefined does not equal this window's id.
  if (tab?.windowId !== windowId()) return;
  yield* put(openTab(tab.id));
  yield* put(activateTerminal(terminalId));
}
