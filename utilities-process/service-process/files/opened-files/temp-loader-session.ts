import { mkdirSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { join } from "node:path";
import { getEnvironment } from "#shared/environment/environment.ts";
import { OPENED_FILES_FOLDER, TEMP_SESSION_ID } from "#shared/files/files-module.ts";
import { LocalFileSystem } from "../file-systems/local-file-system.ts";
import { SessionPath } from "../sessions/session-path.ts";
import { failAt, SftpSession } from "../sessions/sftp-session.ts";

const FOLDER_PREFIX = "opened-";

/** The folder in which remote files lie while they are open in local applications, each in a folder of its own. */
export class TempLoaderSession extends SftpSession {
  static connect(): TempLoaderSession {
    const { platform, userDataPath } = getEnvironment();
    const system = { isWindows: platform === "win" };
    let folder = join(userDataPath, OPENED_FILES_FOLDER);
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
    } catch {
      folder = userDataPath;
    }
    return new TempLoaderSession(
      new LocalFileSystem(system),
      new SessionPath(folder, system),
      TEMP_SESSION_ID,
    );
  }

  /** Only the user can enter the new folder. */
  async createTempFolderForFile(): Promise<string> {
    return this.fullPath(await mkdtemp(this.fullPath(FOLDER_PREFIX)).catch(failAt(this.currentPath)));
  }

  /** Whether the path is of a folder that `createTempFolderForFile` has made, here or in an earlier process. */
  isTempFolder(path: string): boolean {
    const start = this.fullPath(FOLDER_PREFIX);
    return path.startsWith(start) && this.path.isPlainName(path.slice(start.length));
  }
}
