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
  /** Holds the file's name once the user has been told that it is unsent. */
  reported?: string[];
}

interface OpenedFileOnDisk {
  tempDirectoryPath: string;
  origin: OpenedFileOrigin;
  /** The host does not have its last changes. */
  isUnsent: boolean;
  /** Its folder holds something else, such as a copy in another format or what an editor has left. */
  hasOthersBeside: boolean;
}

const EXTENSION = ".json";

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

/** Whatever else is in its folder stays until the log-out, such as a copy in another format. */
export function removeOpenedFile(tempDirectoryPath: string, filename: string): void {
  removeFile(tempDirectoryPath, filename);
  removeIfUnused(tempDirectoryPath);
}

/**
 * Removes the files that their hosts have. Called when the program ends: an application may still have one open, and save
 * it later, so its folder and its origin stay until the next end.
 */
export function removeSentFiles(openedFilesFolder: string): void {
  for (const name of readNames(openedFilesFolder)) removeIfUnused(join(openedFilesFolder, name));
  for (const { tempDirectoryPath, origin, isUnsent } of findOpenedFiles(openedFilesFolder))
    if (!isUnsent) removeFile(tempDirectoryPath, origin.filename);
}

export function findOpenedFiles(openedFilesFolder: string): OpenedFileOnDisk[] {
  return readNames(openedFilesFolder).flatMap((name) => {
    const tempDirectoryPath = join(openedFilesFolder, name);
    const origin = readOrigin(tempDirectoryPath);
    if (!origin) return [];
    const version = localVersionOf(join(tempDirectoryPath, origin.filename));
    const isUnsent = version !== undefined && version !== origin.sentVersion;
    const hasOthersBeside = readNames(tempDirectoryPath).some((name) => name !== origin.filename);
    return [{ tempDirectoryPath, origin, isUnsent, hasOthersBeside }];
  });
}

const readNames = (folder: string): string[] => (existsSync(folder) ? readdirSync(folder) : []);

function removeFile(tempDirectoryPath: string, filename: string): void {
  try {
    // The name that a hostile server has given its file could lead to another folder.
    if (readdirSync(tempDirectoryPath).includes(filename)) rmSync(join(tempDirectoryPath, filename));
  } catch {
    // On Windows, an application can hold the file, which then stays.
  }
}

function removeIfUnused(tempDirectoryPath: string): void {
  try {
    // What was cut off while it was fetched is of no use.
    if (!readdirSync(tempDirectoryPath).every(isTemporaryName)) return;
    rmSync(tempDirectoryPath, { recursive: true, force: true });
    rmSync(tempDirectoryPath + EXTENSION, { force: true });
  } catch {}
}
