import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import type { Bookmarks, ReadableBookmark } from "./bookmarks.ts";
import type { HistoryRow, StoredHistoryRow } from "./history-row.ts";
import type { HistoryTables, HostInteraction, LogSetRecord } from "./history-tables.ts";
import { syncedLogStatus } from "./log-status.ts";

/** Stored with every response. A lower or missing number makes the server send everything again. */
export const SYNC_VERSION = 1;

/** The server's decrypted response in one exchange. */
export interface HistorySyncResult {
  created: HistoryRow[];
  /** Server ids of history rows. */
  deleted: number[];
  hostInteractions: HostInteraction[];
  logSet: LogSetRecord[];
  deletedLogSet: number[];
  deviceSet: { id: number }[];
  revision?: unknown;
  bookmarks: ReadableBookmark[];
  /** Logs that have no comment. */
  deletedBookmarks: number[];
}

interface RowTools {
  encrypt(row: HistoryRow): StoredHistoryRow;
  removeLogData(rows: readonly StoredHistoryRow[]): void;
}

/** Writes the response to the tables in one transaction. */
export function saveSyncResult(
  result: HistorySyncResult & { syncVersionUpgrade: boolean },
  { activities, hostInteractions, syncState, logSet, deviceSet }: HistoryTables,
  bookmarks: Bookmarks,
  { encrypt, removeLogData }: RowTools,
): void {
  // The server resends everything. Unsent and open rows are kept, because they have no other copy.
  if (result.syncVersionUpgrade) deleteRows(activities.getAll().filter(({ id, active }) => id && !active));
  const deletedRows = activities.where("id", result.deleted);
  const theirLogIds = logSet.where("history_connection", result.deleted).map(({ id }) => id);
  deleteRows(deletedRows);
  logSet.delete(theirLogIds);
  bookmarks.forget(
    theirLogIds,
    deletedRows.map(({ local_id }) => local_id!),
  );

  const formerLogs = logSet.getMany(result.deletedLogSet);
  removeLogData(
    activities.where(
      "id",
      formerLogs.map((log) => log.history_connection),
    ),
  );
  logSet.delete(result.deletedLogSet);
  logSet.putAll(result.logSet);

  for (const row of result.created) saveRow(row);
  const named = new Set([
    ...result.logSet.map((log) => log.history_connection),
    ...result.created.map(({ id }) => id!),
  ]);
  const logs = new Map(logSet.where("history_connection", named).map((log) => [log.history_connection, log]));
  activities.putAll(
    activities.where("id", new Set(logs.keys())).map((row) => ({
      ...row,
      log_status: syncedLogStatus(row),
      disconnected_at: row.disconnected_at ?? endOf(logs.get(row.id!)!),
    })),
  );

  hostInteractions.putAll(result.hostInteractions);
  deviceSet.putAll(result.deviceSet);
  bookmarks.nameLogs();
  bookmarks.setAll(result.bookmarks, "SYNCHRONIZED");
  bookmarks.deleteByLogIds(result.deletedBookmarks);

  const [state] = syncState.getAll();
  syncState.put({
    id: "history",
    lastSyncVersion: SYNC_VERSION,
    revision: result.revision ?? state?.revision,
  });

  function deleteRows(rows: readonly StoredHistoryRow[]): void {
    activities.delete(rows.map(({ local_id }) => local_id!));
  }

  function saveRow({ local_id, ...received }: HistoryRow): void {
    const own = local_id ? activities.get(local_id) : undefined;
    // Local ids are not unique: they may come from another device or from an erased database.
    if (own && !own.id && own.timestamp === received.timestamp) {
      const { id, updated_at, created_at, encrypted_with, device, actor_id } = received;
      activities.put({
        ...own,
        id,
        updated_at,
        created_at,
        encrypted_with,
        device,
        actor_id,
        status: "SYNCHRONIZED",
      });
    } else if (activities.where("id", [received.id!]).length === 0) {
      activities.put(encrypt({ ...received, active: false, log_status: "UNKNOWN", status: "SYNCHRONIZED" }));
    }
  }
}

/** Only its log tells when a session of another device has ended. */
function endOf({ disconnected_at }: LogSetRecord): number | null {
  return (typeof disconnected_at === "string" && parseBackendTimeFormat(disconnected_at).getTime()) || null;
}
