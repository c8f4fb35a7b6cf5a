import { call, select, takeEvery } from "typed-redux-saga";
import { logout, refreshUserProfile, setUserProfile } from "./actions/account.ts";
import type { Workflow } from "./actions/requests.ts";
import { logger } from "./logger/logger.ts";
import type { RootState } from "./state/root-reducer.ts";
import { userIdSelector, usernameSelector } from "./state/user.ts";

const CREATOR_PREFIX = "    created by ";

/** The error handler of every workflow runner. */
export function onWorkflowError(error: unknown, { sagaStack }: { sagaStack: string }): void {
  const stack = error instanceof Error ? error.stack : undefined;
  const place = extractErrorAndWorkflow(stack, sagaStack);
  logger.exception(`Unhandled workflow error: ${place}`, error, { level: "fatal" });
}

/** Names the kind of an error and the workflow in which it arose, from their stacks. */
export function extractErrorAndWorkflow(errorStack: string | undefined, workflowStack: string): string {
  const error = errorStack?.trimStart().split(/\s/, 1)[0] || "UnknownError";
  const creator = workflowStack.split("\n").find((line) => line.startsWith(CREATOR_PREFIX));
  return `${error} inside of ${creator?.slice(CREATOR_PREFIX.length) ?? "an unknown workflow"}`;
}

/**
 * Makes a workflow last as long as its process. If it fails, the error is reported and it is restarted without
 * affecting other workflows. One that fails during its start is not restarted, since it would fail again.
 */
export function keepRunning<Arguments extends unknown[]>(
  workflow: (...args: Arguments) => Workflow,
  /** For reports, because function names are lost in built pages. */
  name = workflow.name,
): (...args: Arguments) => Workflow {
  return function* run(...args) {
    while (true) {
      let hasStarted = false;
      const started = setTimeout(() => {
        hasStarted = true;
      });
      try {
        yield* call(workflow, ...args);
        return;
      } catch (error) {
        onWorkflowError(error, { sagaStack: CREATOR_PREFIX + name });
        if (!hasStarted) return;
      } finally {
        clearTimeout(started);
      }
    }
  };
}

/** Lets crash reports tell which user they are about. */
export function* watchCrashReportUser(): Workflow {
  yield* setCrashReportUser();
  yield* takeEvery([setUserProfile, refreshUserProfile.success, logout.success], setCrashReportUser);
}

function* setCrashReportUser(): Workflow {
  const state: RootState = yield* select();
  const id = userIdSelector(state);
  const email = usernameSelector(state);
  const user = { ...(id !== undefined && { id: String(id) }), ...(email && { email }) };
  logger.setUser(Object.keys(user).length > 0 ? user : null);
}
