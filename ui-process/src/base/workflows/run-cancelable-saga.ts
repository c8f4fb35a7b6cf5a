import type { Saga } from "redux-saga";
import { takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import type { Dispose } from "#shared/dispose.ts";

/** Runs the handler for every action of a type, until the returned function is called. */
export function runCancelableSaga(
  runner: WorkflowRunner,
  kind: string,
  handler: Saga<[Action]> | ((action: Action) => void),
): Dispose {
  const task = runner.run(function* () {
    yield* takeEvery(kind, handler as Saga<[Action]>);
  });
  return () => task.cancel();
}
