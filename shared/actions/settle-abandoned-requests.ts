import { buffers, type Channel } from "redux-saga";
import { actionChannel, put, take } from "typed-redux-saga";
import { UserCancelDialogueError } from "../errors.ts";
import { backgroundProcessId, settingsWindowId } from "../window-ids.ts";
import { type Action, createLocalAction } from "./create-action.ts";
import { readFamilyMember } from "./create-request.ts";
import { showDialogImpl } from "./dialogs.ts";
import { requestTaken, type Workflow } from "./requests.ts";
import { windowDestroyed } from "./windows.ts";

/** The main process has lost the page or background process with this id, and its state. A replacement may follow. */
export const processLost = createLocalAction<number>("PROCESS_LOST");

/**
 * Fails the requests of a lost process as cancelled. Runs in the main process, which sees every request and every
 * exit.
 */
export function* settleAbandonedRequests(): Workflow {
  /** By request id: the type of its failure action, and the process that owes the answer. */
  const open = new Map<string, { failureType: string; owedBy: number | undefined }>();
  const closedWindows = new Set<number>();

  function* abandon(isAbandoned: (owedBy: number | undefined) => boolean): Workflow {
    for (const [requestId, { failureType, owedBy }] of open) {
      if (!isAbandoned(owedBy)) continue;
      open.delete(requestId);
      const payload = Object.assign(new UserCancelDialogueError(), { isProcessLost: true });
      yield* put({ type: failureType, payload, meta: { requestId } });
    }
  }

  // Without a buffer, actions dispatched while this workflow is answering would be missed.
  const actions: Channel<Action> = yield* actionChannel("*", buffers.expanding());
  while (true) {
    const action = yield* take(actions);
    // Dialog requests are settled separately, together with their entries in the state.
    if (showDialogImpl.request.match(action)) continue;
    const member = readFamilyMember(action);
    if (member?.member === "request") {
      const owedBy = findServer(action.payload);
      open.set(member.requestId, { failureType: `${member.name}/failure`, owedBy });
      yield* abandon((id) => id !== undefined && closedWindows.has(id));
    } else if (member) {
      open.delete(member.requestId);
    } else if (requestTaken.match(action)) {
      open.delete(action.payload);
    } else if (processLost.match(action)) {
      yield* abandon((id) => id === action.payload);
    } else if (windowDestroyed.match(action)) {
      // Window ids are never reused, except that of the settings window.
      if (action.payload !== settingsWindowId) closedWindows.add(action.payload);
      yield* abandon((id) => id === action.payload);
    }
  }
}

/** A request to one window names it; a request to all windows is owed by none; all others go to the background. */
function findServer(payload: unknown): number | undefined {
  const { targetWindowId, target = targetWindowId } = Object(payload);
  if (target === undefined) return backgroundProcessId;
  return typeof target === "number" ? target : undefined;
}
