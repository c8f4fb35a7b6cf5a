import { buffers, type Channel } from "redux-saga";
import { actionChannel, put, take } from "typed-redux-saga";
import { UserCancelDialogueError } from "../errors.ts";
import { backgroundProcessId, settingsWindowId } from "../window-ids.ts";
import { type Action, createLocalAction } from "./create-action.ts";
import { readFamilyMember } from "./create-request.ts";
import { showDialogImpl } from "./dialogs.ts";
import { requestTaken, type Workflow } from "./requests.ts";
import { windowDestroyed } from "./windows.ts";

/** Main has lost a page or the background process, by its id, with all that it knew. Another may follow. */
export const processLost = createLocalAction<number>("PROCESS_LOST");

/**
 * Answers in place of a process that can no longer: its requests end as cancelled. For the main process, which sees
 * every request and every end.
 */
export function* settleAbandonedRequests(): Workflow {
  /** By request id: the type of the failing answer, and who owes it. */
  const open = new Map<string, { failureType: string; owedBy: number | undefined }>();
  const closedWindows = new Set<number>();

  function* abandon(isAbandoned: (owedBy: number | undefined) => boolean): Workflow {
    for (const [requestId, { failureType, owedBy }] of open) {
      if (!isAbandoned(owedBy)) continue;
      open.delete(requestId);
      yield* put({ type: failureType, payload: new UserCancelDialogueError(), meta: { requestId } });
    }
  }

  // A workflow that only takes would miss what is dispatched while it answers.
  const actions: Channel<Action> = yield* actionChannel("*", buffers.expanding());
  while (true) {
    const action = yield* take(actions);
    // Main answers for dialogs together with what it knows of them.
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
      // Its id is never given again, except that of the settings window.
      if (action.payload !== settingsWindowId) closedWindows.add(action.payload);
      yield* abandon((id) => id === action.payload);
    }
  }
}

/** A request to one window names it; one to all windows is owed by none of them; all others go to the background. */
function findServer(payload: unknown): number | undefined {
  const { targetWindowId, target = targetWindowId } = Object(payload);
  if (target === undefined) return backgroundProcessId;
  return typeof target === "number" ? target : undefined;
}
