import { rm } from "node:fs/promises";
import { SftpTransferError } from "#shared/files/errors.ts";
import { makeFileEntry, type TransferEntry } from "#shared/files/file-entry.ts";
import type { ChangedOpenedFile, OpenedFile } from "#shared/files/files-module.ts";
import { logger } from "#shared/logger/logger.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { TransferStream } from "../transfers/transfer-stream.ts";
import { OpenedFileWatcher } from "./opened-file-watcher.ts";
import { TempLoaderSession } from "./temp-loader-session.ts";

const ONLY_THE_USER = 0o600;

/** The remote files that a window has open in local applications: down, watched, and up again. */
export class OpenedFiles {
  #onChange: (change: ChangedOpenedFile) => void;
  /** By temporary folder. */
  #watchers = new Map<string, OpenedFileWatcher>();

  constructor(onChange: (change: ChangedOpenedFile) => void) {
    this.#onChange = onChange;
  }

  async createDownload(source: SftpSession, filename: string): Promise<TransferStream> {
    const entry = await source.getEntry(filename, { followsLinks: true });
    if (entry.isDirectory) throw new SftpTransferError(`"${filename}" is a folder.`);
    const temp = TempLoaderSession.connect();
    const file = { tempDirectoryPath: await temp.createTempFolderForFile(), filename };
    const stream = await copyOneFile(source, entry, temp.clone(file.tempDirectoryPath), {
      mode: ONLY_THE_USER,
    });
    stream.subscribe(({ type }) => {
      if (type === "close") void this.discard(file);
      if (type !== "end") return;
      const watcher = this.#tryToWatch(file);
      watcher?.markSent(watcher.version);
    });
    return stream;
  }

  /** Writes into the host's file as it stands, so that it keeps its owner and mode. */
  async createUpload(file: OpenedFile, destination: SftpSession): Promise<TransferStream> {
    const source = this.#folderOf(file);
    const watcher = this.#tryToWatch(file);
    const version = watcher?.version;
    const entry = await source.getEntry(file.filename);
    const stream = await copyOneFile(source, entry, destination, { isOnlyCopy: true });
    let isSkipped = false;
    stream.subscribe(({ type }) => {
      isSkipped ||= type === "skip";
      // Deferred, so that the window hears of the upload's end before it hears of a save made meanwhile.
      if (type === "end") queueMicrotask(() => watcher?.markSent(isSkipped ? "" : version));
    });
    return stream;
  }

  /** Until an upload, the file counts as having unsent changes. */
  watch(file: OpenedFile): OpenedFileWatcher {
    const { tempDirectoryPath, filename } = file;
    const folder = this.#folderOf(file);
    const report = async () => {
      // The file is missing for a moment while some editors save; its return is reported.
      const entry = await folder.findEntry(filename).catch(() => undefined);
      if (!entry || !this.#watchers.has(tempDirectoryPath)) return;
      this.#onChange({ tempDirectoryPath, file: makeFileEntry(entry.attrs, filename) });
    };
    const watcher =
      this.#watchers.get(tempDirectoryPath) ?? new OpenedFileWatcher(tempDirectoryPath, filename, report);
    this.#watchers.set(tempDirectoryPath, watcher);
    return watcher;
  }

  async discard(file: OpenedFile): Promise<void> {
    await this.#remove(this.#folderOf(file).currentPath);
  }

  /** Unsent changes stay on disk. */
  async close(): Promise<void> {
    for (const [folder, watcher] of this.#watchers) {
      watcher.close();
      if (!watcher.hasUnsentChanges) await this.#remove(folder);
    }
  }

  /** The system may have no watches left; the file can still be read. */
  #tryToWatch(file: OpenedFile): OpenedFileWatcher | undefined {
    try {
      return this.watch(file);
    } catch (error) {
      logger.exception("An opened file cannot be watched", error);
    }
  }

  #folderOf({ tempDirectoryPath }: OpenedFile): SftpSession {
    const temp = TempLoaderSession.connect();
    if (!temp.isTempFolder(tempDirectoryPath)) throw new SftpTransferError("This is no opened file.");
    return temp.clone(tempDirectoryPath);
  }

  async #remove(folder: string): Promise<void> {
    this.#watchers.get(folder)?.close();
    this.#watchers.delete(folder);
    // On Windows an application can hold the file; a log-out empties the folder later.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

async function copyOneFile(
  source: SftpSession,
  entry: TransferEntry,
  destination: SftpSession,
  options: ConstructorParameters<typeof TransferStream>[3],
): Promise<TransferStream> {
  const [data] = await source.getDirectoryData([entry], destination);
  return new TransferStream(source, destination, [{ data: data!, behavior: "merge" }], options);
}
