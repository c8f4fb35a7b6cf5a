import { posix } from "node:path";
import { SftpTransferError, SftpUserError } from "#shared/files/errors.ts";
import { type FileAttributes, isRegularFile, makeFileEntry } from "#shared/files/file-entry.ts";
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
import { isBeginningOf } from "./is-beginning-of.ts";
import { markAsDownloaded } from "./mark-as-downloaded.ts";
import { OpenedFileWatcher } from "./opened-file-watcher.ts";
import { TempLoaderSession } from "./temp-loader-session.ts";

const ONLY_THE_USER = 0o600;

/** The remote files that a window has open in local applications: down, watched, and up again. */
export class OpenedFiles {
  #onChange: (change: ChangedOpenedFile) => void;
  #onLeft: (tempDirectoryPath: string) => void;
  /** By temporary folder. */
  #watchers = new Map<string, OpenedFileWatcher>();
  /** Each settles when the last upload to a host's file has stopped, if only for the user to retry it. */
  #uploads = new Map<string, Promise<void>>();

  /** `onLeft` is called for each file that is not watched here any more, but stays on disk. */
  constructor({
    onChange,
    onLeft,
  }: {
    onChange: (change: ChangedOpenedFile) => void;
    onLeft: (tempDirectoryPath: string) => void;
  }) {
    this.#onChange = onChange;
    this.#onLeft = onLeft;
  }

