import { sessionLogPath } from "#native/libvellmar/session-log-path.ts";
import type { SessionLogData } from "#shared/connecting/session-log-data.ts";
import { History, type HistoryFields } from "#shared/records/history.ts";
import type { HistoryPatch } from "#shared/state/entities.ts";
import type { LogFileStatuses } from "#shared/state/history.ts";
import type { UnsyncedBookmarks } from "./bookmarks.ts";
import { dbToEntity, entityToDB, type HistoryRecords } from "./history-converter.ts";
import type { HistoryRepository, UnsyncedHistory } from "./history-repository.ts";
import { type HistoryRow, sessionLogOf } from "./history-row.ts";
import type { LogSetRecord } from "./history-tables.ts";
import type { SessionLogCleaner } from "./session-log-cleaner.ts";

type UnsyncedHistories = UnsyncedHistory & {
  bookmarksForRequest: UnsyncedBookmarks["created"];
  deletedBookmarksForRequest: UnsyncedBookmarks["deleted"];
};

export interface SyncedLog {
  local_id: number;
  id: number;
  session_log_data: SessionLogData;
  logSet: LogSetRecord;
}

/** The connection history as the rest of the program sees it, with the files of its session logs. */
export class HistoryService {
  #repository: HistoryRepository;
  #cleaner: SessionLogCleaner;
  #records: HistoryRecords;
  /** By the entry's local id: the host that it names, and the local id that the windows were given for that host. */
  #publishedHosts = new Map<number, { host: HistoryRow["host"]; localId: number | null | undefined }>();

  constructor(repository: HistoryRepository, cleaner: SessionLogCleaner, records: HistoryRecords) {
    this.#repository = repository;
    this.#cleaner = cleaner;
    this.#records = records;
  }

  setHistory(history: HistoryFields, windowId?: number): History {
    const row = this.convertToDBHistory(history);
    const local_id = this.#repository.add({ ...row, window_id: windowId });
    return new History({ ...history, local_id });
  }

  getHistoryEntities(): History[] {
    return this.#toEntities(this.#repository.getAll());
  }

  /** What the windows have not been given yet. That includes an entry whose host has come or gone since. */
  takeChanges(what: "all" | "changes"): Omit<HistoryPatch, "deviceSet"> & { isWhole: boolean } {
    const findLocalId = (host: HistoryRow["host"]) => this.#records.host.getAsRepositoryID(host)?.local_id;
    const outdated = [...this.#publishedHosts].flatMap(([entry, { host, localId }]) =>
      findLocalId(host) === localId ? [] : entry,
    );
    const { rows, ...others } = this.#repository.changes.take(what === "all" ? what : outdated);
    if (others.isWhole) this.#publishedHosts.clear();
    for (const localId of rows.removed) this.#publishedHosts.delete(localId);
    for (const { local_id, host } of rows.changed) {
      if (host) this.#publishedHosts.set(local_id!, { host, localId: findLocalId(host) });
    }
    return { ...others, histories: { changed: this.#toEntities(rows.changed), removed: rows.removed } };
  }

  getHistoryEntitiesByLocalIds(localIds: readonly number[]): History[] {
    return this.#toEntities(this.#repository.getByLocalIds(localIds));
  }

  getLogsToUpload(): History[] {
    return this.#toEntities(this.#repository.getLogsToUpload());
  }

  /** Resolves to undefined if the history cannot be read, in which case nothing is sent. */
  getUnsyncedDBHistories(): UnsyncedHistories | undefined {
    try {
      const [histories, bookmarks] = [
        this.#repository.getUnsynced(),
        this.#repository.getUnsyncedBookmarks(),
      ];
      return {
        ...histories,
        bookmarksForRequest: bookmarks.created,
        deletedBookmarksForRequest: bookmarks.deleted,
      };
    } catch {
      return undefined;
    }
  }

  getSyncedLogs(localIds?: readonly number[]): SyncedLog[] {
    const { histories, logMap } = this.#repository.getSyncedLogs(localIds);
    return histories.flatMap((row) => {
      const { local_id, id } = row;
      const session_log_data = sessionLogOf(row);
      const logSet = id && logMap.get(id);
      return local_id && id && session_log_data && logSet ? [{ local_id, id, session_log_data, logSet }] : [];
    });
  }

  getLogFileStatuses(): LogFileStatuses {
    const recorded = [...this.#repository.changes.getRecorded()];
    return Object.fromEntries(
      recorded.map(([localId, isRecorded]) => [localId, isRecorded ? "available" : "not available"]),
    );
  }

  async removeSessionLogsAfterSync(logIds: readonly number[], historyIds: readonly number[]): Promise<void> {
    const names = await Promise.all([
      this.#repository.getSessionLogsByLogsetIds(logIds),
      this.#repository.getSessionLogsByIds(historyIds),
    ]);
    await this.#cleaner.cleanSessionLogs(new Set(names.flat()));
  }

  /** Logs that are still being recorded are kept. */
  async removeSessionLogsByLocalIds(localIds: readonly number[]): Promise<void> {
    const rows = this.#repository.getByLocalIds(localIds).filter(({ active }) => !active);
    const ended = rows.map(({ local_id }) => local_id!);
    const names = this.#repository.getSessionLogsByLocalIds(ended);
    await this.#cleaner.cleanSessionLogs(new Set(names));
    this.#repository.removeSessionLogDataFromHistory({ localIds: ended });
  }

  /** Deletes local recordings that the server has, since they can be downloaded again. */
  async cleanUpSessionLogFilesLocally(): Promise<void> {
    const { histories } = this.#repository.getSyncedLogs();
    const names = this.#repository.getSessionLogsByLocalIds(histories.map(({ local_id }) => local_id!));
    await this.#cleaner.cleanSessionLogs(new Set(names));
  }

  async clearAllDBHistories(): Promise<void> {
    // Read first: once the rows are gone, there is no way to tell which files are still being written.
    const open = this.#openLogNames();
    this.#repository.clearAll();
    await this.#cleaner.cleanSessionLogsDirectory(open);
  }

  async cleanUpSessionLogsDirectory(): Promise<void> {
    await this.#cleaner.cleanSessionLogsDirectory();
  }

  async getSessionLogsFolderSize(): Promise<number> {
    return this.#cleaner.getSessionLogsFolderSize();
  }

  /** Throws for a name that points outside the folder. */
  sessionLogPath(name: string): string {
    return sessionLogPath(name, this.#cleaner.logsDirectory);
  }

  /** False for an entry whose log bears the name of another one that exists only here. */
  ownsSessionLog(localId: number): boolean {
    return this.#repository.getSessionLogsByLocalIds([localId]).length > 0;
  }

  async validateSessionLogFileExists(name: string): Promise<void> {
    await this.#cleaner.validateSessionLogFileExists(name);
  }

  convertToDBHistory(history: HistoryFields): HistoryRow {
    return entityToDB(history instanceof History ? history : new History(history), this.#records);
  }

  #openLogNames(): Set<string> {
    return new Set(this.#repository.hasCryptor ? this.#repository.getSessionLogsOfActiveHistory() : []);
  }

  #toEntities(rows: readonly HistoryRow[]): History[] {
    return rows.map((row) => dbToEntity(row, this.#records));
  }
}
