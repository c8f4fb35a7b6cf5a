/*
 * Runs shells and commands of the host system from within the sandbox. Checks and single commands
 * go through `flatpak-spawn --host`, while an interactive shell gets its terminal through
 * `host-spawn`. Before a shell with integration starts, the scripts are copied into the home
 * folder, and a flag on the provider keeps later shells from copying them again.
 */
import { execFile } from "node:child_process";
import { constants } from "node:fs";
import { cp } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { hasCode } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { LocalShellProvider, type PreparedShell } from "./local-shell-provider.ts";
import type { CommandLine } from "./run-command.ts";
import { applyLangEnv } from "./shell-environment.ts";
import { buildShellSpawnArgs } from "./shell-spawn-args.ts";

/** Only these variables tell the host system what the terminal can do. */
const terminalVariables = { TERM: "xterm-256color", TERM_PROGRAM: "Vellmar", COLORTERM: "truecolor" };

/**
 * Modes without an entry, such as `F_OK`, fall back to `-e`, which asks only whether the path
 * exists.
 */
const testFlags: Record<number, string> = {
  [constants.X_OK]: "-x",
  [constants.W_OK]: "-w",
  [constants.R_OK]: "-r",
};

/** Runs shells of the host system from inside the official Flatpak. */
export class FlatpakLocalShellProvider extends LocalShellProvider {
  #shellIntegrationSynced = false;

  override async validateShell(path: string, mode: number = constants.F_OK): Promise<string | null> {
    try {
      await promisify(execFile)("flatpak-spawn", ["--host", "test", testFlags[mode] ?? "-e", path]);
      return path;
    } catch (error) {
      // `test` exits with 1 when its condition is false, which is an ordinary answer. Any other
      // failure means that the check itself did not run, so it is logged, yet the caller gets null
      // in both cases.
      const isMissing = hasCode(error, 1);
      if (!isMissing) logger.exception("Shell validation failed", error);
      return null;
    }
  }

  protected override getShellValidationErrorMessage(path: string): string {
    return `Can't access ${path} on the host system. The shell may not exist or the Flatpak sandbox lacks permission to reach it. Please set the correct path to the shell on the Settings screen`;
  }

  override async prepareShell(
    shellPath: string,
    hasShellIntegration: boolean,
    added: Record<string, string> = {},
  ): Promise<PreparedShell> {
    // If the copy fails, this is null and the shell starts without integration instead of not at
    // all.
    const shellInjectionDirectory = hasShellIntegration ? await this.syncShellIntegrationFiles() : null;
    // The `LANG` of this process is not passed in, so the host's own list of locales decides.
    const env = { ...applyLangEnv(terminalVariables, this.environment, "host"), ...added };
    const spawn = buildShellSpawnArgs({ shellPath, shellInjectionDirectory, env }, this.environment);
    const variables = { ...spawn.env };
    // Arguments here mean bash with `--rcfile`, which a login shell would ignore. So `-l` is left
    // out and this variable is set instead, before the names are joined below.
    if (spawn.args.length > 0) variables.VELLMAR_SIMULATE_SHELL_LOGIN = "yes";
    // `--env` carries names only, so `env` must hold the values.
    return {
      file: "host-spawn",
      args: [
        ...["--pty", "--cwd", this.environment.homePath, "--env", Object.keys(variables).join(","), "--"],
        spawn.file,
        ...(spawn.args.length > 0 ? spawn.args : ["-l"]),
      ],
      env: { ...process.env, ...variables },
      shellIntegrationInjected: shellInjectionDirectory !== null,
    };
  }

  /**
   * `--watch-bus` ends the host's command along with `flatpak-spawn`; killing the local process
   * group would not reach it.
   */
  protected override commandLine(shellPath: string, command: string): CommandLine {
    const { homePath } = this.environment;
    const variables = Object.entries(applyLangEnv({}, this.environment, "host"));
    return {
      file: "flatpak-spawn",
      args: [
        "--host",
        "--watch-bus",
        `--directory=${homePath}`,
        ...variables.map(([name, value]) => `--env=${name}=${value}`),
        shellPath,
        "-c",
        command,
      ],
      env: process.env,
      cwd: homePath,
    };
  }

  /** Copies the start-up scripts to where the host system's shells can read them, and returns that folder. */
  async syncShellIntegrationFiles(): Promise<string | null> {
    const folder = join(this.environment.homePath, ".local", "share", "vellmar", "shell-integration");
    if (this.#shellIntegrationSynced) return folder;
    try {
      await cp(this.environment.shellInjectionDirectory, folder, { recursive: true });
      // Set only after a complete copy, so that the next shell tries again after a failure.
      this.#shellIntegrationSynced = true;
      return folder;
    } catch (error) {
      logger.exception("Failed to sync shell integration files", error);
      return null;
    }
  }
}
