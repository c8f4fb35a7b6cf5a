import type { Saga, Task } from "redux-saga";
import { call, cancelled, fork, join, put, take, takeEvery } from "typed-redux-saga";
import { UserCancelDialogueError } from "../errors.ts";
import { type Failure, failureOf, RequestError } from "../failure.ts";
import { isIgnorable } from "../logger/reported-error.ts";
import { err, ok, type Result } from "../result.ts";
import { type Action, createLocalAction } from "./create-action.ts";
import type { RequestFamily } from "./create-request.ts";

/** Runs workflows on the store of the process it belongs to. */
export interface WorkflowRunner {
  run<Arguments extends unknown[]>(workflow: Saga<Arguments>, ...args: Arguments): Task;
}

/** A generator that yields effects and returns a result. Use `yield*` with the effects of `typed-redux-saga`. */
// biome-ignore lint/suspicious/noExplicitAny: the typed effects infer a workflow's result only if it yields `any`
export type Workflow<Result = void> = Generator<any, Result, unknown>;

/** Does the work of one request: at once, as a promise or as a workflow. */
export type RequestHandler<Payload, Result> = (
  payload: Payload,
  action: Action<Payload>,
) => Result | Promise<Result> | Workflow<Result>;

/** Picks what the caller may know of an error. The request fails with a `RequestError` of these fields. */
export type ToFailure = (error: unknown, code: string) => Partial<Failure>;

/** Sends a request from outside a workflow and resolves to the answer's payload. */
export async function dispatchRequest<Payload, Answer>(
  runner: WorkflowRunner,
  family: RequestFamily<Payload, Answer>,
  payload: Payload,
): Promise<Answer> {
  // The caller handles a failure. Thrown inside the workflow, it would be reported as unhandled.
  const answer: Result<Answer> = await runner
    .run(attemptRequest<Payload, Answer>, family, payload)
    .toPromise();
  if (answer.ok) return answer.value;
  throw answer.error;
}

/** Asks for work from inside a workflow, which a failure does not end. */
export function* attemptRequest<Payload, Answer>(
  family: RequestFamily<Payload, Answer>,
  payload: Payload,
): Workflow<Result<Answer>> {
  try {
    return ok(yield* callRequest(family, payload));
  } catch (error) {
    return err(error);
  }
}

/** Sends a request from inside a workflow and waits for the answer. */
export function* callRequest<Payload, Result>(
  family: RequestFamily<Payload, Result>,
  payload: Payload,
): Workflow<Result> {
  const request = family.request(payload);
  // Start listening before the request is dispatched, because the answer may come back synchronously.
  const answer = yield* fork(awaitAnswer, family, request.meta.requestId);
  yield* put(request);
  const { type, payload: outcome } = yield* join(answer);
  if (type === family.failure.type) throw outcome;
  return outcome as Result;
}

function* awaitAnswer(
  family: { success: { type: string }; failure: { type: string } },
  requestId: string,
): Workflow<Action> {
  return yield* take(
    (action: Action) =>
      (action.type === family.success.type || action.type === family.failure.type) &&
      action.meta?.requestId === requestId,
  );
}

/** This process has taken the request with this id, so no other process owes an answer to it. */
export const requestTaken = createLocalAction<string>("REQUEST_TAKEN");

/** Runs the handler for one request and answers exactly once, also when it is cancelled. */
export function* handleRequest<Payload, Result>(
  family: RequestFamily<Payload, Result>,
  handler: NoInfer<RequestHandler<Payload, Result>>,
  request: Action<Payload>,
  toFailure?: ToFailure,
): Workflow {
  const requestId = request.meta?.requestId as string;
  let isDone = false;
  try {
    yield* put(requestTaken(requestId));
    const result = yield* runHandler(handler, request);
    isDone = true;
    yield* put(family.success(result, requestId));
  } catch (error) {
    // The handler has failed, or its result cannot be sent.
    isDone = true;
    const code = family.failure.type;
    // What needs no report here needs none in the caller's process either.
    const failure = toFailure ? new RequestError(toFailure(error, code), code) : failureOf(error);
    if (isIgnorable(error)) Object.assign(failure, { ignorable: true });
    yield* put(family.failure(failure, requestId));
  } finally {
    const isCancelled = yield* cancelled();
    if (isCancelled && !isDone) yield* put(family.failure(new UserCancelDialogueError(), requestId));
  }
}

/** Waits for a handler's result, whichever of its three forms the handler has. */
export function* runHandler<Payload, Result>(
  handler: RequestHandler<Payload, Result>,
  request: Action<Payload>,
): Workflow<Result> {
  return (yield* call(() => handler(request.payload as Payload, request))) as Result;
}

/**
 * Answers every request of a family, several at a time. Like `takeEvery`, it does not block its caller. Without
 * `toFailure`, a failure carries the error as it was thrown.
 */
export function* serveRequests<Payload, Result>(
  family: RequestFamily<Payload, Result>,
  handler: NoInfer<RequestHandler<Payload, Result>>,
  toFailure?: ToFailure,
): Workflow {
  yield* takeEvery(family.request.type, (request: Action<Payload>) =>
    handleRequest(family, handler, request, toFailure),
  );
}
