import { closeSync, fsyncSync, openSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { decode, encode } from "#shared/codec/codec.ts";
import { hasCode } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { CURRENT_VERSION, migrate, type StoredRecord } from "./migrations.ts";

const SHORTEST_TIME_BETWEEN_WRITES_MS = 1000;

/** The file that keeps part of the application state between runs. It is replaced atomically. */
export class StateFile {
  readonly #path: string;
  #waiting: StoredRecord | undefined;
  #pause: NodeJS.Timeout | undefined;
  #hasFailed = false;

  constructor(userDataPath: string) {
    this.#path = join(userDataPath, "application-state");
  }

  /**
   * Reads and migrates the stored state; a first start finds none. An unusable file is moved aside before the error
   * is thrown, so that the next write does not destroy it.
   */
  read(): StoredRecord {
    try {
      const stored = decode(readFileSync(this.#path));
      if (typeof stored !== "object" || stored === null) throw new Error("The file holds no record.");
      const { _persist: bookkeeping, ...state } = stored as StoredRecord;
      return migrate(state, bookkeeping?.version);
    } catch (error) {
      if (hasCode(error, "ENOENT")) return {};
      renameSync(this.#path, `${this.#path}.unreadable-${Date.now()}`);
      throw error;
    }
  }

  /** Writes at once, or after a short pause if the last write was very recent. */
  save(state: StoredRecord): void {
    this.#waiting = state;
    if (!this.#pause) this.flush();
  }

  /** Writes pending state, so that the process can exit. A failed write is retried. */
  flush(): void {
    clearTimeout(this.#pause);
    this.#pause = undefined;
    if (!this.#waiting) return;
    try {
      this.#write(this.#waiting);
      this.#waiting = undefined;
      this.#hasFailed = false;
    } catch (error) {
      if (!this.#hasFailed) logger.exception("Failed to store the application state", error);
      this.#hasFailed = true;
    }
    this.#pause = setTimeout(() => this.flush(), SHORTEST_TIME_BETWEEN_WRITES_MS).unref();
  }

  #write(state: StoredRecord): void {
    const newPath = `${this.#path}.new`;
    const file = openSync(newPath, "w", 0o600);
    try {
      writeFileSync(file, encode({ ...state, _persist: { version: CURRENT_VERSION } }));
      // Without this, a power failure could leave the renamed file empty.
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(newPath, this.#path);
  }
}
