import { put, takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import type { RequestFamily } from "#shared/actions/create-request.ts";
import { handleRequest, type RequestHandler, runHandler, type Workflow } from "#shared/actions/requests.ts";
import { sync } from "#shared/state/sync.ts";
import { toPlainFailure } from "../plain-failure.ts";
import type { Store } from "../storage/store.ts";
import { takeChangedRecords } from "./record-lists.ts";

/**
 * Answers every request of a family that changes records. The windows get the changed lists before the answer, so
 * that a form finds the stored copy of the record that it has just saved.
 */
export function* serveRecordRequests<Payload, Result>(
  store: Store,
  family: RequestFamily<Payload, Result>,
  change: NoInfer<RequestHandler<Payload, Result>>,
): Workflow {
  yield* takeEvery(family.request.type, function* (request: Action<Payload>): Workflow {
    function* applyChange(): Workflow<Result> {
      const result = yield* runHandler(change, request);
      yield* publishChange(store);
      return result;
    }
    yield* handleRequest(family, applyChange, request, toPlainFailure);
  });
}

/** Gives the windows the records that have changed since the last call. The store knows which these are. */
export function* publishRecords(store: Store): Workflow {
  const action = takeChangedRecords(store);
  if (action) yield* put(action);
}

/** Publishes the changed records and starts a sync. Call it after every change to vault data. */
export function* publishChange(store: Store): Workflow {
  yield* publishRecords(store);
  yield* put(sync.request("does-not-block-ui"));
}
