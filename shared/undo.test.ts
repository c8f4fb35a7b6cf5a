/*
 * Runs an undoable request through a real store and saga middleware and checks how the answer to
 * its notice ends it. The mover offers the undo first and records "moved" only afterwards; notices
 * and steps land in one list, in order, which the tests compare or count. An answer has to be
 * dispatched after the request, since the saga hears only what arrives while it waits.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { configureStore, type Middleware, Tuple } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import { call } from "typed-redux-saga";
import type { Action } from "./actions/create-action.ts";
import { createRequest } from "./actions/create-request.ts";
import { dispatchRequest, serveRequests, type Workflow } from "./actions/requests.ts";
import { UserCancelDialogueError } from "./errors.ts";
import type { SnackNotification } from "./state/snacks.ts";
import { showUndoFlow, universalUndo } from "./undo.ts";

const { processed, canceled } = universalUndo();
const move = createRequest<{ id: string; timer?: number; cancelable?: boolean }, string>("MOVE");

/** A process that moves something after offering to undo it, and records what it has shown and done. */
function startMover() {
  const steps: string[] = [];
  // This also sees what the saga puts, because those actions pass through the whole middleware
  // chain.
  const record: Middleware = () => (next) => (action) => {
    const { type } = action as Action;
    if (type.startsWith("@SNACK/")) steps.push(type);
    return next(action);
  };
  const runner = createSagaMiddleware();
  const store = configureStore({ reducer: () => null, middleware: () => new Tuple(record, runner) });
  runner.run(serveRequests<{ id: string }, string>, move, function* ({ id, ...options }): Workflow<string> {
    try {
      const payload: SnackNotification = {
        id,
        createdAt: new Date(),
        variant: "process",
        message: "Moving hosts to",
        target: "Production",
      };
      // On undo this call cancels the workflow, so "moved" is not reached and only the finally
      // block still runs.
      const outcome = yield* call(showUndoFlow, { payload, ...options });
      steps.push("moved");
      // The name of the branch that won the race, or an empty string if no undo was offered.
      return Object.keys(outcome ?? {}).join();
    } finally {
      steps.push("tidied up");
    }
  });
  return {
    steps,
    dispatch: store.dispatch,
    ask: (payload: object) => dispatchRequest(runner, move, payload as never),
  };
}

test("undo cancels the work before it begins, and the caller learns that it was cancelled", async () => {
  const { steps, dispatch, ask } = startMover();
  const answer = ask({ id: "1" });
  dispatch(canceled({ id: "another" }));
  dispatch(canceled({ id: "1" }));
  await assert.rejects(answer, UserCancelDialogueError);
  // Nobody waits for this id any longer, so the late confirmation moves nothing.
  dispatch(processed({ id: "1" }));
  assert.deepEqual(steps, ["@SNACK/ADD_SNACK_NOTIFICATION", "tidied up"]);
});

test("work proceeds when the user confirms, when the time is up, or at once if it cannot be undone", async () => {
  const { steps, dispatch, ask } = startMover();
  const first = ask({ id: "1" });
  dispatch(processed({ id: "1" }));
  assert.equal(await first, "processed");
  assert.equal(await ask({ id: "2", timer: 1 }), "exceeded");
  assert.equal(await ask({ id: "3", cancelable: false }), "");
  assert.equal(steps.filter((step) => step === "moved").length, 3);
  // Three moves but two notices: with `cancelable: false` the flow returns before it puts one.
  assert.equal(steps.filter((step) => step.startsWith("@SNACK/")).length, 2);
});