  async createDownload(source: SftpSession, filename: string, hostName: string): Promise<TransferStream> {
    const entry = await source.getEntry(filename, { followsLinks: true });
    if (entry.isDirectory) throw new SftpTransferError(`"${filename}" is a folder.`);
    const [remotePath, openedFolder] = await Promise.all([
      source.client.realpath(source.fullPath(filename)),
      source.client.realpath(source.currentPath).catch(() => undefined),
    ]);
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
        openedFolder,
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
    const origin = readOrigin(this.#folderOf(file).currentPath);
    const remotePath = origin?.remotePath ?? destination.fullPath(file.filename);
    // The file may have been opened twice. The second copy must find what the first has made of it.
    const place = `${destination.sessionId} ${remotePath}`;
    const earlier = this.#uploads.get(place);
    const { promise: stopped, resolve: stop } = Promise.withResolvers<void>();
    this.#uploads.set(place, stopped);
    await earlier;
    try {
      const stream = await this.#makeUpload(file, destination, remotePath, requestTransfer);
      stream.subscribe(({ type }) => (type === "error" || type === "end") && stop());
      // A discarded one may still write for a while.
      void stream.settled.then(stop);
      return stream;
    } catch (error) {
      stop();
      throw error;
    }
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

  /** An application may still have the file open, and save it. */
  leave(file: OpenedFile): void {
    const { currentPath } = this.#folderOf(file);
    this.#watchers.get(currentPath)?.close();
    this.#watchers.delete(currentPath);
    this.#onLeft(currentPath);
  }

  async discard(file: OpenedFile): Promise<void> {
    await this.#remove(this.#folderOf(file).currentPath);
  }

  /** The files stay on disk until the program ends, and those with unsent changes longer. */
  close(): void {
    for (const [folder, watcher] of this.#watchers) {
      watcher.close();
      this.#onLeft(folder);
    }
    this.#watchers.clear();
  }

  #folderOf({ tempDirectoryPath }: OpenedFile): SftpSession {
    const temp = TempLoaderSession.connect();
    if (!temp.isTempFolder(tempDirectoryPath)) throw new SftpTransferError("This is no opened file.");
    return temp.clone(tempDirectoryPath);
  }

  async #makeUpload(
    file: OpenedFile,
    destination: SftpSession,
    remotePath: string,
    requestTransfer: RequestTransfer,
  ): Promise<TransferStream> {
    const openedPath = destination.fullPath(file.filename);
    const source = this.#folderOf(file);
    const watcher = this.watch(file);
    let version: string | undefined;
    const { filename, tempDirectoryPath } = file;
    const origin = readOrigin(tempDirectoryPath);
    await refuseIfTurned(destination, openedPath, remotePath, origin?.openedFolder);
    const findRemote = () => destination.client.getAttrs(remotePath);
    let replaceable = origin?.remoteVersion;
    let written: FileAttributes | undefined;
    const mayReplace = async (isCutShort = false) => {
      if (!origin) return true;
      const remote = await findRemote();
      const remoteVersion = remoteVersionOf(remote);
      if ([replaceable, written && remoteVersionOf(written)].includes(remoteVersion)) return true;
      // Nobody would miss what the last try has left there, but somebody may have repaired the file since.
      const mayBePart = isCutShort && remote && isRegularFile(remote);
      if (mayBePart && (await isBeginningOf([destination, remotePath], [source, filename], remote.size))) {
        replaceable = remoteVersion;
        return true;
      }
      const question = {
        text: filename,
        place: `${origin.hostName}: ${openedPath}`,
        isSingle: true,
        isDirectory: false,
        doubt: "changedByOthers",
      } as const;
      const answer = await requestTransfer(question).catch(() => undefined);
      if (answer?.behavior !== "replace") return false;
      replaceable = remoteVersion;
      return true;
    };
    if (!(await mayReplace())) throw new SftpUserError();
    const folder = destination.clone(posix.dirname(remotePath));
    const [data] = await source.getDirectoryData([await source.getEntry(filename)], { destination: folder });
    const item = { behavior: "merge", newName: posix.basename(remotePath), clashes: true } as const;
    let isSkipped = false;
    const beforeEnd = async () => {
      if (!origin || isSkipped) return;
      const remote = await findRemote().catch(() => written);
      // Some servers give a renamed file a new time, but one of another size has been saved by somebody else just now.
      const isOwn = !written || remote?.size === written.size;
      const remoteVersion = remoteVersionOf(isOwn ? remote : written);
      saveOrigin(tempDirectoryPath, { ...origin, remoteVersion, sentVersion: version });
    };
    const stream = new TransferStream(source, folder, [{ data: data!, ...item }], {
      mode: origin?.remoteMode,
      mayReplace,
      onReading: () => {
        version = watcher.version;
      },
      onWritten: (attrs) => {
        written = attrs;
      },
      beforeEnd,
    });
    stream.subscribe(({ type }) => {
      isSkipped ||= type === "skip";
      // Deferred, so that the window hears of the upload's end before it hears of a save made meanwhile.
      if (type === "end") queueMicrotask(() => watcher.markSent(isSkipped ? "" : version));
    });
    return stream;
  }

  async #remove(folder: string): Promise<void> {
    this.#watchers.get(folder)?.close();
    this.#watchers.delete(folder);
    removeOpenedFile(folder);
  }
}

/**
 * The file may have been opened through a link, such as one to the current release, that leads elsewhere by now. Nobody
 * would look for the changes in the old file, and nobody has seen what the new one holds.
 */
async function refuseIfTurned(
  host: SftpSession,
  openedPath: string,
  remotePath: string,
  openedFolder: string | undefined,
): Promise<void> {
  if (openedPath === remotePath) return;
  const resolve = (path: string) => host.client.realpath(path).catch(() => undefined);
  const current = await resolve(openedPath);
  if (current === remotePath) return;
  // Many servers answer also for a path that nothing has any more. If its folder is the same, only the link was removed.
  const isMissing = !(await host.client.getAttrs(openedPath));
  if (isMissing && (await resolve(posix.dirname(openedPath))) === openedFolder) return;
  // The folder may have been moved, and a link put in its place.
  if (current && current === (await resolve(remotePath))) return;
  throw new SftpTransferError(
    `"${openedPath}" no longer leads to "${remotePath}", so your changes were not sent. Open the file again where you want them.`,
  );
}
