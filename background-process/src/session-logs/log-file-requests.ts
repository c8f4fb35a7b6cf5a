/*
 * Answers requests about the recordings kept on this device by passing them to the history
 * service, the repository and the download code. Both fetching a log and replacing a damaged one
 * go through one map of running downloads, so they cannot write the same file at once. After the
 * files change, the handlers put further actions so that the statuses and the folder size in the
 * state follow what is on the disk.
 */
import { call, put, select } from "typed-redux-saga";
import { deleteSessionLogsByVault, updateHistoryEntities } from "#shared/actions/entities.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { RequestError } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import {
  canDownloadSessionLogFile,
  downloadSessionLog,
  getBookmarksMap,
  getLogFileStatuses,
  type LogFileStatuses,
  replaceDamagedSessionLog,
  setLogFileStatusForItems,
  setSessionLogsStorageSize,
  validateSessionLogFileExists,
} from "#shared/state/history.ts";
import { sync } from "#shared/state/sync.ts";
import { selectVaultWithMembersMap } from "#shared/state/vaults.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { toPlainFailure } from "../plain-failure.ts";

import { DownloadRefusedError, downloadLog, isDamaged, requireSyncedLog } from "./download-log.ts";

/** For the answer "no", which is no fault, and for what is reported already. */
const toSilentFailure = () => ({});

/** Serves the requests about the files of session logs on this device. */
export function* serveLogFileRequests(facade: ApiFacade): Workflow {
  const { historyService, historyRepository } = facade.store;
  /** By the entry's local id. Two tabs of one log must not write the same file. */
  const downloads = new Map<number, Promise<string>>();

  function download(localId: number): Promise<string> {
    // The map entry goes once the promise settles, whether it failed or not, so a later request
    // starts afresh. A second caller gets the same promise and the same error.
    const running =
      downloads.get(localId) ?? downloadLog(facade, localId).finally(() => downloads.delete(localId));
    downloads.set(localId, running);
    return running;
  }

  function* publishFolderSize(): Workflow {
    yield* put(setSessionLogsStorageSize(yield* call(() => historyService.getSessionLogsFolderSize())));
  }

  yield* serveRequests(
    getLogFileStatuses,
    function* (): Workflow<LogFileStatuses> {
      const statuses = historyService.getLogFileStatuses();
      yield* publishFolderSize();
      yield* put(getBookmarksMap.request());
      return statuses;
    },
    toPlainFailure,
  );

  yield* serveRequests(
    validateSessionLogFileExists,
    (name) => historyService.validateSessionLogFileExists(name),
    toSilentFailure,
  );

  yield* serveRequests(
    canDownloadSessionLogFile,
    (localId) => void requireSyncedLog(historyService, localId),
    toSilentFailure,
  );

  yield* serveRequests(
    downloadSessionLog,
    function* (localId): Workflow {
      let name: string;
      try {
        name = yield* call(() => download(localId));
      } catch (error) {
        // A refusal is only logged. After other errors a sync is asked for too. Either way the
        // error is thrown on, so the request still fails.
        if (error instanceof DownloadRefusedError) {
          logger.exception("Failed to download session log file, no response from S3", error);
        } else {
          logger.exception("Failed to download session log file", error);
          yield* put(sync.request("does-not-block-ui"));
        }
        throw error;
      }
      yield* put(canDownloadSessionLogFile.failure(new RequestError(), crypto.randomUUID()));
      yield* put(validateSessionLogFileExists.request(name));
      yield* publishFolderSize();
      yield* put(setLogFileStatusForItems({ [localId]: "available" }));
    },
    toSilentFailure,
  );

  yield* serveRequests(
    replaceDamagedSessionLog,
    async (localId) => {
      try {
        // A sound file is left alone. A failed fetch is logged and swallowed, so the requester
        // sees success although the damaged file may still be there.
        if (await isDamaged(historyService, localId)) await download(localId);
      } catch (error) {
        logger.exception("A damaged session log could not be replaced", error);
      }
    },
    toSilentFailure,
  );

  yield* serveRequests(
    deleteSessionLogsByVault,
    function* ({ vaultId, statuses }): Workflow {
      // A vault that is not in the map gives undefined and ends the request. With vaultId 5 and a
      // null key it ends too; only vaultId null may go on with a null key.
      const keyId = (yield* select(selectVaultWithMembersMap)).get(vaultId)?.encryptionKeyId;
      // A team's vault whose key is unknown must not be taken for the personal one.
      if (keyId === undefined || (keyId === null && vaultId !== null)) return;
      const rows = historyRepository.getHistoriesByVaultId(keyId);
      const localIds = rows
        .filter(({ log_status = "UNKNOWN" }) => !statuses || statuses.includes(log_status))
        .map(({ local_id }) => local_id!);
      yield* call(() => historyService.removeSessionLogsByLocalIds(localIds));
      yield* put(getLogFileStatuses.request());
      yield* put(updateHistoryEntities.request("changes"));
    },
    toPlainFailure,
  );
}
