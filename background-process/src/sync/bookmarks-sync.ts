import { logger } from "#shared/logger/logger.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import type { HistoryRepository } from "../history/history-repository.ts";
import type { HistorySynchronizer } from "../history/history-synchronizer.ts";
import type { SyncOptions } from "./sync-options.ts";

/** Syncs the comments on session logs. If that fails, the history sync continues without them. */
export class BookmarksSync {
  readonly #api: Pick<CloudApi, "updateLogBookmarks">;
  readonly #history: HistorySynchronizer;
  readonly #repository: HistoryRepository;

  constructor(
    api: Pick<CloudApi, "updateLogBookmarks">,
    history: HistorySynchronizer,
    repository: HistoryRepository,
  ) {
    this.#api = api;
    this.#history = history;
    this.#repository = repository;
  }

  async sync(options: SyncOptions): Promise<void> {
    try {
      await this.#exchange(options);
    } catch (error) {
      logger.exception("Failed to sync bookmarks during history sync", error);
    }
  }

  async #exchange(options: SyncOptions): Promise<void> {
    const unsynced = await this.#repository.getUnsyncedBookmarks();
    const created = unsynced.created.flatMap(({ log_id, bookmark_comment }) =>
      log_id ? [{ log_id, bookmark_comment }] : [],
    );
    const { deleted } = unsynced;
    if (created.length === 0 && deleted.length === 0) return;
    const vaults = await this.#repository.getVaultInfoForLogIds(created.map(({ log_id }) => log_id));
    const answer = await this.#api.updateLogBookmarks({
      create_and_update_bookmarks: this.#history.encryptBookmarks(options, created, vaults),
      remove_bookmarks: deleted,
    });
    const received = (answer.create_and_update_bookmarks ?? []).filter(
      ({ bookmark_comment }) => bookmark_comment,
    );
    if (received.length > 0) {
      const comments = this.#history.decryptBookmarks(options, received, vaults);
      await this.#repository.bulkSetBookmarks(comments, "SYNCHRONIZED");
    }
    if (deleted.length > 0) await this.#repository.deleteBookmarksByLogIds(deleted);
  }
}
