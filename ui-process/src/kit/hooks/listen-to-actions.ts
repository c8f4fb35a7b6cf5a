import { takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow, WorkflowRunner } from "#shared/actions/requests.ts";
import type { Dispose } from "#shared/dispose.ts";

/** Calls back with every action of a type that the window's store sees. */
export function listenToActions<Payload>(
  runner: WorkflowRunner,
  type: string,
  callback: (action: Action<Payload>) => void,
): Dispose {
  const task = runner.run(function* listen(): Workflow {
    yield* takeEvery(type, callback);
  });
  return () => task.cancel();
}
