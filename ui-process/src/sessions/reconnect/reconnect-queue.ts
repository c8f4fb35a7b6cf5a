import type { Task } from "redux-saga";
import { cancel, cancelled, fork, put, select, takeEvery } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { closeTerminal, terminalError } from "#shared/actions/terminal.ts";
import {
  addTerminalToReconnectQueue,
  increaseReconnectTimer,
  removeTerminalFromReconnectQueue,
  resetReconnectTimer,
} from "#shared/state/reconnect.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { establishTerminalConnection, reconnectTerminal } from "#shared/state/terminal-connection.ts";
import { autoreconnectSelector } from "#shared/state/terminal-settings.ts";
import { removeTerminal } from "#shared/state/terminals.ts";
import { showReconnectHintFlow } from "#shared/undo.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { putAccepted } from "../../base/workflows/put-accepted.ts";
import type { WindowSingletons } from "../window-singletons.ts";
import { closeAllDisconnectedTerminals, selectReconnectableTerminals } from "./reconnect-selectors.ts";

/** The first wait; the later ones are those of the reconnect timer. */
const FIRST_WAIT_MS = 5000;
/** The connection origin of an automatic reconnect. */
export const BY_ITSELF = "Reconnect Hint";

/** Reconnects dropped terminals, after a wait that grows with every failed attempt. */
export function* watchReconnectQueue({ controllerMap }: Pick<WindowSingletons, "controllerMap">): Workflow {
  let countdown: Task | undefined;

  /** One countdown runs for all waiting terminals. */
  function* countDown(): Workflow {
    const { reconnect }: RootState = yield* select();
    try {
      const outcome = yield* showReconnectHintFlow({
        payload: { id: crypto.randomUUID(), variant: "reconnect", createdAt: new Date() },
        timer: reconnect.timer || FIRST_WAIT_MS,
      });
      const origin = (outcome?.processed?.payload.data as { connectionOrigin?: string })?.connectionOrigin;
      if (!origin) yield* put(increaseReconnectTimer());
      for (const { id } of yield* select(selectReconnectableTerminals, windowId()))
        yield* put(reconnectTerminal({ terminalId: id, connectionOrigin: origin ?? BY_ITSELF }));
    } finally {
      if (yield* cancelled()) {
        for (const { id } of yield* select(selectReconnectableTerminals, windowId()))
          yield* put(removeTerminalFromReconnectQueue({ id }));
      }
    }
  }

  yield* takeEvery(terminalError, function* ({ payload: { id } }): Workflow {
    const state: RootState = yield* select();
    // A terminal that never connected is not retried: the user reads why and decides.
    if (!autoreconnectSelector(state) || !controllerMap.get(id)?.wasEstablished) return;
    // Even if the terminal is still queued: after "Reconnect", its removal may be on the way. Wait for the state, because the
    // notice closes itself while the queue is empty.
    yield* putAccepted(addTerminalToReconnectQueue({ id, windowId: windowId() }));
    if (!countdown?.isRunning()) countdown = yield* fork(countDown);
  });

  yield* takeEvery([establishTerminalConnection, closeTerminal, removeTerminal], ({ payload }) =>
    leaveQueue(payload),
  );
  yield* takeEvery(reconnectTerminal, function* ({ payload }): Workflow {
    // An automatically retried terminal stays queued until it connects, so that its next wait is longer.
    if (payload.connectionOrigin !== BY_ITSELF) yield* leaveQueue(payload.terminalId);
  });
  yield* takeEvery(removeTerminalFromReconnectQueue, function* (): Workflow {
    const { reconnect }: RootState = yield* select();
    if (reconnect.terminalReconnectQueue.length === 0 && reconnect.timer > 0)
      yield* put(resetReconnectTimer());
    // The closing notice also ends the countdown, but may do so only after a terminal was queued again, which would then be
    // removed as well.
    const waiting = yield* select(selectReconnectableTerminals, windowId());
    if (countdown && waiting.length === 0) yield* cancel(countdown);
  });
  yield* takeEvery(closeAllDisconnectedTerminals, function* (): Workflow {
    // The notice closes first; the terminals only leave the queue after a round trip through the main process.
    for (const { id } of yield* select(selectReconnectableTerminals, windowId()))
      yield* put(closeTerminal(id));
  });
}

const isQueued = ({ reconnect }: RootState, id: string): boolean =>
  reconnect.terminalReconnectQueue.some((terminal) => terminal.id === id);

function* leaveQueue(id: string): Workflow {
  const state: RootState = yield* select();
  if (isQueued(state, id)) yield* put(removeTerminalFromReconnectQueue({ id }));
}
