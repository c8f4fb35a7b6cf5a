/*
 * Starts local shells on pseudo-terminals and runs single commands, leaving to subclasses how a
 * path is checked and what exactly is launched. A shell goes through a check of its path,
 * preparation by the subclass, the terminal and its output, and is then handed to the caller
 * through `onReady`. Commands take the same check but go through `runCommand`. Both put their kill
 * function into one shared set while they run, so that everything can be ended at once.
 */
import { constants } from "node:fs";
import { basename } from "node:path";
import { PseudoTerminal } from "#native/pseudo-terminal/pseudo-terminal.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import type { ExecResult, PtyOptions, Shell, ShellCallbacks } from "#shared/connecting/service-provider.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { ConnectionAborted } from "#shared/errors.ts";
import { isUtf8 } from "../charsets.ts";
import type { SessionLogRegistry } from "../session-log/session-log-registry.ts";
import { SecretHandover } from "../shell-integration/secret-handover.ts";
import { getShellIntegrationLines } from "../shell-integration/shell-integration-lines.ts";
import { runLocalShellIntegrationSetup } from "../shell-integration/shell-integration-setup.ts";
import { endedUnasked, finishShell, ShellOutput } from "../shell-output.ts";
import { TypedInput } from "../typed-input.ts";
import { type CommandLine, runCommand } from "./run-command.ts";

const SETTINGS_HINT = "please set the correct path to the shell on the Settings screen";

export interface PreparedShell {
  file: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  /** The shell loads shell integration from its start-up files, if it is a shell that supports that. */
  shellIntegrationInjected: boolean;
}

/** Runs shells of this machine, each on a pseudo-terminal, and single commands through them. */
export abstract class LocalShellProvider {
  /**
   * Read once, when the provider is created; the environment must be set up before that.
   */
  protected environment = getEnvironment();
  #sessionLogs: SessionLogRegistry;
  /** A function that ends each running shell and command. */
  #handles = new Set<() => void>();

  constructor(sessionLogs: SessionLogRegistry) {
    this.#sessionLogs = sessionLogs;
  }

  /**
   * Used for a path that is set but fails the check; an empty path has a message of its own.
   */
  protected abstract getShellValidationErrorMessage(path: string): string;
  /** Returns the path if the file is accessible in this mode of `fs.access`, otherwise null. */
  abstract validateShell(path: string, mode?: number): Promise<string | null>;
  /** What to run on the pseudo-terminal; `variables` are added to the shell's environment. */
  abstract prepareShell(
    path: string,
    hasShellIntegration: boolean,
    variables?: Record<string, string>,
  ): Promise<PreparedShell>;
  protected abstract commandLine(shellPath: string, command: string): CommandLine;

  /**
   * Resolves only when the shell has ended, not when it is ready. A path that cannot be used is
   * reported through `onError` and the promise still resolves, whereas `exec` throws.
   */
  async shell(connection: Connection, options: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    const { delegate, displayLabel: title, shellPath, signal } = connection;
    const problem = await this.#findProblem(shellPath);
    if (problem) {
      delegate.onError({ message: problem, title });
      return;
    }

    const hasShellIntegration = connection.featureSet.includes("ShellIntegration");
    const handover = new SecretHandover(options.reportSecret);
    // The variables of the handover go only to shells that can make use of them: those asked to
    // load integration at start, or those for which there are lines to set it up later.
    const canReport = hasShellIntegration || getShellIntegrationLines(basename(shellPath)).success;
    const variables = canReport ? handover.variables : {};
    const prepared = await this.prepareShell(shellPath, hasShellIntegration, variables);
    if (isIntegratedAtStart(shellPath, prepared)) handover.offer();
    const { term: name, columns, rows } = options;
    const cwd = this.environment.homePath;
    const { charset } = connection.host.getMergedSshConfig();
    // The terminal and `output` need each other. The callback names a constant that is declared
    // below, so it would throw if it were called before the constructor has returned.
    const terminal = new PseudoTerminal(
      { ...prepared, name, columns, rows, cwd, isUtf8: isUtf8(charset) },
      (bytes) => output.write(bytes),
    );
    const output = new ShellOutput({
      connection,
      charset,
      sessionLogs: this.#sessionLogs,
      source: terminal,
      onOutput: callbacks.onOutput,
    });
    const typed = new TypedInput();
    let isClosed = false;
    // The mark is set first, so that the end that follows counts as wanted and is not reported as
    // a failure.
    const kill = () => {
      isClosed = true;
      terminal.kill();
    };
    this.#handles.add(kill);
    const forgetAbort = onAbortSignal(signal, kill);
    // The signal may have been aborted during the awaits above. The shell is then not announced,
    // but its end is still awaited and cleaned up below.
    if (!signal.aborted) {
      const shell = shellHandle({ terminal, typed, kill, shellPath, output, handover, callbacks });
      callbacks.onReady(shell, { status: "unknown" });
      reportShellIntegration(isIntegratedAtStart(shellPath, prepared), callbacks);
    }

    await terminal.exited;
    handover.withdraw();
    forgetAbort();
    this.#handles.delete(kill);
    // An end is a failure only if nobody asked for it. Typing `exit` ends the session normally,
    // while a start-up file that runs `exit 1` gives "The shell has ended".
    const failure = isClosed || typed.mayHaveEndedShell ? undefined : endedUnasked("The shell has ended");
    await finishShell({ connection, output, callbacks, failure });
  }

