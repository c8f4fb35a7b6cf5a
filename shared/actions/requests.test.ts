import assert from "node:assert/strict";
import { test } from "node:test";
import { configureStore, type Middleware, Tuple } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import { cancel, fork, put, take } from "typed-redux-saga";
import { HttpError, UserCancelDialogueError } from "../errors.ts";
import { RequestError } from "../failure.ts";
import { backgroundProcessId } from "../window-ids.ts";
import type { Action } from "./create-action.ts";
import { createAction } from "./create-action.ts";
import { createRequest } from "./create-request.ts";
import { callRequest, dispatchRequest, serveRequests, type Workflow } from "./requests.ts";
import { processLost, settleAbandonedRequests } from "./settle-abandoned-requests.ts";
import { windowDestroyed } from "./windows.ts";

/** A store with its workflows, which records its action types and unhandled errors. */
function startProcess(check: (action: Action) => void = () => {}) {
  const types: string[] = [];
  const unhandled: unknown[] = [];
  const runner = createSagaMiddleware({ onError: (error) => void unhandled.push(error) });
  const record: Middleware = () => (next) => (action) => {
    check(action as Action);
    types.push((action as Action).type);
    return next(action);
  };
  const store = configureStore({ reducer: () => null, middleware: () => new Tuple(record, runner) });
  types.length = 0;
  return { store, runner, types, unhandled };
}

const double = createRequest<number, number>("DOUBLE");
const sayHello = createRequest("SAY_HELLO");

test("each caller gets the answer to its own request, whatever it is", async () => {
  const { runner, types, unhandled } = startProcess();
  const doors = new Map<number, () => void>();
  runner.run(serveRequests<number, number>, double, async (number) => {
    await new Promise<void>((open) => doors.set(number, open));
    if (number < 0) throw new RequestError({}, double.failure.type);
    return number * 2;
  });
  runner.run(serveRequests<void, void>, sayHello, () => {});

  const answers = [1, 2, -3].map((number) => dispatchRequest(runner, double, number));
  for (const number of [-3, 2, 1]) doors.get(number)!();
  const [one, two, three] = await Promise.allSettled(answers);
  assert.deepEqual(
    [one, two],
    [2, 4].map((value) => ({ status: "fulfilled", value })),
  );
  assert.deepEqual(three, { status: "rejected", reason: new RequestError({}, double.failure.type) });
  assert.equal(await dispatchRequest(runner, sayHello, undefined), undefined);
  assert.equal(types.filter((type) => /success|failure/.test(type)).length, 4);
  assert.deepEqual(unhandled, []);
});

test("a failure that needs no report needs none where the request came from", async () => {
  const { runner } = startProcess();
  const isOffline = HttpError.connectionAborted();
  const serve = serveRequests<number, number>;
  runner.run(
    serve,
    double,
    (number) => Promise.reject(number ? isOffline : new Error("secret")),
    () => ({}),
  );
  await assert.rejects(dispatchRequest(runner, double, 1), { message: "", ignorable: true });
  await assert.rejects(dispatchRequest(runner, double, 0), (error: Error) => !("ignorable" in error));
});

test("a request is answered once, also when its work is cancelled or its result cannot be sent", async () => {
  const stop = createAction("STOP");
  const { store, runner, types } = startProcess(({ payload }) => {
    if (payload === 2) throw new TypeError("cannot be sent");
  });
  runner.run(function* (): Workflow {
    const server = yield* fork(
      serveRequests<number, number>,
      double,
      function* (number: number): Workflow<number> {
        if (number > 1) yield* take("NEVER");
        return 2;
      },
    );
    yield* take(stop.type);
    yield* cancel(server);
  });
  await assert.rejects(dispatchRequest(runner, double, 1), /cannot be sent/);
  const waiting = dispatchRequest(runner, double, 5);
  store.dispatch(stop());
  await assert.rejects(waiting, UserCancelDialogueError);
  assert.deepEqual(
    types.filter((type) => type.startsWith("DOUBLE")),
    ["DOUBLE/request", "DOUBLE/failure", "DOUBLE/request", "DOUBLE/failure"],
  );
});

test("requests end as cancelled with the process that owed the answer, and only those", async () => {
  const { store, runner } = startProcess();
  const ask = createRequest<object | undefined, string>("ASK");
  const served = createRequest<void, string>("SERVED");
  runner.run(settleAbandonedRequests);
  runner.run(serveRequests<void, string>, served, function* (): Workflow<string> {
    yield* take("GO_ON");
    return "from main";
  });

  const settled: string[] = [];
  const send = async (name: string, payload?: object) => {
    const outcome = await dispatchRequest(runner, ask, payload).catch((error) => (error as Error).name);
    settled.push(`${name}: ${outcome}`);
  };
  const toBackground = send("background");
  const toWindow = send("window 4", { targetWindowId: 4 });
  const toOther = send("window 5", { target: 5 });
  void send("all windows", { target: "all-windows" });
  const toMain = dispatchRequest(runner, served, undefined);

  store.dispatch(processLost(backgroundProcessId));
  await toBackground;
  assert.deepEqual(settled, ["background: UserCancelDialogueError"]);
  store.dispatch(windowDestroyed(4));
  await toWindow;
  await send("window 4 again", { targetWindowId: 4 });
  store.dispatch(processLost(5));
  await toOther;
  store.dispatch({ type: "GO_ON" });
  assert.equal(await toMain, "from main");
  assert.deepEqual(settled.slice(1), [
    "window 4: UserCancelDialogueError",
    "window 4 again: UserCancelDialogueError",
    "window 5: UserCancelDialogueError",
  ]);
});

test("a failed request throws in the workflow that made it", async () => {
  const { runner } = startProcess();
  runner.run(serveRequests<number, number>, double, () => {
    throw new UserCancelDialogueError();
  });
  const caught = await runner
    .run(function* (): Workflow<unknown> {
      try {
        yield* put({ type: "BEFORE" });
        return yield* callRequest(double, 1);
      } catch (error) {
        return error;
      }
    })
    .toPromise();
  assert.ok(caught instanceof UserCancelDialogueError);
});
