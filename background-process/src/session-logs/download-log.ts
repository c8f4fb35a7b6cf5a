import { mkdir, open, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { measure, readInPieces } from "#shared/node/read-in-pieces.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { isSuccess } from "../api/send-request.ts";
import type { HistoryService, SyncedLog } from "../history/history-service.ts";
import { UNFINISHED_DOWNLOAD_SUFFIX } from "../history/session-log-cleaner.ts";

/** The download address was given, but the store has not answered it with the log. */
export class DownloadRefusedError extends Error {
  override name = "DownloadRefusedError";
}

export function requireSyncedLog(history: HistoryService, localId: number): SyncedLog {
  const [log] = history.getSyncedLogs([localId]);
  if (!log) throw new Error("Log not available for download");
  return log;
}

/** Whether the file on this device is not what the service has. A recording that was not sent yet is never damaged. */
export async function isDamaged(history: HistoryService, localId: number): Promise<boolean> {
  const [log] = history.getSyncedLogs([localId]);
  if (!log || !history.ownsSessionLog(localId)) return false;
  return !fits(log, await measure(readInPieces([history.sessionLogPath(log.session_log_data.name)])));
}

const fits = ({ logSet }: SyncedLog, { size, checksum }: Awaited<ReturnType<typeof measure>>): boolean =>
  size === logSet.size_in_bytes && checksum === logSet.checksum;

/** Fetches the log of a history entry and resolves to its file name. Only the whole, checked log gets that name. */
export async function downloadLog({ api, store }: ApiFacade, localId: number): Promise<string> {
  const log = requireSyncedLog(store.historyService, localId);
  const { session_log_data, logSet } = log;
  const path = store.historyService.sessionLogPath(session_log_data.name);
  const unfinished = path + UNFINISHED_DOWNLOAD_SUFFIX;
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });

  const { url } = await api.getLogDownloadUrl(logSet.id);
  const response = await api.openPresigned({ url, method: "GET", headers: {} });
  try {
    if (!isSuccess(response.statusCode)) throw new DownloadRefusedError(response.statusMessage);
    if (!fits(log, await save(response, unfinished))) {
      throw new Error("The downloaded log does not fit its size and checksum.");
    }
    // The log may have been deleted meanwhile, and nothing would remove the file then.
    requireSyncedLog(store.historyService, localId);
    await rename(unfinished, path);
    return session_log_data.name;
  } finally {
    response.destroy();
    await rm(unfinished, { force: true });
  }
}

async function save(pieces: AsyncIterable<Buffer>, path: string) {
  await using file = await open(path, "w", 0o600);
  const measured = await measure(pieces, (piece) => file.writeFile(piece));
  await file.datasync();
  return measured;
}
