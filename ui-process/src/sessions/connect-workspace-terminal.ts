import { call, delay, put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { STEP_DELAY_MS } from "#shared/connecting/constants.ts";
import { getNecessaryConnectionStep } from "#shared/connecting/necessary-step.ts";
import { initConnection } from "#shared/state/terminals.ts";
import { selectWorkspaceByTerminalId } from "#shared/state/terminals-selectors.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import { putAccepted } from "../base/workflows/put-accepted.ts";
import { makeFlowRequest } from "../connection-flow/connection-flow-requests.ts";
import { initConnectionSteps } from "../connection-flow/flow-steps-state.ts";
import type { startOver } from "./connection-actions.ts";
import { prepareSessionAttempt } from "./session-steps.ts";
import { watchConnectionController } from "./watch-controller.ts";
import type { WindowSingletons } from "./window-singletons.ts";

/** Connects a terminal in a workspace. A terminal in its own tab is connected by the tab's components. */
export function* prepareAndConnect(
  singletons: WindowSingletons,
  id: string,
  options: ConnectOptions = {},
): Workflow {
  const controller = singletons.controllerMap.get(id);
  const state: UiState = yield* select();
  if (!controller || !selectWorkspaceByTerminalId(state, id)) return;
  yield* put(initConnectionSteps(controller.connection.id));
  yield* putAccepted(initConnection(id));
  yield* connectController(singletons, id, options);
}

interface ConnectOptions {
  isReconnect?: boolean;
  /** What has asked for the reconnect. */
  connectionOrigin?: string;
  isStartOver?: boolean;
  shouldPreserveKeyloomContext?: boolean;
  skipConnectionFailed?: boolean;
}

export function* connectController(
  singletons: WindowSingletons,
  id: string,
  options: ConnectOptions = {},
): Workflow {
  const { isReconnect, isStartOver, shouldPreserveKeyloomContext } = options;
  const controller = singletons.controllerMap.get(id);
  if (!controller) return;
  // Start watching first, so that the connection's next question is shown.
  yield* watchConnectionController(singletons, id);
  const { connection, requests, mediator } = controller;

  const step = getNecessaryConnectionStep(connection);
  if (step) {
    yield* delay(STEP_DELAY_MS);
    yield* call(() => requests.pushRequestAndNotify(makeFlowRequest(step)));
    return;
  }

  const state: UiState = yield* select();
  const prepared = prepareSessionAttempt(state, connection, {
    shouldPreserveKeyloomContext: isStartOver && shouldPreserveKeyloomContext,
    ...(!controller.isTerminalConnection && { enableShellIntegration: false }),
  });
  controller.updateConnection(prepared, id, prepared.sshKnownHosts);
  // An aborted connection cannot be reused as it is.
  if (isReconnect || mediator.currentConnection || connection.signal.aborted) {
    yield* call(() => controller.reconnect(options));
  } else {
    // With several terminals visible at once, only the user knows which one they want to type into.
    const workspace = selectWorkspaceByTerminalId(state, id);
    controller.connect({ skipAutoFocus: workspace?.viewMode === "splitView" });
  }
}

/** Restarts a connection that has failed or is waiting. A live session is never started over. */
export function* startOverConnection(
  singletons: WindowSingletons,
  { payload }: ReturnType<typeof startOver>,
): Workflow {
  const { connectionControllerId: id, ...options } = payload;
  const controller = singletons.controllerMap.get(id);
  if (!controller || controller.mediator.isShellReady) return;
  // An attempt that still waits for an answer must not ask or fail during the next one.
  yield* call(() => controller.mediator.disconnect());
  controller.requests.clear();
  yield* put(initConnectionSteps(controller.connection.id));
  yield* putAccepted(initConnection(id));
  yield* connectController(singletons, id, { ...options, isReconnect: true, isStartOver: true });
}
