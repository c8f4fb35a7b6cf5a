import { buffers } from "redux-saga";
import { actionChannel, call, put, select, take } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { updateHistoryEntities } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { getLogFileStatuses, syncHistory } from "#shared/state/history.ts";
import { sync } from "#shared/state/sync.ts";
import { userSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";

/** Uploads the finished logs after every history sync. All syncs that end during a pass ask for one more. */
export function* watchUploads(facade: ApiFacade): Workflow {
  const syncs = yield* actionChannel(syncHistory.success.type, buffers.sliding<Action>(1));
  /** A sync starts the next pass, so a log that asked for one at every failure would never let the program rest. */
  const haveAskedForSync = new Set<number>();
  while (true) {
    yield* take(syncs);
    yield* put(getLogFileStatuses.request());
    const profile = yield* select(userSelector);
    const outdated = yield* call(() => facade.uploadSessionLogs(profile));
    if (!outdated) continue;
    yield* put(getLogFileStatuses.request());
    yield* put(updateHistoryEntities.request("changes"));
    if (outdated.some((localId) => !haveAskedForSync.has(localId))) {
      yield* put(sync.request("does-not-block-ui"));
    }
    for (const localId of outdated) haveAskedForSync.add(localId);
  }
}
