import type { Dispose } from "#shared/dispose.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import type { FilesClient } from "#shared/files/files-client.ts";
import type { ChangedOpenedFile, OpenedFile } from "#shared/files/files-module.ts";
import type { TransferEvent } from "#shared/files/transfer.ts";
import type { TransferHandle } from "#shared/files/transfer-handle.ts";
import { logger } from "#shared/logger/logger.ts";
import { notSentNotice } from "../notices.ts";
import type { PanelServices, SftpPanel } from "../panel/sftp-panel.ts";
import {
  changedFilesOfPanelSelector,
  removeAllChangedFiles,
  removeChangedFile,
  setChangedFile,
} from "./changed-files-state.ts";
import { confirmDiscardingAfterFailure, confirmDiscardingEdits } from "./discard-dialogs.tsx";

interface TemporaryCopy {
  file: OpenedFile;
  /** The host's folder that the file came from. */
  remotePath: string;
  upload?: { files: FilesClient; handle: Promise<TransferHandle | undefined>; started?: TransferHandle };
  /** An upload that has not begun by then never does. */
  isDiscarded?: boolean;
  /** An upload has cut the host's file short. */
  isOnlyWholeCopy?: boolean;
}

/** Asks before the only whole copies of files are discarded. */
async function mayLose(copies: TemporaryCopy[]): Promise<boolean> {
  return copies.length === 0 || confirmDiscardingAfterFailure(copies.map(({ file }) => file.filename));
}

/** Resolves at the first event of one of these types. */
function nextEvent(
  handle: TransferHandle,
  ...types: TransferEvent["type"][]
): Promise<TransferEvent["type"]> {
  return new Promise((resolve) => {
    const unsubscribe = handle.subscribe(({ type }) => {
      if (!types.includes(type)) return;
      unsubscribe();
      resolve(type);
    });
  });
}

/** The temporary copies of the remote files that one panel has opened. Each is named by its temporary folder. */
export class RemoteEdits {
  #panel: SftpPanel;
  #services: PanelServices;
  #copies = new Map<string, TemporaryCopy>();
  /** The hosts of files that were open when the panel left, and that nobody sends any more. */
  #leftHosts = new Map<string, string>();
  #downloads = new Set<TransferHandle>();
  #watching: { files: FilesClient; stop: Dispose } | undefined;

  constructor(panel: SftpPanel, services: PanelServices) {
    this.#panel = panel;
    this.#services = services;
  }

