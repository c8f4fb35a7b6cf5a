import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { logger } from "#shared/logger/logger.ts";
import type { DatabaseMetadataRepository } from "./database-metadata-repository.ts";

/** The device settings and the database do not belong together: one of them was replaced without the other. */
abstract class StorageIntegrityError extends Error {
  abstract readonly kind: string;
  abstract readonly context: Record<string, number>;
}

class MarkerMismatchError extends StorageIntegrityError {
  override name = "MarkerMismatchError";
  readonly kind = "marker-mismatch";
  readonly localStorageTimestamp: number;
  readonly indexedDBTimestamp: number;

  constructor(localStorageTimestamp: number, indexedDBTimestamp: number) {
    super("LocalStorage and IndexedDB timestamps do not match");
    this.localStorageTimestamp = localStorageTimestamp;
    this.indexedDBTimestamp = indexedDBTimestamp;
  }

  get context() {
    const { localStorageTimestamp, indexedDBTimestamp } = this;
    return { localStorageTimestamp, indexedDBTimestamp };
  }
}

class MissingDatabaseMarkerError extends StorageIntegrityError {
  override name = "MissingDatabaseMarkerError";
  readonly kind = "missing-database-marker";
  readonly context: { localStorageTimestamp: number };

  constructor(localStorageTimestamp: number) {
    super("The database has no timestamp, but the device settings have one");
    this.context = { localStorageTimestamp };
  }
}

class MissingLocalStorageMarkerError extends StorageIntegrityError {
  override name = "MissingLocalStorageMarkerError";
  readonly kind = "missing-local-storage-marker";
  readonly context: { indexedDBTimestamp: number };

  constructor(indexedDBTimestamp: number) {
    super("The device settings have no timestamp, but the database has one");
    this.context = { indexedDBTimestamp };
  }
}

interface TimestampState {
  lsTimestamp: number | null;
  idbTimestamp: number | null;
  isFirstInit: boolean;
}

const tags = { feature: "integrity-detection" };

/**
 * Compares the markers that the first start wrote to the device settings and to the database. A mismatch is only
 * reported, once, and both markers are then rewritten.
 */
export class StorageIntegrityDetector {
  #repository: DatabaseMetadataRepository;

  constructor(repository: DatabaseMetadataRepository) {
    this.#repository = repository;
  }

  /** Never fails, because start-up continues in any case. */
  async detect(): Promise<StorageIntegrityError | null> {
    try {
      await this.#repository.init();
      const issue = await this.detectIntegrityIssue().then(
        () => null,
        (error: StorageIntegrityError) => {
          logger.exception("IndexedDB integrity issue detected", error, { tags, extra: error.context });
          return error;
        },
      );
      const { isFirstInit } = await this.getTimestampState();
      if (isFirstInit || issue) await this.setTimestampInBothStorages();
      return issue;
    } catch (error) {
      logger.exception("Storage integrity detection failed", error, { tags });
      return null;
    }
  }

  /** Rejects with the problem that it finds. */
  async detectIntegrityIssue(): Promise<void> {
    const { lsTimestamp, idbTimestamp } = await this.getTimestampState();
    if (lsTimestamp === idbTimestamp) return;
    if (idbTimestamp === null) throw new MissingDatabaseMarkerError(lsTimestamp!);
    if (lsTimestamp === null) throw new MissingLocalStorageMarkerError(idbTimestamp);
    throw new MarkerMismatchError(lsTimestamp, idbTimestamp);
  }

  async getTimestampState(): Promise<TimestampState> {
    const lsTimestamp = LocalStorage.getInitializationTimestamp();
    const idbTimestamp = await this.#repository.getInitTimestamp();
    return { lsTimestamp, idbTimestamp, isFirstInit: lsTimestamp === null && idbTimestamp === null };
  }

  async setTimestampInBothStorages(): Promise<void> {
    const now = Date.now();
    await this.#repository.setInitTimestamp(now);
    LocalStorage.setInitializationTimestamp(now);
  }
}
