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

/**
 * Lasts as long as the program. A disk that has become read-only mostly holds the usual place for temporary files, too,
 * and the browser also needs one.
 */
function makeTemporaryFolder(): string {
  const places = [tmpdir(), process.env.XDG_RUNTIME_DIR, "/dev/shm"].filter((place) => place !== undefined);
  const place = places.find((folder) => attempt(() => accessSync(folder, constants.W_OK)).ok) ?? tmpdir();
  const folder = mkdtempSync(join(place, "vellmar-"));
  process.env.TMPDIR = folder;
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
