import { cancel, delay, put, race, take } from "typed-redux-saga";
import { logout } from "./actions/account.ts";
import { type Action, createAction, createLocalAction } from "./actions/create-action.ts";
import type { Workflow } from "./actions/requests.ts";
import { windowDestroyed } from "./actions/windows.ts";
import { addLocalSnackNotification, addSnackNotification, type SnackNotification } from "./state/snacks.ts";

/** Milliseconds in which the user can undo an action. */
const DEFAULT_TIMER = 5000;

/** The actions with which a notice, identified by its id, lets the waiting work proceed or cancels it. */
export const universalUndo = () => ({
  processed: createAction<{ id: string; data?: Record<string, unknown> }>("UNIVERSAL_UNDO_PROCESSED"),
  canceled: createAction<{ id: string }>("UNIVERSAL_UNDO_CANCELED"),
});

/** Dispatched in a process that is about to exit, so that what still waits behind an "Undo" is done first. */
export const doWaitingWork = createLocalAction("DO_WAITING_WORK");

const undo = universalUndo();
type Processed = ReturnType<typeof undo.processed>;

const isOperationProcessed = (id: string) => (action: Action) =>
  undo.processed.match(action) && action.payload.id === id;
const isOperationCanceled = (id: string) => (action: Action) =>
  undo.canceled.match(action) && action.payload.id === id;

interface UndoFlow {
  payload: SnackNotification;
  cancelable?: boolean;
  timer?: number;
  /** Tells the actions after which nobody can undo the work any more. It then proceeds at once. */
  isTooLate?: (action: Action) => boolean;
}

/** How the user let the work proceed: by confirming it, or by letting the time run out. */
interface UndoOutcome {
  processed?: Processed;
  exceeded?: unknown;
}

/**
 * Lets the user undo what the calling workflow is about to do. If they do, that workflow is cancelled here,
 * whichever process it runs in, so call this before anything is written.
 */
export function* showUndoFlow({
  payload,
  cancelable = true,
  timer = DEFAULT_TIMER,
  isTooLate = () => false,
}: UndoFlow): Workflow<UndoOutcome | undefined> {
  if (!cancelable) return undefined;
  const snack = { ...payload, timer };
  // Dropped terminals can only be reconnected by their own window.
  const isForThisWindow = snack.variant === "reconnect";
  yield* put(isForThisWindow ? addLocalSnackNotification(snack) : addSnackNotification(snack));
  const { canceled, ...outcome } = yield* race({
    processed: take<Processed>(isOperationProcessed(snack.id)),
    canceled: take(isOperationCanceled(snack.id)),
    exceeded: race([delay(timer), take(isTooLate)]),
  });
  if (canceled) yield* cancel();
  return outcome;
}

/**
 * The notice that offers to reconnect dropped terminals. It undoes nothing, but waits for an answer in the same way:
 * "processed" reconnects them now, and "canceled" leaves them as they are.
 */
export const showReconnectHintFlow = showUndoFlow;
export const reconnectHint = universalUndo();

/**
 * `showUndoFlow` for work on records: the notice names the one record, or counts several. Only "Undo" drops the work: if
 * the window that asked for it closes, the user logs out or the program quits, it is done at once.
 */
export function* offerUndo(
  windowId: number | undefined,
  message: string,
  records: readonly Labelled[],
  destination: string,
): Workflow {
  const [only] = records;
  const what =
    only && records.length === 1
      ? only.label || only.address || only.hostnames || "1 item"
      : `${records.length} items`;
  const target = `${what} ${destination}`;
  yield* showUndoFlow({
    payload: {
      variant: "process",
      id: crypto.randomUUID(),
      createdAt: new Date(),
      message,
      target,
      windowId,
    },
    isTooLate: (action) =>
      doWaitingWork.match(action) ||
      logout.request.match(action) ||
      (windowDestroyed.match(action) && action.payload === windowId),
  });
}

type Labelled = { label?: string | null; address?: string; hostnames?: string | null };
