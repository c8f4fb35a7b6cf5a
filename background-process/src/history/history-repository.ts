import { invariant } from "#shared/invariant.ts";
import type { SessionLogStatus } from "#shared/records/statuses.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import type { Database } from "../storage/database/database.ts";
import type { Reference } from "../storage/relations/reference.ts";
import { Bookmarks, type ReadableBookmark, type UnsyncedBookmarks } from "./bookmarks.ts";
import { HistoryChanges } from "./history-changes.ts";
import { type HistoryRow, isMadeHere, type StoredHistoryRow, sessionLogOf, toUnsent } from "./history-row.ts";
import { HistoryRowCryptor } from "./history-row-cryptor.ts";
import { type HistorySyncResult, SYNC_VERSION, saveSyncResult } from "./history-sync-result.ts";
import { type Bookmark, type HistoryTables, type LogSetRecord, openHistoryTables } from "./history-tables.ts";
import { InteractionDates } from "./interaction-dates.ts";
import { closedLogStatus } from "./log-status.ts";

/** The changes that have yet to be sent. */
export interface UnsyncedHistory {
  created: HistoryRow[];
  /** Server ids. */
  deleted: number[];
  historyLastId?: number;
  syncVersionUpgrade: boolean;
  revision?: unknown;
}

/** All connections, with their session logs and the comments on them, in tables of their own. */
export class HistoryRepository {
  #database: Database;
  #rows = new HistoryRowCryptor();
  #opened: { tables: HistoryTables; bookmarks: Bookmarks; changes: HistoryChanges } | undefined;
  /** Loaded on first use, then kept up to date. */
  #dates: InteractionDates | undefined;
  #pfInteractionsMap = new Map<number, Date>();
  /** By window id: the local ids of the entries that its page has made. */
  #byWindow = new Map<number, number[]>();

  constructor(database: Database) {
    this.#database = database;
  }

  get #tables(): HistoryTables {
    invariant(this.#opened);
    return this.#opened.tables;
  }

  get #bookmarks(): Bookmarks {
    invariant(this.#opened);
    return this.#opened.bookmarks;
  }

  get changes(): HistoryChanges {
    invariant(this.#opened);
    return this.#opened.changes;
  }

  init(): void {
    const tables = openHistoryTables(this.#database);
    this.#opened = {
      tables,
      bookmarks: new Bookmarks(tables),
      changes: new HistoryChanges(tables, this.#rows),
    };
    this.#dates = undefined;
  }

  get hasCryptor(): boolean {
    return this.#rows.cryptor !== undefined;
  }

  /** With `reEncrypt`, the stored rows are re-encrypted with the new cryptor. */
  setCryptor(cryptor: Cryptor, reEncrypt = false): void {
    const former = this.#rows.cryptor;
    if (reEncrypt && former) {
      const rows = this.#tables.activities.getAll();
      this.#tables.activities.putAll(rows.map((row) => this.#rows.reEncrypt(row, cryptor)));
    }
    this.#database.onRollback(() => {
      this.#rows.cryptor = former;
    });
    this.#rows.cryptor = cryptor;
    this.#opened?.changes.reset();
  }

  /** The new row's local id. */
  add({ local_id: _, id: __, ...row }: HistoryRow): number {
    const stored = this.#tables.activities.put({ ...this.#rows.encrypt(row), status: "CREATE_FAILED" });
    this.#dates?.addHistory(stored);
    this.#noteWindow(stored);
    return stored.local_id!;
  }

  getAll(): HistoryRow[] {
    return this.#rows.decryptAll(this.#tables.activities.getAll());
  }

  getByLocalIds(localIds: readonly number[]): HistoryRow[] {
    return this.#rows.decryptAll(this.#tables.activities.getMany(localIds));
  }

  /** Null stands for the personal vault. */
  getHistoriesByVaultId(vaultKeyId: number | null): HistoryRow[] {
    const rows = this.#tables.activities.getAll();
    return this.#rows.decryptAll(rows.filter(({ encrypted_with = null }) => encrypted_with === vaultKeyId));
  }

  getLogSet(): LogSetRecord[] {
    return this.#tables.logSet.getAll();
  }

  getDeviceSet(): { id: number }[] {
    return this.#tables.deviceSet.getAll();
  }

  clearAll(): void {
    this.#database.transaction(() => {
      for (const table of Object.values(this.#tables)) table.clear();
    });
    this.#pfInteractionsMap.clear();
    this.#dates = undefined;
  }