  async exec({ shellPath, signal }: Connection, command: string): Promise<ExecResult> {
    const problem = await this.#findProblem(shellPath);
    if (problem) throw new Error(problem);
    // Checking the path took time, so an abort in between must keep the command from starting.
    if (signal.aborted) throw new ConnectionAborted();
    const { completion, kill } = runCommand(this.commandLine(shellPath, command));
    this.#handles.add(kill);
    const forgetAbort = onAbortSignal(signal, kill);
    const result = await completion;
    forgetAbort();
    this.#handles.delete(kill);
    // `runCommand` never rejects, so a killed command gives a result like a failed one. Without
    // this second check the caller would take it for the command's own answer.
    if (signal.aborted) throw new ConnectionAborted();
    return result;
  }

  /**
   * Does not wait for the ends. Each shell or command removes its own entry once it has finished.
   */
  closeAllServices(): void {
    for (const kill of this.#handles) kill();
  }

  async #findProblem(shellPath: string): Promise<string | undefined> {
    if (!shellPath) return `Can't find a suitable shell, ${SETTINGS_HINT}`;
    if (await this.validateShell(shellPath, constants.X_OK)) return undefined;
    return this.getShellValidationErrorMessage(shellPath);
  }
}

function shellHandle({
  terminal,
  typed,
  kill,
  shellPath,
  output,
  handover,
  callbacks,
}: {
  terminal: PseudoTerminal;
  typed: TypedInput;
  kill: () => void;
  shellPath: string;
  output: ShellOutput;
  handover: SecretHandover;
  callbacks: ShellCallbacks;
}): Shell {
  const name = basename(shellPath.trim()).toLowerCase();
  const shell: Shell = {
    getType: async () => ({ echoSupported: true, name }),
    sendData(text) {
      // Noted before it is written, so that the record is complete when the shell ends because of
      // this text.
      typed.add(text);
      terminal.write(text);
    },
    // Binary data is not noted in `typed`, so it cannot by itself make the shell's end count as
    // asked for.
    sendBinary: (bytes) => terminal.write(bytes),
    sendSize: (columns, rows) => terminal.resize(columns, rows),
    close: kill,
    setupShellIntegration: () =>
      runLocalShellIntegrationSetup(name, {
        shell,
        output,
        handover,
        onStatus: callbacks.onShellIntegrationStatus,
      }),
  };
  return shell;
}

/** Whether the shell reads the scripts of shell integration as it starts. */
function isIntegratedAtStart(shellPath: string, { shellIntegrationInjected }: PreparedShell): boolean {
  // The flag of the prepared shell is not enough: it can be true for a shell without start-up
  // support, such as dash, which is started without any scripts.
  const lines = getShellIntegrationLines(basename(shellPath), { skipRuntimeShells: true });
  return shellIntegrationInjected && !lines.success && lines.reason === "integration_has_been_installed";
}

/**
 * With integration loaded at start there is no later step to wait for, so both states are reported
 * at once.
 */
function reportShellIntegration(isDone: boolean, callbacks: ShellCallbacks): void {
  if (isDone) {
    callbacks.onShellIntegrationStatus({ type: "started" });
    callbacks.onShellIntegrationStatus({ type: "succeeded" });
  } else {
    callbacks.onShellIntegrationStatus({ type: "skipped" });
  }
}
