import type { Saga, Task } from "redux-saga";
import { call, cancelled, fork, join, put, take } from "redux-saga/effects";
import { UserCancelDialogueError } from "../errors.ts";
import { err, ok, type Result } from "../result.ts";
import { type Action, createLocalAction } from "./create-action.ts";
import type { RequestFamily } from "./create-request.ts";

/** Runs workflows on the store of the process it belongs to. */
export interface WorkflowRunner {
  run<Arguments extends unknown[]>(workflow: Saga<Arguments>, ...args: Arguments): Task;
}

/** What a workflow function gives back: effects on the way, a result at the end. */
// biome-ignore lint/suspicious/noExplicitAny: the runner hands back whatever the last effect gave
export type Workflow<Result = void> = Generator<any, Result, any>;

type Handler<Payload, Result> = (
  payload: Payload,
  action: Action<Payload>,
) => Result | Promise<Result> | Workflow<Result>;

/** Asks for work from outside a workflow; settles with the answer's payload. */
export async function dispatchRequest<Payload, Answer>(
  runner: WorkflowRunner,
  family: RequestFamily<Payload, Answer>,
  payload: Payload,
): Promise<Answer> {
  // The caller handles a failure. Raised in the workflow itself, it would be reported as one that nobody handles.
  const answer: Result<Answer> = await runner
    .run(attemptRequest<Payload, Answer>, family, payload)
    .toPromise();
  if (answer.ok) return answer.value;
  throw answer.error;
}

function* attemptRequest<Payload, Answer>(
  family: RequestFamily<Payload, Answer>,
  payload: Payload,
): Workflow<Result<Answer>> {
  try {
    return ok(yield* callRequest(family, payload));
  } catch (error) {
    return err(error);
  }
}

/** Asks for work from inside a workflow, which waits for the answer. */
export function* callRequest<Payload, Result>(
  family: RequestFamily<Payload, Result>,
  payload: Payload,
): Workflow<Result> {
  const request = family.request(payload);
  // Listening starts before the request leaves: an answer may come back in the same turn.
  const answer: Task = yield fork(awaitAnswer, family, request.meta.requestId);
  yield put(request);
  const { type, payload: outcome }: Action = yield join(answer);
  if (type === family.failure.type) throw outcome;
  return outcome as Result;
}

function* awaitAnswer(
  family: { success: { type: string }; failure: { type: string } },
  requestId: string,
): Workflow<Action> {
  return yield take(
    (action: Action) =>
      (action.type === family.success.type || action.type === family.failure.type) &&
      action.meta?.requestId === requestId,
  );
}

/** This process answers the request of this id: no other owes an answer to it. */
export const requestTaken = createLocalAction<string>("REQUEST_TAKEN");

/** Does the work that one request asks for and answers it exactly once, also when it is cancelled. */
export function* handleRequest<Payload, Result>(
  family: RequestFamily<Payload, Result>,
  handler: Handler<Payload, Result>,
  request: Action<Payload>,
): Workflow {
  const requestId = request.meta?.requestId as string;
  let isDone = false;
  try {
    yield put(requestTaken(requestId));
    const result: Result = yield call(handler as Saga, request.payload, request);
    isDone = true;
    yield put(family.success(result, requestId));
  } catch (error) {
    // The work has failed, or its result cannot be sent.
    isDone = true;
    yield put(family.failure(error, requestId));
  } finally {
    const isCancelled: boolean = yield cancelled();
    if (isCancelled && !isDone) yield put(family.failure(new UserCancelDialogueError(), requestId));
  }
}

/** Answers every request of a family, several at a time. */
export function* serveRequests<Payload, Result>(
  family: RequestFamily<Payload, Result>,
  handler: Handler<Payload, Result>,
): Workflow {
  while (true) {
    const request: Action<Payload> = yield take(family.request.type);
    yield fork(handleRequest<Payload, Result>, family, handler, request);
  }
}
