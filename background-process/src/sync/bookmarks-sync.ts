import { HttpError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import type { ReadableBookmark } from "../history/bookmarks.ts";
import type { HistoryRepository } from "../history/history-repository.ts";
import type { HistorySynchronizer } from "../history/history-synchronizer.ts";
import type { SyncOptions } from "./sync-options.ts";

/** The user may no longer change the comment, or its log is gone. */
const refusals = [403, 404];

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

  /** The options are only asked for when there is something to send. */
  async sync(getOptions: () => Promise<SyncOptions | undefined>): Promise<void> {
    try {
      const { created, deleted } = this.#repository.getUnsyncedBookmarks();
      const named = created.flatMap(({ log_id, bookmark_comment }) =>
        log_id ? [{ log_id, bookmark_comment }] : [],
      );
      const options = named.length + deleted.length > 0 && (await getOptions());
      if (options) await this.#send(options, named, deleted);
    } catch (error) {
      if (!HttpError.ignorableAPIError(error)) logger.exception("Failed to update bookmark remotely", error);
    }
  }

  /** The service takes all or nothing, so after a refusal each change goes alone and only the refused one is given up. */
  async #send(options: SyncOptions, created: ReadableBookmark[], deleted: number[]): Promise<void> {
    try {
      await this.#exchange(options, created, deleted);
    } catch (error) {
      if (!(error instanceof HttpError) || !refusals.includes(error.status)) throw error;
      if (created.length + deleted.length === 1)
        return this.#giveUp(options, created[0]?.log_id ?? deleted[0]!);
      for (const bookmark of created) await this.#send(options, [bookmark], []);
      for (const logId of deleted) await this.#send(options, [], [logId]);
    }
  }

  async #exchange(options: SyncOptions, created: ReadableBookmark[], deleted: number[]): Promise<void> {
    const vaults = this.#repository.getVaultInfoForLogIds(created.map(({ log_id }) => log_id));
    const sealed = this.#history.encryptBookmarks(options, created, vaults);
    if (created.length > 0 && sealed.length === 0) {
      logger.exception("Failed to encrypt bookmark for sync", new Error("Encryption returned empty array"));
      if (deleted.length === 0) return;
    }
    const { create_and_update_bookmarks: received = [] } = await this.#api.updateLogBookmarks({
      create_and_update_bookmarks: sealed,
      remove_bookmarks: deleted,
    });
    this.#repository.bulkSetBookmarks(this.#history.decryptBookmarks(options, received, vaults));
    if (deleted.length > 0) this.#repository.deleteBookmarksByLogIds(deleted);
  }

  /** Goes back to the comment that the service last told of. */
  #giveUp(options: SyncOptions, log_id: number): void {
    const { bookmark_comment } = this.#repository.getLogSet().find(({ id }) => id === log_id) ?? {};
    const vaults = this.#repository.getVaultInfoForLogIds([log_id]);
    this.#repository.forgetBookmarks([log_id]);
    if (typeof bookmark_comment !== "string") return;
    const stored = this.#history.decryptBookmarks(options, [{ log_id, bookmark_comment }], vaults);
    this.#repository.bulkSetBookmarks(stored);
  }
}
