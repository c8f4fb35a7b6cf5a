import { execFile } from "node:child_process";
import { constants } from "node:fs";
import { realpath } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import { type EnvironmentInfo, getEnvironment } from "#shared/environment/environment.ts";
import { logger } from "#shared/logger/logger.ts";
import { resolveAccessiblePath } from "./resolve-accessible-path.ts";

type ShellValidator = (path: string) => Promise<string | null>;

/** Returns the path if it is a program that this user may run. */
const validateShell: ShellValidator = (path) => resolveAccessiblePath(path, constants.X_OK);

/** The shells that this user can run, each once. */
export async function detectRunnableShells(): Promise<string[]> {
  const environment = getEnvironment();
  if (environment.platform === "win") return detectWindowsShellList();
  const listed = [...new Set(await detectUnixShells())];
  // The host's files cannot be checked from inside the sandbox.
  if (environment.platform === "linux" && environment.isOfficialFlatpak) return listed;

  const shells = new Map<string, string>();
  for (const path of listed) {
    if (!(await validateShell(path))) continue;
    // "/bin" is often a link to "/usr/bin". The file's own link is not followed: "sh" and "rbash" behave by their names.
    const place = join(await realpath(dirname(path)), basename(path));
    if (!shells.has(place) || path === environment.shellPath) shells.set(place, path);
  }
  return [...shells.values()];
}

/** The shells that this machine offers its users: those of "/etc/shells". */
export async function detectUnixShells(): Promise<string[]> {
  const environment = getEnvironment();
  const isFlatpak = environment.platform === "linux" && environment.isOfficialFlatpak;
  const grep = ["grep", "^[^#]", "/etc/shells"];
  // Inside the sandbox, read the host system's list.
  const [command, ...args] = isFlatpak ? ["flatpak-spawn", "--host", ...grep] : grep;
  try {
    const { stdout } = await promisify(execFile)(command!, args);
    return stdout.split(/\r?\n/).filter(Boolean);
  } catch (error) {
    logger.exception("Failed to detect shells", error);
    throw error;
  }
}

export async function detectWindowsShellList(
  environment: EnvironmentInfo = getEnvironment(),
  validate = validateShell,
): Promise<string[]> {
  if (environment.platform !== "win") return [];
  const { powershellPath, cmdPath, system32Path } = environment;
  const hasWsl = environment.isWindowsAndAtLeastVersion((versions) => versions.fallCreatorsUpdateVersion);
  const candidates = [powershellPath, cmdPath, `${system32Path}\\${hasWsl ? "wsl.exe" : "bash.exe"}`];
  const usable = await Promise.all(candidates.map(validate));
  return [...usable, await detectWindowsGitBash(environment, validate)].filter((path) => path !== null);
}

async function detectWindowsGitBash(
  environment: EnvironmentInfo = getEnvironment(),
  validate = validateShell,
): Promise<string | null> {
  if (environment.platform !== "win") return null;
  const { programW6432Path, programFilesPath, localAppDataPath } = environment;
  for (const [folder, path] of [
    [programW6432Path, "\\Git\\bin\\bash.exe"],
    [programW6432Path, "\\Git\\usr\\bin\\bash.exe"],
    [programFilesPath, "\\Git\\bin\\bash.exe"],
    [programFilesPath, "\\Git\\usr\\bin\\bash.exe"],
    [localAppDataPath, "\\Programs\\Git\\bin\\bash.exe"],
  ] as const) {
    const found = folder && (await validate(folder + path));
    if (found) return found;
  }
  return null;
}
