import { access, constants } from "node:fs/promises";
import { getEnvironment } from "#shared/environment/environment.ts";
import { type FileEntry, makeDriveEntry } from "#shared/files/file-entry.ts";
import { LOCAL_SESSION_ID } from "#shared/files/files-module.ts";
import { FlatpakHostFileSystem } from "../file-systems/flatpak-host-file-system.ts";
import { LocalFileSystem } from "../file-systems/local-file-system.ts";
import { limitConcurrency } from "../limit-concurrency.ts";
import { SessionPath } from "./session-path.ts";
import { failAt, SftpSession } from "./sftp-session.ts";

/** A session on this machine. On Windows, the folder "/" above the drives lists them. */
export class LocalSftpSession extends SftpSession {
  static async connect(): Promise<LocalSftpSession> {
    const environment = getEnvironment();
    const isWindows = environment.platform === "win";
    const isSandboxed = environment.platform === "linux" && environment.hasFlatpakHostRootAccess;
    const client = isSandboxed ? new FlatpakHostFileSystem() : new LocalFileSystem({ isWindows });
    const home = await client.realpath(environment.homePath).catch(() => "/");
    return new LocalSftpSession(client, new SessionPath(home, { isWindows }), LOCAL_SESSION_ID);
  }

  override async changeDirectory(path: string, signal?: AbortSignal): Promise<FileEntry[]> {
    if (this.isPathToLogicalDiskList(path)) {
      this.path = this.path.at("/");
      return this.getLogicalDiskList();
    }
    const fullPath = this.fullPath(path);
    return super.changeDirectory(await this.client.realpath(fullPath).catch(failAt(fullPath)), signal);
  }

  /** The parent of a drive's root is that root itself. */
  isPathToLogicalDiskList(path: string): boolean {
    const target = this.fullPath(path);
    return this.path.isWindows && (target === "/" || (path === ".." && target === this.currentPath));
  }

  override async getLogicalDiskList(): Promise<FileEntry[]> {
    return this.path.isWindows ? listDrives((root) => access(root, constants.R_OK)) : [];
  }
}

/** A dead network drive holds its thread for a while, and all work on files shares four of them. */
const limitTries = limitConcurrency(2);

/** The drives whose root passes `tryRoot`, in the order of their letters. */
export async function listDrives(tryRoot: (root: string) => Promise<void>): Promise<FileEntry[]> {
  const drives = [..."ABCDEFGHIJKLMNOPQRSTUVWXYZ"].map((letter) =>
    limitTries(() => tryRoot(`${letter}:\\`)).then(
      () => [makeDriveEntry(`${letter}:`)],
      () => [],
    ),
  );
  return (await Promise.all(drives)).flat();
}
