/*
 * Turns the events of a connection into store actions and follow-up work while its terminal is
 * part of a workspace. Listeners wrap each event in a generator function and put it into a
 * channel, from which one task per terminal takes them in order and forks them. Reactions can
 * therefore overlap, and those that wait read the state again afterwards. Questions of a
 * connection become steps of its flow unless they can be settled here. A ready shell closes the
 * flow and gets its startup snippet, and both waits share one record of the shell's set-up.
 */
import { buffers, type EventChannel, eventChannel, type Task } from "redux-saga";
import { call, cancel, delay, fork, put, race, select, spawn, take, takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { saveHostOS } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { closeTerminal, tryToConnect } from "#shared/actions/terminal.ts";
import type { ConnectionError } from "#shared/connecting/connection-error.ts";
import { HOST_CHAIN_DELAY_MS, REQUEST_THRESHOLD, STEP_DELAY_MS } from "#shared/connecting/constants.ts";
import type { ShellIntegrationStatus } from "#shared/connecting/service-provider.ts";
import { withoutCredentials } from "#shared/connecting/without-credentials.ts";
import { logger } from "#shared/logger/logger.ts";
import type { PasskeyRecord } from "#shared/records/passkey-types.ts";
import { sshKnownHostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTerminalTab } from "#shared/state/tab-record.ts";
import {
  closeConnectionFlow,
  failedShellIntegration,
  finishConnectionFlow,
  finishHostChainConnection,
  reconnectTerminal,
  requestNewStep,
  startHostChainConnection,
  updateTerminal,
} from "#shared/state/terminals.ts";
import {
  getTerminal,
  selectTabByTerminalId,
  selectWorkspaceByTerminalId,
} from "#shared/state/terminals-selectors.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import {
  type ConnectionFlowRequest,
  hopsOf,
  makeFlowRequest,
  toPlainRequest,
} from "../connection-flow/connection-flow-requests.ts";
import { settleHostKey } from "../connection-flow/settle-host-key.ts";
import { connectController, prepareAndConnect, startOverConnection } from "./connect-workspace-terminal.ts";
import { closeTerminalChannels, startOver } from "./connection-actions.ts";
import type { ConnectionController } from "./connection-controller.ts";
import { attemptFailed, sessionDropped, sessionStarted } from "./session-steps.ts";
import {
  broadcastToSplitViewTerminals,
  handleReconnectHotkey,
  runStartupSnippet,
} from "./session-workflows.ts";
import type { WindowSingletons } from "./window-singletons.ts";

/** How long the finished steps of a connection stay visible. */
const FLOW_EXIT_MS = 650;
/** A shell whose set-up reports nothing for this long is used as it is. */
const LONGEST_SET_UP_MS = 10_000;

/**
 * The running task for each terminal id. An entry is replaced only after the former task has been
 * stopped.
 */
const watchers = new Map<string, Task>();

/** Does for workspace terminals what the components of a single terminal's tab do for it. */
export function* watchWorkspaceConnections(singletons: WindowSingletons): Workflow {
  yield* takeEvery(closeTerminalChannels, ({ payload }) => stopWatching(payload));
  // `takeEvery` passes extra arguments before the action, so the handler gets the singletons
  // first.
  yield* takeEvery(startOver, startOverConnection, singletons);
  yield* takeEvery(tryToConnect, ({ payload }) =>
    connectController(singletons, payload.connectionControllerId),
  );
  yield* takeEvery(reconnectTerminal, ({ payload }) => reconnect(singletons, payload));
}

/**
 * Does nothing for a terminal without a controller, outside of a workspace or with a shell that is
 * ready, so a repeated request can't replace a live session.
 */
function* reconnect(
  singletons: WindowSingletons,
  { terminalId: id, connectionOrigin }: ReturnType<typeof reconnectTerminal>["payload"],
): Workflow {
  const controller = singletons.controllerMap.get(id);
  const isInWorkspace = yield* select(selectWorkspaceByTerminalId, id);
  if (!controller || !isInWorkspace || controller.mediator.isShellReady) return;
  yield* prepareAndConnect(singletons, id, { isReconnect: true, connectionOrigin });
}

