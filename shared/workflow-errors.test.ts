/*
 * Runs failing workflows on a real store with saga middleware and checks the resulting crash
 * reports, the restart rule and the user attached to reports. The array of reports and the
 * crash-reporting user are shared by the whole module, so a new test that reports or signs in
 * changes what later tests see.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { configureStore, Tuple } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import { takeEvery } from "typed-redux-saga";
import { setUserProfile } from "./actions/account.ts";
import type { Workflow } from "./actions/requests.ts";
import type { CrashReport } from "./logger/crash-reporting.ts";
import { crashReporting } from "./logger/logger.ts";
import { rootReducer } from "./state/root-reducer.ts";
import { extractErrorAndWorkflow, keepRunning, watchCrashReportUser } from "./workflow-errors.ts";

const reports: CrashReport[] = [];
crashReporting.start(async (report) => void reports.push(report));

function startStore() {
  const runner = createSagaMiddleware();
  const store = configureStore({ reducer: rootReducer, middleware: () => new Tuple(runner) });
  return { runner, dispatch: store.dispatch };
}

test("a long-running workflow that fails is reported and restarted, unless it fails at its start", async () => {
  const { runner, dispatch } = startStore();
  const clicks: string[] = [];
  let starts = 0;
  runner.run(
    keepRunning(function* watchClicks(): Workflow {
      yield* takeEvery("CLICK", ({ payload }: { type: string; payload: string }) => {
        if (payload === "bad") throw new TypeError("bad");
        clicks.push(payload);
      });
    }),
  );
  runner.run(
    // biome-ignore lint/correctness/useYield: it throws before its first yield
    keepRunning(function* neverStarts(): Workflow {
      starts += 1;
      throw new Error("broken");
    }),
  );
  // keepRunning marks a workflow as started from a timer, so this later timer lets that mark be
  // set first. Without the wait, "bad" would count as a failure at the start and "two" would never
  // be recorded.
  await new Promise((resolve) => setTimeout(resolve, 1));
  for (const payload of ["one", "bad", "two"]) dispatch({ type: "CLICK", payload });
  assert.deepEqual(clicks, ["one", "two"]);
  assert.equal(starts, 1);
  // neverStarts comes first because it fails as soon as it is run, before any click. The pattern
  // stops at the first line break, which leaves the stack out.
  assert.deepEqual(
    reports.map(({ message }) => /^.*/.exec(message)![0]),
    [
      "Unhandled workflow error: Error: inside of neverStarts, error: {}",
      "Unhandled workflow error: TypeError: inside of watchClicks:",
    ],
  );
});

test("a report names the error and its workflow, as far as they are known", () => {
  // The line for "inner" lacks the "created by" prefix, so the first line that has it,
  // watchUiChanges, wins over outer.
  const stack = "The above error occurred in task inner\n    created by watchUiChanges\n    created by outer";
  assert.equal(
    extractErrorAndWorkflow("\n HttpError: gone\n  at x", stack),
    "HttpError: inside of watchUiChanges",
  );
  assert.equal(extractErrorAndWorkflow(undefined, ""), "UnknownError inside of an unknown workflow");
});

test("reports name the signed-in user", () => {
  const { runner, dispatch } = startStore();
  runner.run(keepRunning(watchCrashReportUser));
  assert.equal(crashReporting.user, null);
  // The empty username adds no email key, and the number 42 is reported as a string.
  dispatch(setUserProfile({ username: "", account: { user_id: 42 } }));
  assert.deepEqual(crashReporting.user, { id: "42" });
  dispatch({ type: "LOGOUT/success", meta: { requestId: "1" } });
  assert.equal(crashReporting.user, null);
});