  /**
   * Makes the personal entries new ones, which no account knows yet. Recordings that are still here are sent anew. A
   * team that the user has owned has ended for them, and what they did in its vaults on this device becomes personal.
   */
  startAnew(ownedTeam: boolean): void {
    const { activities, ...others } = this.#tables;
    this.#database.transaction(() => {
      const rows = activities.getAll().filter(({ status }) => status !== "DELETE_FAILED");
      const own = rows.filter((row) => !row.encrypted_with || (ownedTeam && isMadeHere(row)));
      const comments = this.#bookmarks.toUnsent(own);
      activities.clear();
      for (const table of Object.values(others)) table.clear();
      others.bookmarks.putAll(comments);
      activities.putAll(own.map((row) => ({ ...toUnsent(row), encrypted_with: null })));
    });
    this.#dates = undefined;
    this.changes.reset();
  }

  getHostInteraction(host: Reference): Date | null {
    this.#dates ??= this.#readDates();
    return this.#dates.get(host);
  }

  deleteHostInteractions(hostIds: readonly number[]): void {
    this.#tables.hostInteractions.delete(hostIds);
    this.#dates = undefined;
  }

  getPfInteraction(ruleLocalId: number): Date | null {
    return this.#pfInteractionsMap.get(ruleLocalId) ?? null;
  }

  setPfInteraction(ruleLocalId: number, date: Date): void {
    this.#pfInteractionsMap.set(ruleLocalId, date);
  }

  deletePfInteraction(ruleLocalId: number): void {
    this.#pfInteractionsMap.delete(ruleLocalId);
  }

  /**
   * Closes the entries that an earlier run left open. Call it only at program start: a restarted background process
   * must not close entries that the windows are still recording.
   */
  deactivateAllHistoryElements(): void {
    this.#change(this.#tables.activities.getAll().filter(isOpen), (row) => ({
      ...ended(row),
      log_status: closedLogStatus(row),
    }));
  }

  /** Takes over the open entries of a background process that has died while the windows went on. */
  adoptOpenHistoryElements(): void {
    for (const row of this.#tables.activities.getAll().filter(isOpen)) this.#noteWindow(row);
  }

  /** The entries that the sessions of a window's page have made. The next page of that window starts afresh. */
  takeLocalIdsOfWindow(windowId: number): number[] {
    const localIds = this.#byWindow.get(windowId) ?? [];
    this.#byWindow.delete(windowId);
    return localIds;
  }

  #noteWindow({ window_id, local_id }: StoredHistoryRow): void {
    if (window_id !== undefined)
      this.#byWindow.set(window_id, [...(this.#byWindow.get(window_id) ?? []), local_id!]);
  }

  /** Without `prepareLog`, the log's writer reports later that the log is finished. */
  deactivateHistoryElement({ localIds, prepareLog }: { localIds: readonly number[]; prepareLog: boolean }) {
    this.#change(this.#tables.activities.getMany(localIds), (row) => ({
      ...ended(row),
      log_status: prepareLog || row.log_status !== "WRITING" ? closedLogStatus(row) : "WRITING",
    }));
  }

  startSessionLogWriting(localIds: readonly number[]): void {
    this.#change(this.#tables.activities.getMany(localIds), () => ({ log_status: "WRITING" }));
  }

  sessionLogFinishedWriting(localIds: readonly number[]): void {
    const written = this.#tables.activities
      .getMany(localIds)
      .filter(({ log_status }) => log_status === "WRITING");
    this.#change(written, (row) => ({ log_status: closedLogStatus(row) }));
  }

  /** The file names of session logs that may still be written. */
  getSessionLogsOfActiveHistory(): string[] {
    return this.#logNames(this.#tables.activities.getAll().filter(({ active }) => active));
  }

  getSessionLogsByLocalIds(localIds: readonly number[]): string[] {
    return this.#logNames(this.#tables.activities.getMany(localIds));
  }

  getSessionLogsByIds(ids: readonly number[]): string[] {
    return this.#logNames(this.#tables.activities.where("id", ids));
  }

  getSessionLogsByLogsetIds(logIds: readonly number[]): string[] {
    return this.getSessionLogsByIds(this.#tables.logSet.getMany(logIds).map((log) => log.history_connection));
  }

  /** Ended connections whose recording the server does not have yet, also those that a killed process was sending. */
  getLogsToUpload(): HistoryRow[] {
    const waiting = this.#tables.activities.where("log_status", ["UPLOAD_FAILED", "UPLOADING"]);
    return this.#rows.decryptAll(waiting.filter(({ active, id }) => !active && id)).filter(sessionLogOf);
  }

  /** The recordings that the server does not have in full, also those that are still being written. */
  countUnsentLogs(): number {
    const waiting = this.#tables.activities.where("log_status", ["UPLOAD_FAILED", "UPLOADING", "WRITING"]);
    return this.#rows.decryptAll(waiting).filter(sessionLogOf).length;
  }

  /** Whether a session has not ended yet, or its recording is still being written. */
  hasOpenSessions(): boolean {
    return this.#tables.activities
      .getAll()
      .some(({ active, log_status }) => active || log_status === "WRITING");
  }

  /** Ended connections whose recording is on the server, all or those given, with the server's log records. */
  getSyncedLogs(localIds?: readonly number[]): {
    histories: HistoryRow[];
    logMap: Map<number, LogSetRecord>;
  } {
    const { activities, logSet } = this.#tables;
    const statuses: (SessionLogStatus | undefined)[] = ["LOG_SYNCHRONIZED", "UPLOAD_COMPLETE"];
    const uploaded = localIds
      ? activities.getMany(localIds).filter(({ log_status }) => statuses.includes(log_status))
      : activities.where("log_status", statuses as string[]);
    const histories = this.#rows.decryptAll(uploaded.filter(({ active }) => !active));
    const logs = logSet.where("history_connection", idsOf(histories));
    return { histories, logMap: new Map(logs.map((log) => [log.history_connection, log])) };
  }

  bulkSetLogStatus({
    localIds,
    status,
    fromStatus,
  }: {
    localIds: readonly number[];
    status: SessionLogStatus;
    fromStatus?: SessionLogStatus;
  }): void {
    const rows = this.#tables.activities.getMany(localIds);
    const matching = fromStatus ? rows.filter(({ log_status }) => log_status === fromStatus) : rows;
    this.#change(matching, () => ({ log_status: status }));
  }

  updateLogSet(log: LogSetRecord): void {
    this.#database.transaction(() => {
      this.#tables.logSet.put(log);
      this.#bookmarks.nameLogs();
    });
  }

  bulkDeleteLogSet(logIds: readonly number[]): void {
    this.#tables.logSet.delete(logIds);
  }

  /** Recordings of open connections stay. */
  removeSessionLogDataFromHistory({
    localIds,
    ids,
  }: {
    localIds?: readonly number[];
    ids?: readonly number[];
  }) {
    const { activities } = this.#tables;
    this.#removeLogData(localIds ? activities.getMany(localIds) : activities.where("id", ids ?? []));
  }

  /** The comments by the local ids of the history rows. */
  getBookmarksMap(): Map<number, string> {
    const bookmarks = this.#bookmarks.getShown();
    const localIds = this.resolveBatchHistoryLocalIdsByLogIds(
      bookmarks.flatMap(({ history_local_id, log_id }) => (history_local_id ? [] : (log_id ?? []))),
    );
    const comments = new Map<number, string>();
    for (const { history_local_id, log_id, bookmark_comment } of bookmarks) {
      const localId = history_local_id ?? localIds.get(log_id!);
      if (localId) comments.set(localId, bookmark_comment);
    }
    return comments;
  }

  bulkSetBookmarks(
    bookmarks: readonly ReadableBookmark[],
    status: Bookmark["status"] = "SYNCHRONIZED",
  ): void {
    if (bookmarks.length === 0) return;
    this.#database.transaction(() => this.#bookmarks.setAll(bookmarks, status));
  }

  setBookmarkByHistoryLocalId(
    historyLocalId: number,
    comment: string,
    status: Bookmark["status"] = "UPDATE_FAILED",
  ): void {
    this.#bookmarks.setForHistory(historyLocalId, comment, status);
  }

  removeBookmarkByHistoryLocalId(historyLocalId: number): void {
    this.#bookmarks.removeFromHistory(historyLocalId);
  }

  deleteBookmarksByLogIds(logIds: readonly number[]): void {
    this.#bookmarks.deleteByLogIds(logIds);
  }

  forgetBookmarks(logIds: readonly number[]): void {
    this.#bookmarks.forget(logIds);
  }

  getUnsyncedBookmarks(): UnsyncedBookmarks {
    return this.#bookmarks.getUnsynced();
  }

  resolveBatchHistoryLocalIdsByLogIds(logIds: readonly number[]): Map<number, number> {
    return this.#mapLogs(logIds, ({ local_id }) => local_id!);
  }

  /** The keys of the vaults that the logs' connections belong to; null for the personal one. */
  getVaultInfoForLogIds(logIds: readonly number[]): Map<number, number | null> {
    return this.#mapLogs(logIds, ({ encrypted_with }) => encrypted_with ?? null);
  }

  getVaultInfoForHistoryConnectionIds(ids: readonly number[]): Map<number, number | null> {
    const rows = this.#tables.activities.where("id", ids);
    return new Map(rows.map(({ id, encrypted_with }) => [id!, encrypted_with ?? null]));
  }

  getUnsynced(): UnsyncedHistory {
    const { activities, syncState } = this.#tables;
    const [{ lastSyncVersion = 0, revision = undefined } = {}] = syncState.getAll();
    const syncVersionUpgrade = lastSyncVersion < SYNC_VERSION;
    const historyLastId = activities.greatest("id") as number | null;
    return {
      created: this.#rows.decryptAll(activities.where("status", ["CREATE_FAILED"])),
      deleted: idsOf(activities.where("status", ["DELETE_FAILED"])),
      ...(!syncVersionUpgrade && historyLastId !== null && { historyLastId }),
      syncVersionUpgrade,
      revision,
    };
  }

  /** Rows that the server will never accept stay on this device and are not sent again. */
  markCreateFailedAsUpdateFailedByLocalIds(localIds: readonly number[]): void {
    const rows = this.#tables.activities.getMany(localIds).filter(({ status }) => status === "CREATE_FAILED");
    this.#change(rows, () => ({ status: "UPDATE_FAILED" }));
  }

  gotSynced(result: HistorySyncResult & { syncVersionUpgrade: boolean }): void {
    this.#database.transaction(() => {
      saveSyncResult(result, this.#tables, this.#bookmarks, {
        encrypt: (row) => this.#rows.encrypt(row),
        decrypt: (row) => this.#rows.decrypt(row),
        removeLogData: (rows) => this.#removeLogData(rows),
      });
    });
    if (result.syncVersionUpgrade || result.deleted.length > 0) this.#dates = undefined;
    for (const row of result.created) this.#dates?.addHistory(row);
    for (const interaction of result.hostInteractions) this.#dates?.addHostInteraction(interaction);
  }

  #readDates(): InteractionDates {
    const dates = new InteractionDates();
    for (const row of this.#tables.activities.getAll()) dates.addHistory(row);
    for (const interaction of this.#tables.hostInteractions.getAll()) dates.addHostInteraction(interaction);
    return dates;
  }

  #change(
    rows: readonly StoredHistoryRow[],
    change: (row: StoredHistoryRow) => Partial<StoredHistoryRow>,
  ): void {
    this.#tables.activities.putAll(rows.map((row) => ({ ...row, ...change(row) })));
  }

  /** The log's name is stored both in the row and in its encrypted part. */
  #removeLogData(rows: readonly StoredHistoryRow[]): void {
    const { activities, logSet } = this.#tables;
    const changed = this.#rows.decryptAll(
      rows.filter(({ active, status }) => !active && status !== "DELETE_FAILED"),
    );
    this.#database.transaction(() => {
      for (const { session_log_data: _, command, ...row } of changed) {
        const { session_log_data: __, ...details } = command;
        activities.put(this.#rows.encrypt({ ...row, command: details }));
      }
      const logIds = logSet.where("history_connection", idsOf(changed)).map(({ id }) => id);
      logSet.delete(logIds);
      this.#bookmarks.forget(logIds);
    });
  }

  /** A teammate can give their own entry the file name of a recording that this device has yet to upload. */
  #logNames(rows: readonly StoredHistoryRow[]): string[] {
    if (rows.length === 0) return [];
    const asked = new Set(rows.map(({ local_id }) => local_id));
    const namesOf = (rows: readonly StoredHistoryRow[]) =>
      this.#rows.decryptAll(rows).flatMap((row) => sessionLogOf(row)?.name ?? []);
    const unsent = this.#tables.activities.where("log_status", ["WRITING", "UPLOAD_FAILED", "UPLOADING"]);
    const taken = new Set(namesOf(unsent.filter(({ local_id }) => !asked.has(local_id))));
    return namesOf(rows).filter((name) => !taken.has(name));
  }

  /** Maps each log id to a value from its connection's row. Logs of unknown connections are left out. */
  #mapLogs<Value>(logIds: readonly number[], map: (row: StoredHistoryRow) => Value): Map<number, Value> {
    const { activities, logSet } = this.#tables;
    const logs = logSet.getMany(logIds);
    const connectionIds = logs.map(({ history_connection }) => history_connection);
    const rows = new Map(activities.where("id", connectionIds).map((row) => [row.id, row]));
    return new Map(
      logs.flatMap(({ id, history_connection }) => {
        const row = rows.get(history_connection);
        return row ? [[id, map(row)] as const] : [];
      }),
    );
  }
}

function isOpen({ active, log_status }: StoredHistoryRow): boolean {
  return Boolean(active) || log_status === "UPLOADING" || log_status === "WRITING";
}

function ended({ active, disconnected_at }: StoredHistoryRow): Partial<StoredHistoryRow> {
  return { active: false, disconnected_at: active ? Date.now() : (disconnected_at ?? Date.now()) };
}

function idsOf(rows: readonly { id?: number }[]): number[] {
  return rows.flatMap(({ id }) => id ?? []);
}