/** Watches a connection's events until it is closed. A terminal has only one set of watchers at a time. */
export function* watchConnectionController(singletons: WindowSingletons, id: string): Workflow {
  // Two tasks for one terminal would handle each event twice, such as typing that is broadcast to
  // other panes. The old one is stopped even if there is no controller any more.
  yield* stopWatching(id);
  const controller = singletons.controllerMap.get(id);
  if (!controller) return;
  // A spawned task is detached, so it outlives the workflow that started it and runs until
  // `stopWatching` cancels it.
  const task = yield* spawn(follow, singletons, controller);
  watchers.set(id, task);
}

/**
 * Can be called for a terminal that nobody watches. Cancelling also ends the reactions that are
 * still running, since they are forks of the task, so a snippet that waits for the set-up is given
 * up with it.
 */
export function* stopWatching(id: string): Workflow {
  const task = watchers.get(id);
  watchers.delete(id);
  if (task) yield* cancel(task);
}

/**
 * Listeners are plain callbacks and can't yield effects, so they hand over the work as a function
 * for the task to run.
 */
type Reaction = () => Workflow;

/** Reacts only while the terminal is not in its own tab, which handles the events itself. It can move at any time. */
function* follow(singletons: WindowSingletons, controller: ConnectionController): Workflow {
  const { id } = controller.mediator;
  const events = yield* call(listen, singletons, controller);
  try {
    while (true) {
      // Events are taken one by one but forked, so that a reaction with a delay doesn't hold up
      // the next event. What arrives while the terminal has its own tab is discarded, not kept for
      // later.
      const react = yield* take(events);
      // While it moves between a tab and a workspace, the terminal is in neither.
      if (!isTerminalTab(yield* select(selectTabByTerminalId, id))) yield* fork(safely, react);
    }
  } finally {
    // Closing the channel calls the function that `listen` returned, which removes the listeners.
    // This happens on cancellation too.
    events.close();
  }
}

/** One failed reaction must not end the others. */
function* safely(react: Reaction): Workflow {
  // An error that leaves a fork would abort the task above it and cancel its other forks.
  // Cancellation is no error and doesn't reach the catch.
  try {
    yield* react();
  } catch (error) {
    logger.exception("A step of a connection has failed", error);
  }
}

function listen(singletons: WindowSingletons, controller: ConnectionController): EventChannel<Reaction> {
  const { mediator, requests } = controller;
  const { id, terminalApi } = mediator;
  const setUp: SetUp = { status: undefined };
  // The channel needs the expanding buffer, because by default an event channel drops whatever
  // arrives while nobody is taking.
  return eventChannel<Reaction>((react) => {
    const listeners = new DisposableStore()
      .add(requests.onRequest.subscribe((request) => react(() => showConnectionRequest(controller, request))))
      .add(
        mediator.onShellIntegrationStatus.subscribe((status) => {
          // Recorded here and not in the reaction, so that the waits see the status even if the
          // reaction is skipped or runs later.
          setUp.status = status;
          react(() => applyShellIntegrationStatus(controller, status));
        }),
      )
      .add(
        mediator.onShellReady.subscribe(() => {
          // The status of an earlier session must not count for the new one. After a reconnect, an
          // old end of the set-up would let the snippet run before the new set-up is over.
          setUp.status = undefined;
          react(() => handleShellReady(controller, setUp));
        }),
      )
      .add(mediator.onError((error) => react(() => handleDroppedSession(controller, error))))
      .add(mediator.onDisconnect(() => react(() => handleEndedSession(controller))))
      .add(
        terminalApi.onKeyboardEvent.subscribe((event) =>
          react(() => handleReconnectHotkey(controller, event)),
        ),
      )
      .add(
        terminalApi.onTypedData.subscribe((text) =>
          react(() => broadcastToSplitViewTerminals(singletons, id, text)),
        ),
      );
    return () => listeners.dispose();
  }, buffers.expanding());
}

/**
 * One object is shared by the listeners and the waiting reactions. It is changed in place, so a
 * wait sees a status that arrives after it has begun.
 */
interface SetUp {
  /** The last status of the current session's shell integration. */
  status: ShellIntegrationStatus | undefined;
}

// Questions

