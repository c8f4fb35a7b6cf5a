import { accessSync, constants, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { BrowserStartError } from "#native/desktop-shell/browser/browser-start-error.ts";
import { type Launch, launch } from "#native/desktop-shell/launch.ts";
import { attempt } from "#shared/result.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import { findUserDataPath, prepareUserDataPath } from "./user-data-path.ts";
import { primaryWindowOptions } from "./windows/primary-window-options.ts";
import { WindowStateKeeper } from "./windows/window-state-keeper.ts";

/** The browser keeps a socket below its place for temporary files, whose path must not exceed 108 bytes. */
const LONGEST_PLACE = 60;

/**
 * The browser does not start without a place for temporary files. The usual one may be on a disk that has become
 * read-only, and `TMPDIR` may name a folder of a session that is over.
 */
function findTemporaryPlace(): void {
  const places = [tmpdir(), "/tmp", process.env.XDG_RUNTIME_DIR, "/dev/shm"];
  const isWritable = (folder: string) => attempt(() => accessSync(folder, constants.W_OK)).ok;
  const place = places.find((folder = "") => folder.length <= LONGEST_PLACE && isWritable(folder));
  if (!place || place === tmpdir()) return;
  // Only the browser minds a long path: local shells keep the user's own.
  if (isWritable(tmpdir())) process.env.VELLMAR_SHELL_TMPDIR = tmpdir();
  process.env.TMPDIR = place;
}

/** Lasts as long as the program. */
function makeTemporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "vellmar-"));
  if (folder.length <= LONGEST_PLACE) process.env.TMPDIR = folder;
  process.once("exit", () => attempt(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 })));
  return folder;
}

export interface ProgramLaunch extends Launch {
  /** The data folder, if the program cannot use it, and why. A temporary one then serves to tell the user. */
  unusableFolder: UnusableFolder | undefined;
}

export interface UnusableFolder {
  path: string;
  reason: unknown;
}

/** Starts the browser with the first primary window, unless a running instance has taken over the arguments. */
export async function launchProgram(args: string[]): Promise<ProgramLaunch | undefined> {
  findTemporaryPlace();
  const path = findUserDataPath(args);
  const launchIn = async (userDataPath: string, unusableFolder?: UnusableFolder) => {
    const launched = await launch({
      userDataPath,
      args,
      firstWindow: primaryWindowOptions(new WindowStateKeeper(userDataPath).savedBounds),
      firstWindowId: settingsWindowId + 1,
      hasDebuggingPort: process.env.VELLMAR_DEBUGGING_PORT === "1",
    });
    return launched && { ...launched, unusableFolder };
  };
  try {
    prepareUserDataPath(path);
    return await launchIn(path);
  } catch (reason) {
    if (reason instanceof BrowserStartError) throw reason;
    return launchIn(makeTemporaryFolder(), { path, reason });
  }
}
