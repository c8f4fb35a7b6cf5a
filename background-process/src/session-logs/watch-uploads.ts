import { buffers } from "redux-saga";
import { actionChannel, call, put, select, take } from "typed-redux-saga";
import type { UserProfile } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { updateHistoryEntities } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { HttpError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import type { History } from "#shared/records/history.ts";
import { getLogFileStatuses, syncHistory } from "#shared/state/history.ts";
import { sync } from "#shared/state/sync.ts";
import { userSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { uploadLog } from "./upload-log.ts";

const LOGS_ARE_OFF = 409;
/** With these the service says that this device's view of the entry is out of date. */
const outdatedStatuses = [400, 403, 404];

/** Uploads the finished logs after every history sync. All syncs that end during a pass ask for one more. */
export function* watchUploads(facade: ApiFacade): Workflow {
  const syncs = yield* actionChannel(syncHistory.success.type, buffers.sliding<Action>(1));
  /** A sync starts the next pass, so a log that asked for one at every failure would never let the program rest. */
  const haveAskedForSync = new Set<number>();
  while (true) {
    yield* take(syncs);
    yield* put(getLogFileStatuses.request());
    const logs = yield* call(() => facade.store.historyService.getLogsToUpload());
    if (logs.length === 0) continue;

    const profile = yield* select(userSelector);
    const outdated = yield* call(() => uploadLogs(facade, profile, logs));
    yield* put(getLogFileStatuses.request());
    yield* put(updateHistoryEntities.request("changes"));
    if (outdated.some((localId) => !haveAskedForSync.has(localId))) {
      yield* put(sync.request("does-not-block-ui"));
    }
    for (const localId of outdated) haveAskedForSync.add(localId);
  }
}

/** One failure does not stop the others. Resolves to the local ids of the entries that need a sync. */
async function uploadLogs(facade: ApiFacade, profile: UserProfile, logs: History[]): Promise<number[]> {
  const { historyRepository, historyService } = facade.store;
  const session = facade.api.sessionSignal;
  const localIds = logs.map(({ local_id }) => local_id!);
  const outdated: number[] = [];
  await historyRepository.bulkSetLogStatus({ localIds, status: "UPLOADING" });
  try {
    for (const log of logs) {
      if (session.aborted) return [];
      try {
        await uploadLog(facade, profile, log);
      } catch (error) {
        if (!HttpError.ignorableAPIError(error) || isOwnFailure(error)) {
          logger.exception("Failed to upload a session log", error);
        }
        const status = error instanceof HttpError ? error.status : 0;
        if (status === LOGS_ARE_OFF) await historyService.removeSessionLogsByLocalIds([log.local_id!]);
        if (outdatedStatuses.includes(status)) outdated.push(log.local_id!);
      }
    }
  } finally {
    await historyRepository.bulkSetLogStatus({ localIds, status: "UPLOAD_FAILED", fromStatus: "UPLOADING" });
  }
  // Bookmarks that changed during the upload had no log to go to until now.
  await facade.syncBookmarks(profile);
  return outdated;
}

/** These carry a status to ask for a sync, but the service has not decided on them. */
const isOwnFailure = (error: unknown) =>
  error instanceof HttpError && error.message.startsWith("Failed to upload");