  /** Resolves to the path of a new copy of a file of the current folder; to undefined if it was given up. */
  async download(filename: string): Promise<string | undefined> {
    const { files, session } = this.#panel.browser!;
    const { folder } = session;
    const handle = await files.download(folder, filename, this.#panel.hostName);
    if (this.#panel.browser?.session !== session) return void handle.close();
    const outcome = nextEvent(handle, "end", "close", "skip");
    this.#downloads.add(handle);
    this.#services.transfers.start(handle);
    const isWhole = (await outcome) === "end";
    this.#downloads.delete(handle);
    const file = { tempDirectoryPath: handle.description.destination.path, filename };
    if (!isWhole || this.#panel.browser?.session !== session) return void this.#remove(file);
    this.#copies.set(file.tempDirectoryPath, { file, remotePath: folder.path });
    this.#watchThrough(files);
    return `${file.tempDirectoryPath}/${filename}`;
  }

  isDownloading(transferId: string): boolean {
    return [...this.#downloads].some(({ description }) => description.id === transferId);
  }

  upload(tempDirectoryPath: string): void {
    const copy = this.#copies.get(tempDirectoryPath);
    const { browser } = this.#panel;
    if (!copy || copy.upload || !browser) return;
    const isSameFile = ({ file, remotePath }: TemporaryCopy) =>
      file.filename === copy.file.filename && remotePath === copy.remotePath;
    // Sent at once, two versions of a file would be mixed up.
    if ([...this.#copies.values()].some((other) => other.upload && isSameFile(other))) {
      this.#panel.showError(new Error(`Another copy of "${copy.file.filename}" is being uploaded.`));
      return;
    }
    const { files, session } = browser;
    const { requestTransfer } = this.#services.transfers.questions;
    const handle = files
      .upload(copy.file, { ...session.folder, path: copy.remotePath }, requestTransfer)
      .then((handle) => (copy.isDiscarded ? void handle.close() : this.#startUpload(copy, handle)))
      .catch((error) => {
        copy.upload = undefined;
        if (!copy.isDiscarded && !(error instanceof UserCancelDialogueError)) this.#panel.showError(error);
        return undefined;
      });
    copy.upload = { files, handle };
  }

  /** Resolves to false if the user has kept the files after all. */
  async discard(tempDirectoryPaths: string[]): Promise<boolean> {
    const copies = tempDirectoryPaths.flatMap((path) => this.#copies.get(path) ?? []);
    const endangered = copies.filter(({ isOnlyWholeCopy }) => isOnlyWholeCopy);
    if (!(await mayLose(endangered))) return false;
    for (const copy of copies) copy.isDiscarded = true;
    const started = copies.flatMap(({ upload }) => upload?.started ?? []);
    await Promise.all(started.map(({ description }) => this.#services.transfers.discard(description.id)));
    // An upload in place goes on to its end, if the host lets it.
    const cutShort = copies.filter((copy) => copy.isOnlyWholeCopy && !endangered.includes(copy));
    const kept = (await mayLose(cutShort)) ? [] : cutShort;
    for (const copy of kept) copy.isDiscarded = false;
    for (const { file } of copies.filter((copy) => !kept.includes(copy))) {
      this.#copies.delete(file.tempDirectoryPath);
      this.#services.store.dispatch(removeChangedFile(file.tempDirectoryPath));
      await this.#remove(file);
    }
    return kept.length === 0;
  }

  /** Whether the panel may leave its host. Edited files are discarded if the user agrees. */
  async confirmLeaving(): Promise<boolean> {
    const changed = this.#changedFolders();
    if (changed.length === 0) return true;
    if (!(await confirmDiscardingEdits(changed.length, this.#panel.hostName))) return false;
    // Discarding can take long, and the user may have saved further files meanwhile.
    return (await this.discard(changed)) && this.confirmLeaving();
  }

  /** The panel leaves its host. The copies stay on disk: an application may have them open. */
  release(): void {
    for (const handle of this.#downloads) void handle.close();
    for (const path of this.#copies.keys()) this.#leftHosts.set(path, this.#panel.hostName);
    this.#copies.clear();
    this.#services.store.dispatch(removeAllChangedFiles(this.#panel.id));
  }

  /** The panel is connected again, perhaps through another service host. */
  resume(current: FilesClient): void {
    if (this.#watching?.files !== current) void this.#watchAgain();
    // An upload cannot be retried once its service host has died, so its file is offered for a new one.
    for (const { upload } of this.#copies.values()) {
      if (upload && upload.files !== current) void upload.handle.then((handle) => handle?.close());
    }
  }

  #startUpload(copy: TemporaryCopy, handle: TransferHandle): TransferHandle {
    let isSkipped = false;
    if (copy.upload) copy.upload.started = handle;
    handle.subscribe((event) => {
      const { type } = event;
      if (type === "error") {
        // Only a whole upload mends a file that was cut short, and not one that has failed before it reached the host.
        copy.isOnlyWholeCopy ||= event.deferredFiles.some(({ isCutShort }) => isCutShort);
      }
      if (type === "close") copy.isOnlyWholeCopy ||= event.cutShort.length > 0;
      if (type === "skip") isSkipped = true;
      if (type === "end" || type === "close") copy.upload = undefined;
      if (type !== "end" || isSkipped) return;
      copy.isOnlyWholeCopy = false;
      this.#services.store.dispatch(removeChangedFile(copy.file.tempDirectoryPath));
      // The panel may show the file's folder under the path of a link.
      this.#panel.browser?.refreshQuietly();
    });
    this.#services.transfers.start(handle);
    return handle;
  }

  #watchThrough(files: FilesClient): void {
    if (this.#watching?.files === files) return;
    this.#watching?.stop();
    this.#watching = { files, stop: files.onOpenedFileChanged((change) => this.#reportSave(change)) };
    // Without waiting for the panel to reconnect, since a save made meanwhile would go unnoticed.
    void files.closed.then(() => this.#watchAgain());
  }

  #reportSave(change: ChangedOpenedFile): void {
    const { tempDirectoryPath, file } = change;
    const { dispatch } = this.#services.store;
    const copy = this.#copies.get(tempDirectoryPath);
    if (copy)
      dispatch(setChangedFile({ ...change, folder: copy.remotePath, sftpContainerId: this.#panel.id }));
    const leftHost = this.#leftHosts.get(tempDirectoryPath);
    if (leftHost === undefined) return;
    dispatch(notSentNotice(file.filename, leftHost, tempDirectoryPath));
    // The notice has told the user where the file is, and need not come again.
    this.#leftHosts.delete(tempDirectoryPath);
  }

  async #watchAgain(): Promise<void> {
    if (this.#copies.size === 0) return;
    try {
      const files = await this.#services.providers.getFiles();
      this.#watchThrough(files);
      await Promise.all([...this.#copies.values()].map(({ file }) => files.watchOpenedFile(file)));
    } catch (error) {
      logger.exception("Opened files are no longer watched", error);
    }
  }

  #changedFolders(): string[] {
    const changed = changedFilesOfPanelSelector(this.#services.store.getState(), this.#panel.id);
    return changed.map(({ tempDirectoryPath }) => tempDirectoryPath);
  }

  /** A copy that cannot be removed now goes at the next log-out. */
  async #remove(file: OpenedFile): Promise<void> {
    await this.#services.providers
      .getFiles()
      .then((files) => files.discardOpenedFile(file))
      .catch(() => {});
  }
}
