import { fork } from "redux-saga/effects";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { syncHistory } from "#shared/state/history.ts";
import { type SyncFailure, sync } from "#shared/state/sync.ts";

/** Answers as the cloud service does to somebody who isn't signed in. */
export function* serveSyncRequests(): Workflow {
  const refuse = (code: string) => () => {
    throw { status: null, reason: "FailedToFetchUser", code } satisfies SyncFailure;
  };
  yield fork(serveRequests<unknown, never>, sync as never, refuse(sync.failure.type));
  yield fork(serveRequests<unknown, never>, syncHistory as never, refuse(syncHistory.failure.type));
}
