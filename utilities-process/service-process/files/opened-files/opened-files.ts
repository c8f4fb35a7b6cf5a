import { posix } from "node:path";
import { SftpTransferError, SftpUserError } from "#shared/files/errors.ts";
import { makeFileEntry } from "#shared/files/file-entry.ts";
import type { ChangedOpenedFile, OpenedFile } from "#shared/files/files-module.ts";
import type { RequestTransfer } from "#shared/files/transfer.ts";
import {
  readOrigin,
  remoteVersionOf,
  removeOpenedFile,
  saveOrigin,
} from "#shared/node/opened-file-origins.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { modeFor } from "../transfers/file-copier.ts";
import { TransferStream } from "../transfers/transfer-stream.ts";
import { markAsDownloaded } from "./mark-as-downloaded.ts";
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

  async createDownload(source: SftpSession, filename: string, hostName: string): Promise<TransferStream> {
    const entry = await source.getEntry(filename, { followsLinks: true });
    if (entry.isDirectory) throw new SftpTransferError(`"${filename}" is a folder.`);
    const remotePath = await source.client.realpath(source.fullPath(filename));
    const temp = TempLoaderSession.connect();
    const file = { tempDirectoryPath: await temp.createTempFolderForFile(), filename };
    const [data] = await source.getDirectoryData([entry], { destination: temp });
    const items = [{ data: data!, behavior: "merge" as const, clashes: false }];
    const stream = new TransferStream(source, temp.clone(file.tempDirectoryPath), items, {
      mode: ONLY_THE_USER,
    });
    stream.subscribe(({ type }) => {
      if (type === "close") void this.discard(file);
      if (type !== "end") return;
      // Before the file's version is read, which the mark changes.
      markAsDownloaded(`${file.tempDirectoryPath}/${filename}`);
      const watcher = this.watch(file);
      const sentVersion = watcher.version;
      saveOrigin(file.tempDirectoryPath, {
        filename,
        hostName,
        remotePath,
        remoteVersion: remoteVersionOf(entry.attrs),
        remoteMode: modeFor(entry.attrs),
        sentVersion,
      });
      watcher.markSent(sentVersion);
    });
    return stream;
  }

  /** Replaces the file that was opened. If somebody else has changed it meanwhile, the user is asked first. */
  async createUpload(
    file: OpenedFile,
    destination: SftpSession,
    requestTransfer: RequestTransfer,
  ): Promise<TransferStream> {
    const source = this.#folderOf(file);
    const watcher = this.watch(file);
    const { filename, tempDirectoryPath } = file;
    const origin = readOrigin(tempDirectoryPath);
    const remotePath = origin?.remotePath ?? destination.fullPath(filename);
    const findVersion = async () => remoteVersionOf(await destination.client.getAttrs(remotePath));
    let replaceable = origin?.remoteVersion;
    let isCutShort = false;
    const confirmReplacing = async () => {
      if (!origin) return;
      const version = await findVersion();
      // Nobody would miss the part that the last try has left there.
      if (version !== replaceable && !isCutShort) {
        const { behavior } = await requestTransfer({
          text: filename,
          place: `${origin.hostName}: ${remotePath}`,
          isSingle: true,
          isDirectory: false,
          doubt: "changedByOthers",
        });
        if (behavior !== "replace") throw new SftpUserError();
      }
      replaceable = version;
    };
    await confirmReplacing();
    const folder = destination.clone(posix.dirname(remotePath));
    const [data] = await source.getDirectoryData([await source.getEntry(filename)], { destination: folder });
    const item = { behavior: "merge", newName: posix.basename(remotePath), clashes: true } as const;
    let version: string | undefined;
    let isSkipped = false;
    const stream = new TransferStream(source, folder, [{ data: data!, ...item }], {
      mode: origin?.remoteMode,
      confirmReplacing,
      onReading: () => {
        version = watcher.version;
      },
      beforeEnd: async () => {
        if (!origin || isSkipped) return;
        const remoteVersion = await findVersion().catch(() => "");
        saveOrigin(tempDirectoryPath, { ...origin, remoteVersion, sentVersion: version });
      },
    });
    stream.subscribe((event) => {
      const { type } = event;
      if (type === "error") isCutShort ||= event.deferredFiles.some((file) => file.isCutShort);
      isSkipped ||= type === "skip";
      // Deferred, so that the window hears of the upload's end before it hears of a save made meanwhile.
      if (type === "end") queueMicrotask(() => watcher.markSent(isSkipped ? "" : version));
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
    const { currentPath } = this.#folderOf(file);
    this.#watchers.get(currentPath)?.close();
    this.#watchers.delete(currentPath);
    removeOpenedFile(currentPath, file.filename);
  }

  /** The files stay on disk until the program ends, and those with unsent changes longer. */
  close(): void {
    for (const watcher of this.#watchers.values()) watcher.close();
    this.#watchers.clear();
  }

  #folderOf({ tempDirectoryPath }: OpenedFile): SftpSession {
    const temp = TempLoaderSession.connect();
    if (!temp.isTempFolder(tempDirectoryPath)) throw new SftpTransferError("This is no opened file.");
    return temp.clone(tempDirectoryPath);
  }
}
