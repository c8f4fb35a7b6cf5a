import { cancel, delay, put, race, take } from "typed-redux-saga";
import { type Action, createAction } from "./actions/create-action.ts";
import type { Workflow } from "./actions/requests.ts";
import { addLocalSnackNotification, addSnackNotification, type SnackNotification } from "./state/snacks.ts";

/** Milliseconds in which the user can take back what he has asked for. */
export const DEFAULT_TIMER = 5000;

/** What the notice says of the work that waits for it, by the notice's id. */
export const universalUndo = () => ({
  processed: createAction<{ id: string; data?: Record<string, unknown> }>("UNIVERSAL_UNDO_PROCESSED"),
  canceled: createAction<{ id: string }>("UNIVERSAL_UNDO_CANCELED"),
});

/** The pair of the notice that offers to reconnect dropped terminals. */
export const reconnectHint = universalUndo();
type Processed = ReturnType<typeof reconnectHint.processed>;

export const isOperationProcessed = (id: string) => (action: Action) =>
  reconnectHint.processed.match(action) && action.payload.id === id;
export const isOperationCanceled = (id: string) => (action: Action) =>
  reconnectHint.canceled.match(action) && action.payload.id === id;

interface UndoFlow {
  payload: SnackNotification;
  cancelable?: boolean;
  timer?: number;
}

/** How the user let the work go on: by a word of his own, or by letting the time run out. */
export interface UndoOutcome {
  processed?: Processed;
  exceeded?: "processed";
}

/**
 * Lets the user take back what the calling workflow is about to do. If he does, that workflow ends here as
 * cancelled, whichever process it runs in; so call this before anything is written.
 */
export function* showUndoFlow({
  payload,
  cancelable = true,
  timer = DEFAULT_TIMER,
}: UndoFlow): Workflow<UndoOutcome | undefined> {
  if (!cancelable) return undefined;
  const snack = { ...payload, timer };
  // Only its own window can reconnect what has dropped.
  const isForThisWindow = snack.variant === "reconnect";
  yield* put(isForThisWindow ? addLocalSnackNotification(snack) : addSnackNotification(snack));
  const { canceled, ...outcome } = yield* race({
    processed: take<Processed>(isOperationProcessed(snack.id)),
    canceled: take(isOperationCanceled(snack.id)),
    exceeded: delay(timer, "processed" as const),
  });
  if (canceled) yield* cancel();
  return outcome;
}

/** For the queue of dropped terminals, with a notice of the variant "reconnect". */
export const showReconnectHintFlow = showUndoFlow;
