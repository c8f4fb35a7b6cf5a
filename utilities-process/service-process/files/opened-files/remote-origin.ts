import { readFileSync, rmSync, writeFileSync } from "node:fs";
import type { FileAttributes } from "#shared/files/file-entry.ts";
import { logger } from "#shared/logger/logger.ts";

/** Where an opened file came from. Kept in a file beside its temporary folder, which outlives this process. */
export interface RemoteOrigin {
  filename: string;
  hostName: string;
  /** Of the file itself: the user may have opened a link to it. */
  remotePath: string;
  /** The host's file as it was when it was last fetched or sent. */
  remoteVersion: string;
  /** The version of the temporary copy that the host has. */
  sentVersion: string | undefined;
}

const pathOf = (tempDirectoryPath: string) => `${tempDirectoryPath}.json`;

/** SFTP tells times in whole seconds. */
export const remoteVersionOf = (attrs: FileAttributes | undefined): string =>
  attrs ? `${attrs.size}/${Math.floor(attrs.mtime)}` : "";

export function readOrigin(tempDirectoryPath: string): RemoteOrigin | undefined {
  try {
    return JSON.parse(readFileSync(pathOf(tempDirectoryPath), "utf8"));
  } catch {
    return undefined;
  }
}

export function saveOrigin(tempDirectoryPath: string, origin: RemoteOrigin): void {
  try {
    writeFileSync(pathOf(tempDirectoryPath), JSON.stringify(origin), { mode: 0o600 });
  } catch (error) {
    logger.exception("The origin of an opened file is not remembered", error);
  }
}

export function forgetOrigin(tempDirectoryPath: string): void {
  rmSync(pathOf(tempDirectoryPath), { force: true });
}
