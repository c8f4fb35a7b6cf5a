/*
 * Launches shells and commands directly on the system on which this process runs. Both get the
 * cleaned environment from `shellEnvironment`; a shell is then shaped by `buildShellSpawnArgs`,
 * while a command is left to Node's `shell` option.
 */
import { resolveAccessiblePath } from "#native/local-shells/resolve-accessible-path.ts";
import { LocalShellProvider, type PreparedShell } from "./local-shell-provider.ts";
import type { CommandLine } from "./run-command.ts";
import { shellEnvironment } from "./shell-environment.ts";
import { buildShellSpawnArgs } from "./shell-spawn-args.ts";

export class NativeLocalShellProvider extends LocalShellProvider {
  override validateShell(path: string, mode?: number): Promise<string | null> {
    return resolveAccessiblePath(path, mode);
  }

  protected override getShellValidationErrorMessage(path: string): string {
    return `Can't read ${path} file, please set the correct path to the shell on the Settings screen`;
  }

  override async prepareShell(
    shellPath: string,
    hasShellIntegration: boolean,
    variables: Record<string, string> = {},
  ): Promise<PreparedShell> {
    const shellInjectionDirectory = hasShellIntegration ? this.environment.shellInjectionDirectory : null;
    // Added after the cleaning and last, so these variables win over inherited ones of the same
    // name.
    const env = { ...shellEnvironment(process.env, this.environment), ...variables };
    const spawn = buildShellSpawnArgs({ shellPath, shellInjectionDirectory, env }, this.environment);
    // True for any shell that was asked to integrate, even one that cannot; the base class sorts
    // those out by name.
    return { ...spawn, shellIntegrationInjected: hasShellIntegration };
  }

  protected override commandLine(shellPath: string, command: string): CommandLine {
    const env = shellEnvironment(process.env, this.environment);
    // A single command has no terminal, so none is named.
    delete env.TERM_PROGRAM;
    return { file: command, args: [], shell: shellPath, cwd: this.environment.homePath, env };
  }
}
