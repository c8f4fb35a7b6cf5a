import { call, fork, put, take } from "redux-saga/effects";
import type { Action } from "#shared/actions/create-action.ts";
import type { RequestFamily } from "#shared/actions/create-request.ts";
import type { EntityFailure } from "#shared/actions/entities.ts";
import { handleRequest, type Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { sync } from "#shared/state/sync.ts";
import type { Store } from "../storage/store.ts";
import { type ListName, readRecordLists } from "./record-lists.ts";

type Work<Payload, Result> = (
  payload: Payload,
  action: Action<Payload>,
) => Result | Promise<Result> | Workflow<Result>;

/** Answers every request of a family that changes records, then shows the windows what has changed. */
export function* serveRecordRequests<Payload, Result>(
  store: Store,
  family: RequestFamily<Payload, Result, EntityFailure>,
  lists: readonly ListName[],
  change: Work<Payload, Result>,
): Workflow {
  while (true) {
    const request: Action<Payload> = yield take(family.request.type);
    yield fork(function* (): Workflow {
      let isChanged = false;
      const work = withPlainFailure(family, function* (payload, action): Workflow<Result> {
        const result: Result = yield call(change as Work<unknown, Result>, payload, action);
        isChanged = true;
        return result;
      });
      yield* handleRequest(family, work, request);
      if (isChanged) yield* publishChange(store, lists);
    });
  }
}

/** Ends every change of vault data. */
export function* publishChange(store: Store, lists: readonly ListName[]): Workflow {
  yield put(updateEntities(readRecordLists(store, lists)));
  yield put(sync.request("does-not-block-ui"));
}

/** The log learns why a request has failed. Whoever asked learns only that: the error may name a secret. */
export function withPlainFailure<Payload, Result>(
  { failure }: { failure: { type: string } },
  work: Work<Payload, Result>,
): Work<Payload, Result> {
  return function* (payload, action): Workflow<Result> {
    try {
      return yield call(work as Work<unknown, Result>, payload, action);
    } catch (error) {
      logger.exception(failure.type, error);
      throw { code: failure.type } satisfies EntityFailure;
    }
  };
}
