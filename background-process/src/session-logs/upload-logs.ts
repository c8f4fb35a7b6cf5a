import type { UserProfile } from "#shared/actions/account.ts";
import { HttpError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { uploadLog } from "./upload-log.ts";

const LOGS_ARE_OFF = 409;
/** With these the service says that this device's view of the entry is out of date. */
const outdatedStatuses = [400, 403, 404];

/**
 * Uploads the finished logs. One failure does not stop the others. Resolves to the local ids of the entries that need a
 * sync, or to undefined if no log is waiting.
 */
export async function uploadLogs(facade: ApiFacade, profile: UserProfile): Promise<number[] | undefined> {
  const { historyRepository, historyService } = facade.store;
  const logs = historyService.getLogsToUpload();
  if (logs.length === 0) return undefined;
  const session = facade.api.sessionSignal;
  const localIds = logs.map(({ local_id }) => local_id!);
  const outdated: number[] = [];
  historyRepository.bulkSetLogStatus({ localIds, status: "UPLOADING" });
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
    historyRepository.bulkSetLogStatus({ localIds, status: "UPLOAD_FAILED", fromStatus: "UPLOADING" });
  }
  // Bookmarks that changed during the upload had no log to go to until now.
  await facade.syncBookmarks(profile);
  return outdated;
}

/** These carry a status to ask for a sync, but the service has not decided on them. */
const isOwnFailure = (error: unknown) =>
  error instanceof HttpError && error.message.startsWith("Failed to upload");