export function* showConnectionRequest(
  controller: ConnectionController,
  request: ConnectionFlowRequest,
): Workflow {
  const { requests, mediator } = controller;
  const terminalId = mediator.id;
  // A request that is settled here never becomes a visible step.
  if (yield* handleSpecialRequest(controller, request)) return;
  // Once more than `REQUEST_THRESHOLD` requests are there, each further step is held back for a
  // moment, so that a connection which succeeds meanwhile doesn't flash it. An error is shown
  // without delay.
  if (requests.requests.length > REQUEST_THRESHOLD && request.name !== "error") {
    const endsFlow = (action: { type: string; payload?: unknown }) =>
      (finishConnectionFlow.match(action) || closeConnectionFlow.match(action)) &&
      action.payload === terminalId;
    // Only the end of this terminal's flow counts. If the delay wins, `hasEnded` is undefined.
    const { hasEnded } = yield* race({ hasEnded: take(endsFlow), waited: delay(STEP_DELAY_MS) });
    // The attempt may have been abandoned meanwhile.
    if (hasEnded || !requests.find(request.requestId)) return;
  }
  // Read after the delay, as the flow may have closed or connected by then. In both cases the
  // request is dropped.
  const terminal = yield* select(getTerminal, terminalId);
  const flow = terminal?.connectionFlow;
  if (flow && !flow.isConnected) {
    yield* put(requestNewStep({ request: toPlainRequest(request), terminalId }));
  }
}

/**
 * The result tells whether the request is dealt with. False leaves it to be shown as a step.
 */
function* handleSpecialRequest(
  controller: ConnectionController,
  request: ConnectionFlowRequest,
): Workflow<boolean> {
  const { name, data } = request;
  switch (name) {
    case "hostOSDetected":
      return yield* handleHostOSDetected(controller, data?.os as string | undefined);
    case "fingerprint":
      return yield* handleFingerprintRequest(controller, request);
    case "hostChainConnection":
      yield* moveToNextHop(controller);
      return true;
    case "connectedWithKeyloomPasskey":
      controller.connection.analyticsHelper?.setLastUsedPasskey(data?.passkey as PasskeyRecord);
      return true;
    default:
      return false;
  }
}

function* handleHostOSDetected(controller: ConnectionController, os: string | undefined): Workflow<boolean> {
  if (!os) return false;
  const { connection, mediator } = controller;
  const terminalId = mediator.id;
  const host = connection.host.clone({ os_name: os });
  const state: RootState = yield* select();
  // The controller gets the new host first, because the action below reads it from there, without
  // its credentials.
  controller.updateConnection(connection.clone({ host }), terminalId, sshKnownHostsSelector(state));
  yield* put(saveHostOS({ host: withoutCredentials(controller.connection.host), os, terminalId }));
  return true;
}

function* handleFingerprintRequest(
  controller: ConnectionController,
  request: ConnectionFlowRequest,
): Workflow<boolean> {
  const { requests } = controller;
  const state: RootState = yield* select();
  // The question belongs to the hop that was reached last. Without any hops in the requests it is
  // about the connection itself.
  const connection = hopsOf(requests.requests).at(-1) ?? controller.connection;
  // `settleHostKey` dispatches through a plain callback, which can't yield, so its actions are
  // gathered and put afterwards in the same order.
  const newRecords: Action[] = [];
  const { isSettled, isRefused } = settleHostKey(request, {
    connection,
    canEditHost: canEditVaultDataSelector(state, connection.host),
    dispatch: (action) => newRecords.push(action),
  });
  for (const action of newRecords) yield* put(action);
  // The reason is already in the log.
  if (isRefused) yield* call(() => requests.pushRequestAndNotify(makeFlowRequest("error")));
  // A key that is not settled goes on as a step, so that the user can decide.
  return isSettled;
}

/** A hop that has just connected stays visible for a moment before the next one is shown. */
function* moveToNextHop({ requests, mediator }: ConnectionController): Workflow {
  const terminalId = mediator.id;
  // The first hop has none before it to finish. From the second on, the previous one is marked as
  // finished and stays for `HOST_CHAIN_DELAY_MS`.
  if (hopsOf(requests.requests).length > 1) {
    yield* put(finishHostChainConnection(terminalId));
    yield* delay(HOST_CHAIN_DELAY_MS);
  }
  yield* put(startHostChainConnection({ terminalId }));
}

