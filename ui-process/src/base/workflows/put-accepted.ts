import { fork, join, put, take } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";

/**
 * Dispatches actions and waits until this window's state includes them. Shared actions only take effect after a
 * round trip through the main process, so use this before reading the state that they change.
 */
export function* putAccepted(...actions: Action[]): Workflow {
  const last = actions.pop();
  if (!last) return;
  for (const action of actions) yield* put(action);
  const acceptanceId = crypto.randomUUID();
  const accepted = yield* fork(awaitAcceptance, acceptanceId);
  yield* put({ ...last, meta: { ...last.meta, acceptanceId } });
  yield* join(accepted);
}

function* awaitAcceptance(acceptanceId: string): Workflow {
  yield* take(({ meta }: Action) => meta?.acceptanceId === acceptanceId);
}

/** Waits until this window's state has everything that was dispatched here before. */
export const awaitRelay = (): Workflow => putAccepted({ type: "AWAIT_RELAY" });
