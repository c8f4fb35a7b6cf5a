import type { StoredHistoryRow } from "./history-row.ts";
import type { Bookmark, HistoryTables, LogSetRecord } from "./history-tables.ts";

/** A comment from the server, decrypted. */
export interface ReadableBookmark {
  log_id: number;
  bookmark_comment: string;
}

export interface UnsyncedBookmarks {
  created: Required<Omit<Bookmark, "status">>[];
  /** Log ids. */
  deleted: number[];
}

/** The user's comments on session logs, each of which may have been written before the server knew the log. */
export class Bookmarks {
  #tables: HistoryTables;

  constructor(tables: HistoryTables) {
    this.#tables = tables;
  }

  getShown(): Bookmark[] {
    return this.#tables.bookmarks.getAll().filter(({ status }) => status !== "DELETE_FAILED");
  }

  getUnsynced(): UnsyncedBookmarks {
    const { bookmarks } = this.#tables;
    return {
      created: bookmarks
        .where("status", ["UPDATE_FAILED"])
        .map(({ local_id, history_local_id = null, log_id, bookmark_comment }) => ({
          local_id: local_id!,
          history_local_id,
          log_id,
          bookmark_comment,
        })),
      deleted: bookmarks.where("status", ["DELETE_FAILED"]).flatMap(({ log_id }) => log_id ?? []),
    };
  }

  setAll(comments: readonly ReadableBookmark[], status: Bookmark["status"]): void {
    const { bookmarks } = this.#tables;
    const stored = new Map(
      bookmarks
        .where(
          "log_id",
          comments.map(({ log_id }) => log_id),
        )
        .map((bookmark) => [bookmark.log_id, bookmark]),
    );
    for (const { log_id, bookmark_comment } of comments) {
      this.#write(stored.get(log_id), { log_id, bookmark_comment, status });
    }
  }

  setForHistory(history_local_id: number, bookmark_comment: string, status: Bookmark["status"]): void {
    const { stored, log_id } = this.#find(history_local_id);
    this.#write(stored, { history_local_id, log_id, bookmark_comment, status });
  }

  removeFromHistory(historyLocalId: number): void {
    const { stored } = this.#find(historyLocalId);
    if (!stored) return;
    if (stored.log_id) this.#tables.bookmarks.put({ ...stored, status: "DELETE_FAILED" });
    else this.#tables.bookmarks.delete([stored.local_id!]);
  }

  /** The server has no comment for these logs. Comments written locally since then are kept. */
  deleteByLogIds(logIds: readonly number[]): void {
    const stored = this.#tables.bookmarks.where("log_id", logIds);
    this.#tables.bookmarks.delete(
      stored.filter(({ status }) => status !== "UPDATE_FAILED").map(({ local_id }) => local_id!),
    );
  }

  /** Drops the bookmarks of logs and entries that are gone, whatever the user has changed. */
  forget(logIds: readonly number[], historyLocalIds: readonly number[] = []): void {
    const { bookmarks } = this.#tables;
    const stored = [
      ...bookmarks.where("log_id", logIds),
      ...bookmarks.where("history_local_id", historyLocalIds),
    ];
    bookmarks.delete(stored.map(({ local_id }) => local_id!));
  }

  /** The comments on these entries, as if the server knew neither them nor the logs. */
  toUnsent(entries: readonly StoredHistoryRow[]): Bookmark[] {
    const localIds = new Set(entries.map(({ local_id }) => local_id));
    const byServerId = new Map(entries.map(({ id, local_id }) => [id, local_id]));
    const byLog = new Map(
      this.#tables.logSet.getAll().map((log) => [log.id, byServerId.get(log.history_connection)]),
    );
    return this.getShown().flatMap(({ history_local_id, log_id, bookmark_comment }) => {
      const entry = history_local_id ?? (log_id ? byLog.get(log_id) : undefined);
      if (!entry || !localIds.has(entry)) return [];
      return { history_local_id: entry, log_id: null, bookmark_comment, status: "UPDATE_FAILED" };
    });
  }

  /** Fills in the server's log ids, so that comments which were waiting for them can be sent. */
  nameLogs(): void {
    const { bookmarks } = this.#tables;
    for (const bookmark of bookmarks.getAll()) {
      if (bookmark.log_id || !bookmark.history_local_id) continue;
      const { log_id } = this.#find(bookmark.history_local_id);
      if (log_id) bookmarks.put({ ...bookmark, log_id });
    }
  }

  #find(historyLocalId: number): { stored: Bookmark | undefined; log_id: number | null } {
    const { activities, bookmarks, logSet } = this.#tables;
    const id = activities.get(historyLocalId)?.id;
    const logs: LogSetRecord[] = id ? logSet.where("history_connection", [id]) : [];
    const log_id = logs.length > 0 ? Math.max(...logs.map((log) => log.id)) : null;
    const [own] = bookmarks.where("history_local_id", [historyLocalId]);
    const [received] = log_id ? bookmarks.where("log_id", [log_id]) : [];
    return { stored: own ?? received, log_id };
  }

  /** The server's version does not overwrite what the user has changed since. */
  #write(stored: Bookmark | undefined, next: Bookmark): void {
    const isAnswer = next.status === "SYNCHRONIZED";
    const isChanged =
      stored?.status === "DELETE_FAILED" ||
      (stored?.status === "UPDATE_FAILED" && stored.bookmark_comment !== next.bookmark_comment);
    if (!isAnswer || !isChanged) this.#tables.bookmarks.put({ ...stored, ...next });
  }
}
