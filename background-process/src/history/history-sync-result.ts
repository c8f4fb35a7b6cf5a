import { deepEqual } from "#shared/deep-equal.ts";
import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import type { Bookmarks, ReadableBookmark } from "./bookmarks.ts";
import { historyCommandSchema } from "./history-command-schema.ts";
import { type HistoryRow, isMadeHere, isSentAnew, type StoredHistoryRow, toUnsent } from "./history-row.ts";
import type { HistoryTables, HostInteraction, LogSetRecord } from "./history-tables.ts";
import type { ReceivedHistoryItem } from "./history-wire.ts";
import { syncedLogStatus } from "./log-status.ts";

/** Stored with every response. A lower or missing number makes the server send everything again. */
export const SYNC_VERSION = 1;

/** The server's decrypted response in one exchange. */
export interface HistorySyncResult {
  created: HistoryRow[];
  /** All entries in the response by their ids, also the unreadable ones. */
  named: ReadonlyMap<number, ReceivedHistoryItem>;
  /** After the server was put back to an older state. What the response lacks is lost there. */
  isWhole: boolean;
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
  decrypt(row: StoredHistoryRow): HistoryRow | null;
  removeLogData(rows: readonly StoredHistoryRow[]): void;
}

/** Writes the response to the tables in one transaction. */
export function saveSyncResult(
  result: HistorySyncResult & { syncVersionUpgrade: boolean },
  { activities, hostInteractions, syncState, logSet, deviceSet, bookmarks: comments }: HistoryTables,
  bookmarks: Bookmarks,
  { encrypt, decrypt, removeLogData }: RowTools,
): void {
  // The server resends everything. Unsent and open rows are kept, because they have no other copy.
  if (result.syncVersionUpgrade) deleteRows(activities.getAll().filter(({ id, active }) => id && !active));
  deleteEntries(result.deleted);

  const formerLogs = logSet.getMany(result.deletedLogSet);
  removeLogData(
    activities.where(
      "id",
      formerLogs.map((log) => log.history_connection),
    ),
  );
  logSet.delete(result.deletedLogSet);

  takeBack(findLost());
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

  function deleteEntries(ids: readonly number[]): void {
    const rows = activities.where("id", ids);
    const theirLogIds = logSet.where("history_connection", ids).map(({ id }) => id);
    deleteRows(rows);
    logSet.delete(theirLogIds);
    bookmarks.forget(
      theirLogIds,
      rows.map(({ local_id }) => local_id!),
    );
  }

  /**
   * A server that was put back from a backup has lost what has come since. It may have given an entry's id to another
   * one, or a whole response lacks the entry or its log.
   */
  function findLost(): StoredHistoryRow[] {
    const { named, isWhole } = result;
    const kept = new Set(result.logSet.map((log) => log.history_connection));
    const logs = isWhole ? logSet.getAll().map((log) => log.history_connection) : [];
    const withoutLog = new Set(logs.filter((id) => !kept.has(id)));
    const rows = isWhole ? activities.getAll().filter(({ id }) => id) : activities.where("id", named.keys());
    return rows.filter((row) => !isNamed(row) || withoutLog.has(row.id!));
  }

  /** Whether the response names this entry, and not another one with its id. */
  function isNamed({ id, timestamp }: StoredHistoryRow): boolean {
    const item = result.named.get(id!);
    return item?.timestamp === timestamp && !findUnsent(item);
  }

  /**
   * This device sends its own entries again. Those of others come again from their devices. A device that the server
   * has lost, too, has another id by now.
   */
  function takeBack(lost: readonly StoredHistoryRow[]): void {
    if (lost.length === 0) return;
    const thisDevice = result.deviceSet.find((device) => Object(device).is_current)?.id;
    const own = lost.filter(
      (row) => isMadeHere(row) || (Object(row.device).id === thisDevice && !isNamed(row)),
    );
    const unsentComments = bookmarks.toUnsent(own);
    deleteEntries(lost.map(({ id }) => id!));
    activities.putAll(own.map(toUnsent));
    comments.putAll(unsentComments);
  }

  /** Local ids are not unique: they may come from another device or from an erased database. */
  function findUnsent({ local_id, timestamp }: Pick<ReceivedHistoryItem, "local_id" | "timestamp">) {
    const own = local_id ? activities.get(local_id) : undefined;
    return own && !own.id && own.timestamp === timestamp ? own : undefined;
  }

  /** After an account reset, another device of the user may have sent the same entry before this one. */
  function findSentElsewhere({ timestamp, connected_at, encrypted_with, command }: HistoryRow) {
    if (encrypted_with) return undefined;
    return activities.where("connected_at", [connected_at!]).find((row) => {
      if (!isSentAnew(row) || row.timestamp !== timestamp) return false;
      const own = decrypt(row);
      return own !== null && deepEqual(historyCommandSchema.parse(own.command), command);
    });
  }

  function saveRow(row: HistoryRow): void {
    const { local_id: _, ...received } = row;
    const isStored = activities.where("id", [received.id!]).length > 0;
    const own = findUnsent(row) ?? (isStored ? undefined : findSentElsewhere(row));
    if (own) {
      const { id, updated_at, created_at, encrypted_with, device, actor_id } = received;
      // Another device has sent the log. Its comment is the newer one, but only the maker surely has the whole recording.
      const [log] = logSet.where("history_connection", [id!]);
      if (typeof log?.bookmark_comment === "string") bookmarks.forget([], [own.local_id!]);
      activities.put({
        ...own,
        id,
        updated_at,
        created_at,
        encrypted_with,
        device,
        actor_id,
        status: "SYNCHRONIZED",
        ...(log && !isMadeHere(own) && { log_status: "LOG_SYNCHRONIZED" }),
      });
    } else if (!isStored) {
      activities.put(encrypt({ ...received, active: false, log_status: "UNKNOWN", status: "SYNCHRONIZED" }));
    }
  }
}

/** Only its log tells when a session of another device has ended. */
function endOf({ disconnected_at }: LogSetRecord): number | null {
  return (typeof disconnected_at === "string" && parseBackendTimeFormat(disconnected_at).getTime()) || null;
}
