import { takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { readFamilyMember } from "#shared/actions/create-request.ts";
import { requestTaken, type Workflow } from "#shared/actions/requests.ts";
import type { Replica } from "#shared/relay/create-replica.ts";

/** Buffers requests that arrive before their handlers are running. The returned function releases them. */
export function holdRequests({ store, runner }: Pick<Replica, "store" | "runner">): () => void {
  let held: Action[] = [];
  const holding = runner.run(function* (): Workflow {
    yield* takeEvery(
      (action: Action) => readFamilyMember(action)?.member === "request",
      (request: Action) => void held.push(request),
    );
    // The recovery from a lost key serves its requests early; they must not run a second time.
    yield* takeEvery(requestTaken, ({ payload: requestId }) => {
      held = held.filter(({ meta }) => meta?.requestId !== requestId);
    });
  });
  return () => {
    holding.cancel();
    for (const request of held) store.dispatch(request);
  };
}
