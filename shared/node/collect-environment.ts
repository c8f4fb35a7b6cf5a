/*
 * Gathers the facts about the machine and the installation into one object, shaped by platform.
 * The caller passes in what the desktop shell knows; the rest is read through a `Machine`, which
 * is the real one unless a test hands in another. Fields common to all platforms are built first,
 * then the switch adds those of Windows, macOS or Linux. Host name, user name and shell have
 * fallbacks, but an unsupported platform throws.
 */
import { execSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import os from "node:os";
import type { CollectedEnvironment, Platform } from "../environment/environment-info.ts";
import { invariant } from "../invariant.ts";
import { logger } from "../logger/logger.ts";

/** The facts that only the desktop shell knows. */
export interface AppFacts {
  /**
   * Must be true by the time the facts are collected, which is the first thing checked.
   */
  isReady: boolean;
  appPath: string;
  userDataPath: string;
  downloadsPath: string;
  version: string;
  locale: string;
  isPackaged: boolean;
}

/**
 * The query is synchronous, so this is also the longest that it may block the process.
 */
const FLATPAK_QUERY_MS = 3000;
const FALLBACK_SHELL = "/bin/bash";

/** The machine's facts, gathered in one object so that tests can replace them. */
export const thisMachine = {
  os,
  platform: process.platform as string,
  exePath: process.execPath,
  env: process.env,
  pathExists: existsSync,
  // `execSync` throws on a timeout or a non-zero exit code, and the caller's fallback depends on
  // that. The encoding makes it return a string instead of a buffer.
  run: (command: string, timeout: number) => execSync(command, { timeout, encoding: "utf8" }),
  description: describeSystem,
};

/**
 * Taken from the real object, so a replacement must have the same members. `platform` is any
 * string there, which lets a test name an unsupported system.
 */
export type Machine = typeof thisMachine;

/** Collects all facts about the installation. Only for the main process, once its shell is ready. */
export function collectInfoAboutEnvironment(app: AppFacts, machine = thisMachine): CollectedEnvironment {
  invariant(app.isReady);
  const { env, exePath } = machine;
  // The defaults apply to undefined only, as when the system's description could not be read and
  // came back as an empty object.
  const { family = "not-detected", full = "not-detected" } = machine.description();
  const common = {
    hostName: getHostName(machine),
    exePath,
    appPath: app.appPath,
    userDataPath: app.userDataPath,
    downloadsPath: app.downloadsPath,
    homePath: machine.os.homedir(),
    appVersion: app.version,
    locale: app.locale,
    isPackaged: app.isPackaged,
    // Only a shell on macOS or Windows could tell that it runs under translation, and ours doesn't.
    isUnderArm64Translation: false,
    osVersion: machine.os.release(),
    osArch: machine.os.arch(),
    osFamily: family,
    osUsername: safeGetUsername(machine),
    osInfo: full,
    isDev: determineIfDevMode(app, machine),
  };
  switch (mapPlatform(machine.platform)) {
    case "win": {
      invariant(env.windir);
      // Windows sets this variable for a 32-bit process on a 64-bit system, where System32 is
      // redirected to the 32-bit folder. Sysnative leads to the real one: with `C:\Windows`,
      // `cmdPath` becomes `C:\Windows\Sysnative\cmd.exe`.
      const system32Path = `${env.windir}\\${"PROCESSOR_ARCHITEW6432" in env ? "Sysnative" : "System32"}`;
      return {
        ...common,
        platform: "win",
        installSource: "Website",
        system32Path,
        powershellPath: `${system32Path}\\WindowsPowerShell\\v1.0\\powershell.exe`,
        cmdPath: `${system32Path}\\cmd.exe`,
        programW6432Path: env.ProgramW6432,
        programFilesPath: env.ProgramFiles,
        localAppDataPath: env.LocalAppData,
      };
    }
    case "mac":
      return {
        ...common,
        platform: "mac",
        installSource: "Website",
        isMacosSandbox: "APP_SANDBOX_CONTAINER_ID" in env,
        shellPath: env.SHELL || FALLBACK_SHELL,
      };
    case "linux": {
      // Both variables are needed: with `FLATPAK_ID` alone the source is still "Flatpak", but the
      // host is neither checked for root access nor asked for its shell.
      const isOfficialFlatpak = "FLATPAK_ID" in env && Boolean(env.VELLMAR_OFFICIAL_FLATPAK);
      return {
        ...common,
        platform: "linux",
        installSource: linuxInstallSource(machine),
        isOfficialFlatpak,
        hasFlatpakHostRootAccess: isOfficialFlatpak && machine.pathExists("/run/host/root"),
        flatpakAppId: env.FLATPAK_ID,
        shellPath: isOfficialFlatpak ? detectFlatpakShell(machine) : env.SHELL || FALLBACK_SHELL,
      };
    }
  }
}

function getHostName({ os }: Machine): string {
  try {
    return os.hostname();
  } catch {
    return "Unknown device";
  }
}

/**
 * Node throws here when the system has no entry for the user, as can happen in a container. That
 * failure is logged even if a variable then supplies the name; a second entry means that none did.
 */
function safeGetUsername({ os, env }: Machine): string | undefined {
  try {
    return os.userInfo().username;
  } catch (error) {
    logger.exception("Get Username: Failed to get OS user info", error);
    const name = env.USER ?? env.LOGNAME ?? env.USERNAME;
    if (name) return name;
    logger.exception("Get Username: fallback to env variables failed", error);
    return undefined;
  }
}

/** The variable decides where it is set; otherwise only a packaged program is in production. */
function determineIfDevMode(app: AppFacts, { env }: Machine): boolean {
  // Only "1" and "0" decide. Any other value, such as "true", counts as not set.
  if (env.VELLMAR_IS_DEV === "1") return true;
  if (env.VELLMAR_IS_DEV === "0") return false;
  return !app.isPackaged;
}

function mapPlatform(platform: string): Platform {
  if (platform === "darwin") return "mac";
  if (platform === "win32") return "win";
  if (platform === "linux") return "linux";
  throw new Error("Unsupported platform");
}

/**
 * `FLATPAK_ID` is tested first and settles the answer whatever the path; the folder of the
 * executable matters only without it.
 */
function linuxInstallSource({ env, exePath }: Machine) {
  if ("FLATPAK_ID" in env) return "Flatpak";
  if (exePath.startsWith("/snap/")) return "Snapcraft";
  return exePath.startsWith("/opt/") ? "Debian Package" : "Custom Linux Distribution";
}

/** Inside the Flatpak, SHELL names the sandbox's shell: the question must reach the host unexpanded. */
function detectFlatpakShell({ env, run }: Machine): string {
  try {
    // Trimming removes the newline that `echo` adds. Without it an empty answer would still count
    // as a shell, and the fallbacks would never be reached.
    return (
      run("flatpak-spawn --host sh -c 'echo $SHELL'", FLATPAK_QUERY_MS).trim() || env.SHELL || FALLBACK_SHELL
    );
  } catch (error) {
    logger.exception("Failed to detect host shell via flatpak-spawn", error);
    return env.SHELL ?? FALLBACK_SHELL;
  }
}

function describeSystem(): { family?: string; full?: string } {
  if (process.platform !== "linux") return { family: os.type(), full: `${os.version()} ${os.release()}` };
  try {
    const release = readFileSync("/etc/os-release", "utf8");
    // With the `m` flag, `^` matches at each line's start, so `NAME` does not match inside
    // `PRETTY_NAME`. The optional quote is skipped and the value ends at the next quote or line
    // end: `NAME="Ubuntu"` gives `Ubuntu`.
    const field = (name: string) => new RegExp(`^${name}="?([^"\n]+)`, "m").exec(release)?.[1];
    return { family: field("NAME"), full: `${field("PRETTY_NAME")} ${os.arch()}` };
  } catch {
    return {};
  }
}
