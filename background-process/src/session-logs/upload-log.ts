/*
 * Sends one recording to the service: measure the file, announce the log with its size and
 * checksum, upload the parts, complete it, then record the result locally. The steps depend on
 * each other, since the parts need the id that the start returns and the completion needs the list
 * of parts. Until the completion is answered the entry is not marked as uploaded, so an error on
 * the way leaves it open for another attempt. A bookmark comment that the service does not know
 * yet goes along with the start, and the answer decides which comment is kept.
 */
import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import { ALWAYS_WRITTEN_BYTES, hasRoomForLog } from "#native/libvellmar/session-log-room.ts";
import type { UserProfile } from "#shared/actions/account.ts";
import type { LogRecord } from "#shared/cloud/logs.ts";
import { hasCode } from "#shared/failure.ts";
import { measure, readInPieces } from "#shared/node/read-in-pieces.ts";
import type { History } from "#shared/records/history.ts";
import { toBackendTimeFormat } from "#shared/records/server-time.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { findNamedService } from "../api/cloud-addresses.ts";
import { CryptoError, orRaise } from "../encryption/crypto-error.ts";
import { SyncOptionsCryptor } from "../encryption/sync-options-cryptor.ts";
import { uploadParts } from "./upload-parts.ts";

/** Uploads the finished recording of a history entry, with its bookmark. */
export async function uploadLog(facade: ApiFacade, profile: UserProfile, history: History): Promise<void> {
  const { api, store } = facade;
  const { historyRepository, historyService } = store;
  const { id, local_id: localId, session_log_data, disconnectedAt } = history;
  if (!id || !localId || !session_log_data) return;
  const path = historyService.sessionLogPath(session_log_data.name);
  // Leaves without touching the status or the file, so a later call can try again.
  if (disconnectedAt && !(await hasRoomForCopy(path))) return;
  // One pass over the whole file gives both size and checksum. A file that does not exist gives
  // undefined instead of an error.
  const file = disconnectedAt && (await measure(readInPieces([path])).catch(ignoreMissingFile));
  // Has to stand before the test of file, which is empty in this case as well. An entry without an
  // end has its log removed, not uploaded.
  if (!disconnectedAt) return historyService.removeSessionLogsByLocalIds([localId]);
  if (!file) {
    // After an account reset, another device of the user may send the recording, or have done so.
    const isSent = historyRepository.getLogSet().some(({ history_connection }) => history_connection === id);
    const status = isSent ? "LOG_SYNCHRONIZED" : "UNKNOWN";
    return historyRepository.bulkSetLogStatus({ localIds: [localId], status });
  }

  const log = await startUpload(facade, profile, history, {
    history_connection: id,
    size_in_bytes: file.size,
    checksum: file.checksum,
    disconnected_at: toBackendTimeFormat(new Date(disconnectedAt)),
  });
  const parts = await uploadParts(api, log.id, path, file.size);
  // Completing a log can make the service delete others, which deleted_logs names.
  const { completed_log, deleted_logs } = await api.completeLogUpload(log.id, parts);
  historyRepository.bulkSetLogStatus({ localIds: [localId], status: "UPLOAD_COMPLETE" });
  historyRepository.updateLogSet(completed_log);
  if (deleted_logs.length === 0) return;
  const deletedIds = deleted_logs.map((deleted) => deleted.id);
  // The files go before the records. If removing them fails, the records stay and still name those
  // logs.
  await historyService.removeSessionLogsAfterSync(deletedIds, []);
  historyRepository.bulkDeleteLogSet(deletedIds);
}

/** The program's own service keeps its copy on the same disk. Until there is room for it, the log waits. */
async function hasRoomForCopy(path: string): Promise<boolean> {
  if (findNamedService()) return true;
  // A file that does not exist counts as 0 bytes, so it is not held back here and uploadLog can
  // settle its status.
  const size = (await stat(path).catch(ignoreMissingFile))?.size ?? 0;
  return size < ALWAYS_WRITTEN_BYTES || hasRoomForLog(dirname(path), size);
}

/** A session that ended before its recording was kept has no file. */
function ignoreMissingFile(error: unknown): undefined {
  // Other errors, such as a denied access, are passed on and end the upload.
  if (!hasCode(error, "ENOENT", "ENOTDIR")) throw error;
}

/** A bookmark that was set before the service knew the log travels with the start. */
async function startUpload(
  { api, store: { historyRepository }, synchronization }: ApiFacade,
  profile: UserProfile,
  { local_id, encrypted_with }: History,
  body: Omit<LogRecord, "id" | "bookmark_comment">,
): Promise<LogRecord> {
  const localId = local_id!;
  const options = await synchronization.getSyncOptions(profile);
  // An entry with encrypted_with counts as shared, one without as personal. Without sync options
  // there is no cryptor: no comment is sent, and one in the answer is not read.
  const cryptor = options && new SyncOptionsCryptor(options, { encrypted_with, is_shared: !!encrypted_with });
  // Reads the repository afresh on each call, so that a second call can show what changed while
  // the request was under way.
  const findWaiting = () =>
    historyRepository
      .getUnsyncedBookmarks()
      .created.find(({ history_local_id, log_id }) => history_local_id === localId && !log_id);

  const waiting = findWaiting();
  const bookmark_comment = waiting && cryptor && orRaise(cryptor.encrypt(waiting.bookmark_comment));
  const log = await api.startLogUpload({ ...body, bookmark_comment });
  // True only if a comment was waiting before the request and is gone after it, that is, if it was
  // removed while the service was answering.
  const wasRemovedMeanwhile = waiting && !findWaiting();
  historyRepository.updateLogSet(log);

  // The service holds no comment for this log, so a local bookmark tied to it is dropped.
  if (typeof log.bookmark_comment !== "string") {
    historyRepository.deleteBookmarksByLogIds([log.id]);
    return log;
  }
  const comment = cryptor?.decrypt(log.bookmark_comment);
  // A comment that cannot be decrypted leaves the local bookmark as it is; the upload goes on all
  // the same.
  if (comment === undefined || CryptoError.is(comment)) return log;
  historyRepository.setBookmarkByHistoryLocalId(localId, comment, "SYNCHRONIZED");
  // The comment is stored first and then removed, so that the removal wins over the comment which
  // the answer has just brought back.
  if (wasRemovedMeanwhile) historyRepository.removeBookmarkByHistoryLocalId(localId);
  return log;
}
