import { access, readdir, rm, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { sessionLogPath } from "#native/libvellmar/session-log-path.ts";
import { logger } from "#shared/logger/logger.ts";

/** A log that is still being downloaded has this after its name. */
export const UNFINISHED_DOWNLOAD_SUFFIX = ".download";

/** Deletes session logs. It only touches files directly inside its own folder. */
export class SessionLogCleaner {
  readonly logsDirectory: string;

  constructor(logsDirectory: string) {
    this.logsDirectory = logsDirectory;
  }

  /** Never fails, since a log that is not deleted only costs disk space. */
  async cleanSessionLogs(toRemove: ReadonlySet<string>): Promise<void> {
    try {
      const names = await readdir(this.logsDirectory);
      await this.#remove(names.filter((name) => toRemove.has(basename(name, UNFINISHED_DOWNLOAD_SUFFIX))));
    } catch (error) {
      logger.exception("Failed to clean session logs directory", error);
    }
  }

  async cleanSessionLogsDirectory(toSkip: ReadonlySet<string> = new Set()): Promise<void> {
    const names = await readdir(this.logsDirectory).catch(() => []);
    await this.#remove(names.filter((name) => !toSkip.has(name)));
  }

  /** Fails when the file cannot be reached. */
  async validateSessionLogFileExists(name: string): Promise<void> {
    await access(sessionLogPath(name, this.logsDirectory));
  }

  /** The size in bytes. */
  async getSessionLogsFolderSize(): Promise<number> {
    try {
      const names = await readdir(this.logsDirectory);
      const sizes = await Promise.all(
        names.map(async (name) => (await stat(join(this.logsDirectory, name))).size),
      );
      return sizes.reduce((sum, size) => sum + size, 0);
    } catch {
      return 0;
    }
  }

  async #remove(names: readonly string[]): Promise<void> {
    await Promise.allSettled(
      names.map((name) => rm(join(this.logsDirectory, name), { recursive: true, force: true })),
    );
  }
}
