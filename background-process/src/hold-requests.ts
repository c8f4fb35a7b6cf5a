import { takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { readFamilyMember } from "#shared/actions/create-request.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import type { Replica } from "#shared/relay/create-replica.ts";

/** Keeps what windows ask for before anybody here can answer it. The given function hands it to those who can. */
export function holdRequests({ store, runner }: Pick<Replica, "store" | "runner">): () => void {
  const held: Action[] = [];
  const holding = runner.run(function* (): Workflow {
    yield* takeEvery(
      (action: Action) => readFamilyMember(action)?.member === "request",
      (request: Action) => void held.push(request),
    );
  });
  return () => {
    holding.cancel();
    for (const request of held) store.dispatch(request);
  };
}
