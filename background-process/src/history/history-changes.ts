import { isRecordingStatus } from "#shared/records/statuses.ts";
import type { ListPatch } from "#shared/state/entities.ts";
import type { WrittenKeys } from "../storage/database/written-keys.ts";
import type { HistoryRow, StoredHistoryRow } from "./history-row.ts";
import type { HistoryRowCryptor } from "./history-row-cryptor.ts";
import type { HistoryTables, LogSetRecord } from "./history-tables.ts";

interface ChangedHistory {
  /** Then the lists hold everything, and nothing is named as removed. */
  isWhole: boolean;
  rows: ListPatch<HistoryRow>;
  logSet: ListPatch<LogSetRecord>;
}

/** Follows the writes to the history, so that what is asked after every sync decrypts only the rows that changed. */
export class HistoryChanges {
  readonly #tables: HistoryTables;
  readonly #cryptor: HistoryRowCryptor;
  readonly #unpublishedRows: WrittenKeys<number>;
  readonly #unpublishedLogs: WrittenKeys<number>;
  readonly #uncheckedRows: WrittenKeys<number>;
  readonly #recorded = new Map<number, boolean>();

  constructor(tables: HistoryTables, cryptor: HistoryRowCryptor) {
    this.#tables = tables;
    this.#cryptor = cryptor;
    this.#unpublishedRows = tables.activities.followWrites();
    this.#unpublishedLogs = tables.logSet.followWrites();
    this.#uncheckedRows = tables.activities.followWrites();
  }

  /** Counts every row as changed. */
  reset(): void {
    this.#unpublishedRows.addAll();
    this.#uncheckedRows.addAll();
  }

  /** What has been written since the last call, together with the rows of `alsoRows`. */
  take(alsoRows: readonly number[] | "all"): ChangedHistory {
    const { activities, logSet } = this.#tables;
    const [written, logIds] = [this.#unpublishedRows.take(), this.#unpublishedLogs.take()];
    if (alsoRows === "all" || written === "all" || logIds === "all") {
      return {
        isWhole: true,
        rows: { changed: this.#cryptor.decryptAll(activities.getAll()), removed: [] },
        logSet: { changed: logSet.getAll(), removed: [] },
      };
    }
    const localIds = [...written, ...alsoRows];
    return {
      isWhole: false,
      rows: toPatch(localIds, this.#cryptor.decryptAll(activities.getMany(localIds)), "local_id"),
      logSet: toPatch(logIds, logSet.getMany(logIds), "id"),
    };
  }

  /** The local ids of all rows, and whether each has a recording that can be replayed. */
  getRecorded(): ReadonlyMap<number, boolean> {
    const { activities } = this.#tables;
    const localIds = this.#uncheckedRows.take();
    if (localIds === "all") this.#recorded.clear();
    else for (const localId of localIds) this.#recorded.delete(localId);
    for (const row of localIds === "all" ? activities.getAll() : activities.getMany(localIds)) {
      this.#recorded.set(row.local_id!, this.#isRecorded(row));
    }
    return this.#recorded;
  }

  #isRecorded(row: StoredHistoryRow): boolean {
    if (!isRecordingStatus(row.log_status)) return false;
    // Only the rows of other devices have to be decrypted to tell.
    return Boolean(row.session_log_data ?? this.#cryptor.decrypt(row)?.command.session_log_data);
  }
}

function toPatch<Kind>(written: readonly number[], changed: Kind[], key: keyof Kind): ListPatch<Kind> {
  const found = new Set<unknown>(changed.map((each) => each[key]));
  return { changed, removed: written.filter((each) => !found.has(each)) };
}
