import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { FileAttributes } from "../files/file-entry.ts";
import { logger } from "../logger/logger.ts";
import { isTemporaryName } from "../temporary-name.ts";

/**
 * Where an opened file came from. Kept in a file beside its temporary folder, since unsent changes outlive the window
 * and the process that opened it.
 */
interface OpenedFileOrigin {
  filename: string;
  hostName: string;
  /** Of the file itself: the user may have opened a link to it. */
  remotePath: string;
  /** The host's file as it was when it was last fetched or sent. */
  remoteVersion: string;
  /** In case the file has to be made anew: the temporary copy is the user's alone. */
  remoteMode: number;
  /** The version of the temporary copy that the host has. */
  sentVersion: string | undefined;
  /** The unsent files in its folder that the user has been told of. */
  reported?: string[];
}

interface OpenedFileOnDisk {
  tempDirectoryPath: string;
  origin: OpenedFileOrigin;
  /** The names of the edited file, if its host does not have the last changes, and of what was saved beside it. */
  unsent: string[];
}

const EXTENSION = ".json";

/** The backups and locks of editors, and what systems add to a folder. Other hidden files can be the user's. */
const RESIDUE =
  /^[~#]|^\.([#~_!]|DS_Store$|directory$|fuse_hidden|goutputstream-|idea$|nfs[\da-f]{16}|.+[.-]sw[a-px]$)|~$|\.(bak|lock|orig|swp|tmp)$/i;

/** SFTP tells times in whole seconds. */
export const remoteVersionOf = (attrs: FileAttributes | undefined): string =>
  attrs ? `${attrs.size}/${Math.floor(attrs.mtime)}` : "";

/** Differs after every save; undefined while the file is missing. */
export function localVersionOf(path: string): string | undefined {
  try {
    const { ino, size, mtimeNs } = statSync(path, { bigint: true });
    return `${ino}/${size}/${mtimeNs}`;
  } catch {
    return undefined;
  }
}

export function readOrigin(tempDirectoryPath: string): OpenedFileOrigin | undefined {
  try {
    return JSON.parse(readFileSync(tempDirectoryPath + EXTENSION, "utf8"));
  } catch {
    return undefined;
  }
}

export function saveOrigin(tempDirectoryPath: string, origin: OpenedFileOrigin): void {
  try {
    writeFileSync(tempDirectoryPath + EXTENSION, JSON.stringify(origin), { mode: 0o600 });
  } catch (error) {
    logger.exception("The origin of an opened file is not remembered", error);
  }
}

export function forgetOrigin(tempDirectoryPath: string): void {
  try {
    rmSync(tempDirectoryPath + EXTENSION, { force: true });
  } catch {}
}

/**
 * Leaves what the user has saved beside the file, such as a copy in another format. On Windows an application can hold
 * the file, which then goes at a later exit or log-out. A file that may come back leaves its empty folder and its origin.
 */
export function removeOpenedFile(tempDirectoryPath: string, { mayComeBack = false } = {}): void {
  const origin = readOrigin(tempDirectoryPath);
  try {
    if (origin && findSavedBeside(tempDirectoryPath, origin).length > 0) {
      rmSync(join(tempDirectoryPath, origin.filename), { force: true });
    } else if (mayComeBack) {
      for (const { name } of readEntries(tempDirectoryPath))
        rmSync(join(tempDirectoryPath, name), { recursive: true, force: true });
    } else {
      rmSync(tempDirectoryPath, { recursive: true, force: true });
      forgetOrigin(tempDirectoryPath);
    }
  } catch {}
}

/** Finds the files that exist only here: those whose last changes have not reached their hosts, and what was saved beside. */
export const findUnsentFiles = (openedFilesFolder: string): OpenedFileOnDisk[] =>
  findOpenedFiles(openedFilesFolder).filter(({ unsent }) => unsent.length > 0);

/** Finds the opened files that have no unsent changes. */
export const findSentFiles = (openedFilesFolder: string): OpenedFileOnDisk[] =>
  findOpenedFiles(openedFilesFolder).filter(({ origin, unsent }) => !unsent.includes(origin.filename));

/**
 * Removes the files that their hosts have, and what a crash has left of those that were never fetched whole. Called while
 * nothing fetches or sends any. An application may still have a file open, and save it when the program has ended.
 */
export function removeObsoleteFiles(openedFilesFolder: string): void {
  for (const { tempDirectoryPath } of findSentFiles(openedFilesFolder))
    removeOpenedFile(tempDirectoryPath, { mayComeBack: true });
  for (const entry of readEntries(openedFilesFolder)) {
    const path = join(openedFilesFolder, entry.name);
    if (entry.isDirectory() && !readOrigin(path) && readdirSync(path).every(isTemporaryName))
      removeOpenedFile(path);
  }
}

const readEntries = (folder: string) =>
  existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : [];

function findOpenedFiles(openedFilesFolder: string): OpenedFileOnDisk[] {
  const names = readEntries(openedFilesFolder).map(({ name }) => name);
  return names.flatMap((name) => {
    if (!name.endsWith(EXTENSION)) return [];
    const tempDirectoryPath = join(openedFilesFolder, name.slice(0, -EXTENSION.length));
    const origin = readOrigin(tempDirectoryPath);
    if (!origin) return [];
    const version = localVersionOf(join(tempDirectoryPath, origin.filename));
    const isChanged = version !== undefined && version !== origin.sentVersion;
    const unsent = [...(isChanged ? [origin.filename] : []), ...findSavedBeside(tempDirectoryPath, origin)];
    return [{ tempDirectoryPath, origin, unsent }];
  });
}

const findSavedBeside = (tempDirectoryPath: string, { filename }: OpenedFileOrigin): string[] =>
  readEntries(tempDirectoryPath)
    .map(({ name }) => name)
    .filter((name) => name !== filename && !isTemporaryName(name) && !RESIDUE.test(name));
