import type { FileEntry, TransferEntry } from "./file-entry.ts";
import type { TransferAnswer, TransferEvent, TransferNode, TransferQuestion } from "./transfer.ts";

/** What a window and its service host say to each other about files. No copied byte is among it. */
export const FILES_MODULE = "files";
export const TRANSFER_QUESTIONS_MODULE = "transfer-questions";
export const TRANSFER_EVENT = "transfer";
export const OPENED_FILE_CHANGED_EVENT = "opened-file-changed";

export const LOCAL_SESSION_ID = "local-session";
export const TEMP_SESSION_ID = "temp-loader";

/** The folder in the user data that holds the temporary copies of opened files. */
export const OPENED_FILES_FOLDER = "temp";

export interface SessionDescription {
  /** Names this very session, with its current folder. */
  handle: string;
  /** Names the file system: both panels on the local disk have the same. */
  sessionId: string;
  path: string;
}

interface Listing {
  path: string;
  entries: FileEntry[];
  isAtRoot: boolean;
}

/** A folder of a session, whichever is its current one. */
export interface Folder {
  handle: string;
  path: string;
}

export interface TransferDescription {
  id: string;
  source: { sessionId: string; path: string };
  destination: { sessionId: string; path: string };
  filesCount: number;
  length: number;
  /** The first top-level item. */
  item: TransferNode;
}

/** The temporary copy of a remote file that is open in a local application. */
export interface OpenedFile {
  tempDirectoryPath: string;
  filename: string;
}

export interface ChangedOpenedFile {
  tempDirectoryPath: string;
  file: FileEntry;
}

export interface TransferMessage {
  id: string;
  event: TransferEvent;
}

export interface FilesModule {
  connectLocal(): Promise<SessionDescription>;
  connectRemote(channelId: string): Promise<SessionDescription>;
  /** Gives a session whose connection was lost a new channel, which its waiting copies then use too. */
  reconnect(handle: string, channelId: string): void;
  /** The connection ends once the last copy that uses it has ended. */
  closeSession(handle: string): void;

  changeDirectory(handle: string, path: string): Promise<Listing>;
  getLogicalDiskList(handle: string): Promise<FileEntry[]>;
  followLink(handle: string, name: string): Promise<TransferEntry>;
  rename(handle: string, name: string, newName: string): Promise<void>;
  newFolder(handle: string, name: string): Promise<void>;
  editPermissions(handle: string, name: string, mode: number): Promise<void>;
  /** `files` are those of the names that the user takes for files or links. None that is a folder by now is deleted. */
  delete(handle: string, names: string[], files: string[]): Promise<void>;
  /** What the session is listing or deleting then rejects with `SftpUserError`. */
  stopWork(handle: string): void;

  /** Each of these makes a copy under the given id, which waits for its start; null when all was skipped. */
  createTransfer(
    id: string,
    from: Folder,
    items: TransferEntry[],
    to: Folder,
  ): Promise<TransferDescription | null>;
  /** The paths lie in one folder of this machine. */
  createTransferFromPaths(id: string, paths: string[], to: Folder): Promise<TransferDescription | null>;
  /** Its destination is a new temporary folder, which is watched from the copy's end on. */
  createDownload(id: string, from: Folder, name: string, hostName: string): Promise<TransferDescription>;
  /** Rejects with `SftpUserError` if the user keeps what somebody else has written on the host meanwhile. */
  createUpload(id: string, file: OpenedFile, to: Folder): Promise<TransferDescription>;
  startTransfer(id: string): void;
  skipItems(id: string, paths: string[]): void;
  skipAllFilesWithError(id: string): void;
  /** Also ends the making of a copy, which then rejects with `SftpUserError`. */
  closeTransfer(id: string): Promise<void>;

  /** Takes over a file that was opened by a service host which has died. */
  watchOpenedFile(file: OpenedFile): void;
  discardOpenedFile(file: OpenedFile): Promise<void>;
}

/** Provided by the window. */
export interface TransferQuestionsModule {
  requestTransfer(id: string, question: TransferQuestion): Promise<TransferAnswer>;
}
