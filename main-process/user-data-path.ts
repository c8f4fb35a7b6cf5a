import { accessSync, constants, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";

const folderName = "Vellmar";

/** The default data folder. */
export const usualUserDataPath = () => join(applicationsFolder(), folderName);

/** This instance's data folder. Naming a folder on the command line gives a separate instance. */
export function findUserDataPath(args: string[]): string {
  const { values } = parseArgs({ args, options: { "user-data-dir": { type: "string" } }, strict: false });
  const named = values["user-data-dir"] ?? process.env.VELLMAR_USER_DATA_DIR;
  return typeof named === "string" && named ? resolve(named) : usualUserDataPath();
}

/** The folder holds sockets, whose paths have a limit; the longest of their names has 17 bytes with its slash. */
const longestPaths: Partial<Record<NodeJS.Platform, number>> = { linux: 108 - 17, darwin: 104 - 17 };

/** Makes the data folder if it is missing. Fails if the program cannot work with it. */
export function prepareUserDataPath(path: string): void {
  if (Buffer.byteLength(path) > (longestPaths[process.platform] ?? Number.POSITIVE_INFINITY))
    throw new Error("The path of the data folder is too long");
  mkdirSync(path, { recursive: true, mode: 0o700 });
  accessSync(path, constants.W_OK);
}

function applicationsFolder(): string {
  if (process.platform === "win32") return process.env.APPDATA ?? join(homedir(), "AppData/Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library/Application Support");
  return process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
}
