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
  /** The user has been told that the last changes were not sent. */
  isReported?: boolean;
}

interface UnsentFile {
  tempDirectoryPath: string;
  origin: OpenedFileOrigin;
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

export function removeOpenedFile(tempDirectoryPath: string): void {
  rmSync(tempDirectoryPath, { recursive: true, force: true });
  rmSync(tempDirectoryPath + EXTENSION, { force: true });
}

/** Removes what is left of files that were never fetched whole, as after a crash. Called while nothing fetches any. */
export function removeUnfinishedFiles(openedFilesFolder: string): void {
  if (!existsSync(openedFilesFolder)) return;
  for (const entry of readdirSync(openedFilesFolder, { withFileTypes: true })) {
    const path = join(openedFilesFolder, entry.name);
    if (entry.isDirectory() && readdirSync(path).every(isTemporaryName)) removeOpenedFile(path);
  }
}

/** Finds the files that no run of the program has sent, and removes the others. Called while nothing sends any. */
export function findUnsentFiles(openedFilesFolder: string): UnsentFile[] {
  if (!existsSync(openedFilesFolder)) return [];
  const names = readdirSync(openedFilesFolder).filter((name) => name.endsWith(EXTENSION));
  return names.flatMap((name) => {
    const tempDirectoryPath = join(openedFilesFolder, name.slice(0, -EXTENSION.length));
    const origin = readOrigin(tempDirectoryPath);
    if (!origin) return [];
    const version = localVersionOf(join(tempDirectoryPath, origin.filename));
    if (version !== undefined && version !== origin.sentVersion) return [{ tempDirectoryPath, origin }];
    removeOpenedFile(tempDirectoryPath);
    return [];
  });
}