// The session

function* applyShellIntegrationStatus(
  controller: ConnectionController,
  { type }: ShellIntegrationStatus,
): Workflow {
  const { connection, isTerminalConnection, mediator } = controller;
  if (!isTerminalConnection || !connection.featureSet.includes("ShellIntegration")) return;
  // Only the start adds a step and only a failure is stored. For other statuses, the record made
  // by the listener is enough to end the waits.
  if (type === "started") {
    const request = makeFlowRequest("setupShellIntegration", { status: "progress" });
    yield* call(() => controller.requests.pushRequestAndNotify(request));
  }
  if (type === "failed") yield* put(failedShellIntegration(mediator.id));
}

function* handleShellReady(controller: ConnectionController, setUp: SetUp): Workflow {
  const { connection, isTerminalConnection, mediator } = controller;
  const { id } = mediator;
  if (isTerminalConnection) {
    const state: RootState = yield* select();
    for (const action of sessionStarted(state, { terminalId: id, connection })) yield* put(action);
  }
  // Forked, so that the flow closes on its own schedule while the snippet may still be waiting.
  yield* fork(closeFlow, id, setUp);
  if (connection.featureSet.includes("ShellIntegration") && isTerminalConnection) {
    // No status yet means keep waiting here, whereas `closeFlow` takes it as nothing to wait for.
    // A shell that reports nothing gets its snippet after 10 seconds, but its flow closes at once.
    yield* waitForSetUp(() => setUp.status !== undefined && setUp.status.type !== "started");
  }
  // The session may have dropped during the wait.
  if (mediator.isShellReady) yield* runStartupSnippet(controller);
}

/** Closes the flow once the shell's set-up has ended, successfully or not. */
function* closeFlow(id: string, setUp: SetUp): Workflow {
  // Holds the flow open only while the last status is "started", for 10 seconds at most.
  yield* waitForSetUp(() => setUp.status?.type !== "started");
  const terminal = yield* select(getTerminal, id);
  if (!terminal?.connectionFlow) {
    // The terminal joined the workspace while its own tab was connecting it.
    if (terminal) yield* put(updateTerminal({ id, changes: { connectionProcess: "succeeded" } }));
    return;
  }
  yield* put(finishConnectionFlow(id));
  yield* delay(FLOW_EXIT_MS);
  // Much can change in 650 ms. A flow that is gone needs no closing, and one of a new attempt, not
  // yet connected, must stay open.
  const later = yield* select(getTerminal, id);
  if (later?.connectionFlow?.isConnected) yield* put(closeConnectionFlow(id));
}

const POLL_MS = 50;

/**
 * Checks every 50 ms, as the record has no event of its own. The condition is tested first, so a
 * set-up that is already over costs no delay. Callers can't tell an end from a timeout.
 */
function* waitForSetUp(hasEnded: () => boolean): Workflow {
  const end = Date.now() + LONGEST_SET_UP_MS;
  while (!hasEnded() && Date.now() < end) yield* delay(POLL_MS);
}

/** Handles both a failed attempt, which its flow shows, and a dropped session, which can be reconnected. */
function* handleDroppedSession(controller: ConnectionController, error: ConnectionError): Workflow {
  const { connection, requests, mediator } = controller;
  const { id } = mediator;
  // An attempt that was cancelled leaves the state as it is.
  if (error.isCancelError()) return;
  const terminal = yield* select(getTerminal, id);
  // Only a session that had succeeded counts as dropped. Any other error belongs to the attempt,
  // and the logs of its requests go along.
  const actions =
    terminal?.connectionProcess === "succeeded"
      ? sessionDropped(id, connection)
      : attemptFailed({ terminalId: id, connection }, error, requests.logs);
  for (const action of actions) yield* put(action);
}

/** A session that the remote side ended closes its pane. After a failure the pane stays, so that it can be read. */
function* handleEndedSession({ mediator }: ConnectionController): Workflow {
  const { id } = mediator;
  const terminal = yield* select(getTerminal, id);
  // The terminal may be gone already, for instance if the user closed it first.
  if (terminal && terminal.connectionProcess !== "error") yield* put(closeTerminal(id));
}
