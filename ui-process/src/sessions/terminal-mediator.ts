import { protocolToType } from "#shared/analytics/connection-properties.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { extendDelegate } from "#shared/connecting/connection-delegates.ts";
import { ConnectionError, SESSION_ENDED } from "#shared/connecting/connection-error.ts";
import type { Shell, ShellInformation, ShellIntegrationStatus } from "#shared/connecting/service-provider.ts";
import { drawReportSecret } from "#shared/connecting/shell-integration-sequences.ts";
import { Subject } from "#shared/event-stream.ts";
import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import {
  DISABLE_ALT_BUFFER,
  DISABLE_MOUSE_EVENTS,
  HIDE_CURSOR,
  SHOW_CURSOR,
} from "#shared/terminal/control-sequences.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { earlyTyping } from "../terminal/early-typing.ts";
import { InterruptedTyping } from "../terminal/interrupted-typing.ts";
import { joinToOneCommand } from "../terminal/one-command.ts";
import type { TerminalApi } from "../terminal/terminal-api.ts";
import { CommandPrompt } from "./command-prompt.ts";
import { HeldTyping } from "./held-typing.ts";
import { LinesForNextShell, splitByShell } from "./lines-for-next-shell.ts";
import type { ShellBridge, ShellProvider } from "./terminal-sharing.ts";

export type ResolveShellProvider = (connection: Connection) => ShellProvider;

interface StartOptions {
  /** The terminal type that is reported to the remote side. */
  termString: string;
  /** What the session has printed stays when it ends, as a recording would show it. */
  toSessionLogAfterDisconnect?: boolean;
}

type ExecOutcome = { success: true; output: string } | { success: false; error: Error };

interface BackgroundTask {
  kind: string;
  run: () => Promise<void>;
  /** Called if the connection ends before this task has started. */
  drop: () => void;
}

/** How long to wait for a shell's integration to be set up. After that, the shell is used without it. */
const LONGEST_SET_UP_MS = 10_000;
const CTRL_C = "\x03";
/** The next session would get these as if they were typed, in a password, too. */
const DISABLE_FOCUS_REPORTS = "\x1b[?1004l";
const DISABLE_BRACKETED_PASTE = "\x1b[?2004l";
const SET_NORMAL_CURSOR_KEYS = "\x1b[?1l";
const SET_NUMERIC_KEYPAD = "\x1b>";
const SET_DEFAULT_BACKGROUND_COLOR = "\x1b[49m";
const SET_DEFAULT_FOREGROUND_COLOR = "\x1b[39m";

const encoder = new TextEncoder();
const encoded = new Uint8Array(64 * 1024);

/** Encodes into the same memory each time, since new memory for all output takes much longer. */
function countUtf8Bytes(text: string): number {
  let bytes = 0;
  for (let rest = text; rest; ) {
    const { read, written } = encoder.encodeInto(rest, encoded);
    bytes += written;
    rest = rest.slice(read);
  }
  return bytes;
}

/** Joins a terminal of the window with the shell at the other end of its connection. */
export class TerminalMediator {
  readonly id: string;
  readonly terminalApi: TerminalApi;
  readonly prompt: CommandPrompt;
  readonly heldTyping: HeldTyping;
  readonly linesForNextShell: LinesForNextShell;
  readonly multiplayerShellBridge: ShellBridge;
  readonly onShellReady = new Subject<[Shell, ShellInformation]>();
  readonly onShellIntegrationStatus = new Subject<ShellIntegrationStatus>();
  readonly onExit = new Subject<number>();
  readonly onShellOutput = new Subject<string>();
  /** Emits after the lost connection has been cleaned up. */
  readonly onError = new Subject<ConnectionError>();
  readonly onDisconnect = new Subject<string | undefined>();
  /** The user has run a script where they type. */
  readonly onSnippetRun = new Subject<string>();
  /** What this terminal has missed, without a session or control, of a line that is typed into several. */
  readonly interruptedBroadcast = new InterruptedTyping();
  readonly disposables = new DisposableStore();
  readonly #resolveShellProvider: ResolveShellProvider;
  /** Set while the connection is being made. */
  #abortPendingConnection: (() => void) | undefined;
  #connection: Connection | undefined;
  /** The session has ended, and its output stays readable. */
  #isRecorded = false;
  #shell: Shell | undefined;
  #sessionInfo: ShellInformation | undefined;
  #shellIntegrationStatus: ShellIntegrationStatus | undefined;
  #wasSetUpLate = false;
  #tasks: BackgroundTask[] = [];
  #isWorking = false;
  #outputSize = 0;
  #sessionsOver: Promise<void> = Promise.resolve();
  /** Resolves once nothing that the last session has switched on is left. */
  #tidied: Promise<void> = Promise.resolve();

  constructor(options: {
    id: string;
    terminalApi: TerminalApi;
    multiplayerShellBridge: ShellBridge;
    getShellProvider: ResolveShellProvider;
  }) {
    const { id, terminalApi, multiplayerShellBridge, getShellProvider } = options;
    this.id = id;
    this.terminalApi = terminalApi;
    this.prompt = new CommandPrompt(terminalApi);
    this.heldTyping = new HeldTyping(terminalApi, this.prompt);
    this.linesForNextShell = new LinesForNextShell(
      this.prompt,
      terminalApi.shellIntegrationBridgeAddon,
      (lines) => this.#enter(lines),
    );
    this.multiplayerShellBridge = multiplayerShellBridge;
    this.#resolveShellProvider = (connection) =>
      connection.protocol === "stream"
        ? multiplayerShellBridge.participantShellProvider
        : getShellProvider(connection);
    this.disposables
      .add(terminalApi.onData.subscribe((text) => multiplayerShellBridge.processTerminalData(text)))
      .add(terminalApi.onTypedData.subscribe((keys) => this.#takeTyping(keys)))
      .add(terminalApi.onBinary.subscribe((bytes) => multiplayerShellBridge.processTerminalData(bytes)))
      .add(terminalApi.onResize.subscribe(() => this.#sendSize()))
      .add(
        terminalApi.onFocus.subscribe(() => {
          const canTake = this.isShellReady || this.heldTyping.isHolding;
          earlyTyping.deliver(id, canTake ? (text) => terminalApi.type(text) : undefined);
        }),
      );
  }

  get sessionInfo(): ShellInformation | undefined {
    return this.#sessionInfo;
  }

  get isShellReady(): boolean {
    return this.#shell !== undefined;
  }

  get currentConnection(): Connection | undefined {
    return this.#connection;
  }

  /** Opens a shell. What the connection reports goes through this mediator to its delegate. */
  startConnection(connection: Connection, options: StartOptions): void {
    if (this.#abortPendingConnection) throw new Error("Connection has been started already");
    if (this.#connection) throw new Error("Connection has been established already");
    const attempt = this.#observe(connection, options);
    this.#connection = attempt;
    this.#abortPendingConnection = () => attempt.abort();
    this.#shellIntegrationStatus = undefined;
    this.#wasSetUpLate = false;

    const { cols: columns, rows } = this.terminalApi.size;
    const provider = this.#resolveShellProvider(attempt);
    const reportSecret = drawReportSecret();
    this.terminalApi.shellIntegrationBridgeAddon.expectReports(reportSecret);
    const isCurrent = () => this.#connection?.abortController === attempt.abortController;
    let hasPrinted = false;
    const callbacks = {
      onReady: (shell: Shell, information: ShellInformation) => {
        // The connection was closed while the shell was opening.
        if (!isCurrent()) return shell.close();
        this.#openShell(shell, information);
      },
      onShellIntegrationStatus: (status: ShellIntegrationStatus) => {
        if (isCurrent()) this.#takeShellIntegrationStatus(status);
      },
      onOutput: (text: string) => {
        if (!hasPrinted) {
          hasPrinted = true;
          this.#sendSize();
        }
        return this.#takeOutput(text);
      },
      onExit: (status: number) => this.onExit.emit(status),
      onFinished() {},
    };
    const session = Promise.try(() =>
      provider.shell(attempt, { rows, columns, term: options.termString, reportSecret }, callbacks),
    ).catch((error: Error) =>
      attempt.delegate.onError({ message: error.message, title: attempt.displayLabel }),
    );
    this.#sessionsOver = Promise.allSettled([this.#sessionsOver, session]).then(() => {});
  }

  /** Resolves when every session started so far has ended and its log is on disk, or its process is gone. */
  untilSessionsAreOver(): Promise<void> {
    return this.#sessionsOver;
  }

  /** Wraps the connection's delegate so that it keeps this mediator's state up to date. */
  #observe(connection: Connection, { toSessionLogAfterDisconnect }: StartOptions): Connection {
    const { analyticsHelper, delegate, signal } = connection;
    // Events from a connection that has been cleaned up are ignored.
    const isCurrent = () => this.#connection?.signal === signal;
    const observed = extendDelegate(delegate, {
      onDisconnect: (reason) => {
        if (!isCurrent()) return;
        if (this.isShellReady) {
          analyticsHelper?.connectionClosed({
            sessionLogSize: this.getOutputSizeInMb(),
            connectionID: connection.id,
            connectionClosedAt: Date.now(),
          });
        } else if (ConnectionError.isCanceledByUser(reason)) {
          analyticsHelper?.connectionFailed({ failureReason: "Canceled" });
        }
        delegate.onDisconnect(reason);
        if (toSessionLogAfterDisconnect && this.#connection) {
          this.#isRecorded = true;
          this.#connection = this.#connection.clone({ protocol: "session-log" });
          void this.terminalApi.write(HIDE_CURSOR);
          return;
        }
        this.cleanUpAfterDisconnect();
        this.onDisconnect.emit(reason);
      },
      onError: (failure) => {
        if (!isCurrent()) return;
        // A recording does not care who has ended its session.
        if (toSessionLogAfterDisconnect && failure.errorType === SESSION_ENDED)
          return observed.onDisconnect();
        delegate.onError(failure);
        this.cleanUpAfterDisconnect();
        const { message, errorCode: code, errorType: type, isLoginRefused } = failure;
        this.onError.emit(new ConnectionError(message, { code, type, isLoginRefused }));
        void this.terminalApi.write(HIDE_CURSOR);
      },
      chooseKeyloomRegularPasskeys: (passkeys, failure) => {
        if (!isCurrent()) return;
        delegate.chooseKeyloomRegularPasskeys(passkeys, failure);
        this.cleanUpAfterDisconnect();
      },
      chooseKeyloomSecurityPasskeys: (passkeys, failure, updatedPasskeys) => {
        if (!isCurrent()) return;
        delegate.chooseKeyloomSecurityPasskeys(passkeys, failure, updatedPasskeys);
        this.cleanUpAfterDisconnect();
      },
    });
    return connection.clone({ delegate: observed });
  }

  #openShell(shell: Shell, information: ShellInformation): void {
    this.#shell = shell;
    this.#sessionInfo = information;
    this.#abortPendingConnection = undefined;
    this.prompt.reset();
    this.multiplayerShellBridge.setShell(shell);
    const { protocol, id, analyticsHelper } = this.#connection!;
    // The previous session's output stays intact. Mosh begins by clearing the screen.
    void this.terminalApi.write(
      (protocol === "mosh" ? this.#toNewScreen() : this.#toNewLine()) + SHOW_CURSOR,
    );
    analyticsHelper?.connectionEstablished({ type: protocolToType(protocol), connectionID: id });
    // The log of a remote session holds the echo of the integration that was typed into it.
    if (protocol === "session-log") {
      this.terminalApi.setUpHookToCleanUpIntegrationShellCommandFromViewport({ isReplay: true });
    }
    this.#sendSize();
    this.onShellReady.emit([shell, information]);
  }

  #takeTyping(keys: string): void {
    if (keys === CTRL_C) this.linesForNextShell.drop();
    if (this.isShellReady) this.prompt.takeInput(keys);
    if (keys.includes("\r") && !this.isShellIntegrationSucceeded()) this.#wasSetUpLate = true;
  }

  #takeShellIntegrationStatus(status: ShellIntegrationStatus): void {
    if (status.type === "started" && this.#connection?.protocol !== "local") {
      this.terminalApi.setUpHookToCleanUpIntegrationShellCommandFromViewport();
    }
    this.setShellIntegrationStatus(status);
  }

  /** Resolves once the text is rendered, which keeps the shell from being read faster than that. */
  #takeOutput(text: string): Promise<void> {
    this.#outputSize += countUtf8Bytes(text);
    const drawn = this.terminalApi.write(text);
    this.onShellOutput.emit(text);
    return drawn;
  }

  #sendSize(): void {
    const { cols, rows } = this.terminalApi.size;
    this.#shell?.sendSize(cols, rows);
  }

  /** Ends the session or the attempt; settles once that has happened, and rejects when it ends in an error. */
  disconnect(): Promise<void> {
    this.#abortPendingConnection?.();
    if (!this.#shell || this.#isRecorded) {
      this.cleanUpAfterDisconnect();
      return Promise.resolve();
    }
    const listeners = new DisposableStore();
    const ended = new Promise<void>((resolve, reject) => {
      listeners.add(this.onDisconnect.subscribe(() => resolve())).add(this.onError.subscribe(reject));
    }).finally(() => listeners.dispose());
    this.#shell.close();
    return ended;
  }

  cleanUpAfterDisconnect(): void {
    this.#connection = undefined;
    this.heldTyping.drop();
    this.#isRecorded = false;
    this.linesForNextShell.drop();
    this.multiplayerShellBridge.stopMultiplayer();
    this.#abortPendingConnection = undefined;
    this.#shell = undefined;
    this.#sessionInfo = undefined;
    this.multiplayerShellBridge.setShell(undefined);
    for (const task of this.#tasks.splice(0)) task.drop();
    if (this.disposables.isDisposed) return;
    this.#tidied = this.#tidyScreen();
  }

  /** Prints a line of the program's own below what the ended session has left. */
  async printNotice(text: string): Promise<void> {
    await this.#tidied;
    await this.terminalApi.write(`${this.#toNewLine()}\x1b[0m${text}`);
  }

  /** Moves the cursor, unless it stands at the beginning of a line. */
  #toNewLine(): string {
    return this.terminalApi.terminal.buffer.active.cursorX > 0 ? "\r\n" : "";
  }

  /** Scrolls all that the screen shows out of it. */
  #toNewScreen(): string {
    const { rows } = this.terminalApi.size;
    const { active } = this.terminalApi.terminal.buffer;
    let used = rows;
    while (used > 0 && !active.getLine(active.baseY + used - 1)?.translateToString(true)) used--;
    return `\x1b[${rows}H${"\n".repeat(used)}`;
  }

  async #tidyScreen(): Promise<void> {
    await this.terminalApi.write(
      DISABLE_MOUSE_EVENTS +
        DISABLE_FOCUS_REPORTS +
        DISABLE_BRACKETED_PASTE +
        SET_NORMAL_CURSOR_KEYS +
        SET_NUMERIC_KEYPAD +
        SHOW_CURSOR +
        SET_DEFAULT_BACKGROUND_COLOR +
        SET_DEFAULT_FOREGROUND_COLOR,
    );
    // On the normal screen this would only move the cursor to the top, and the next session would overwrite the old
    // text.
    const { active } = this.terminalApi.terminal.buffer;
    if (active.type === "alternate") await this.terminalApi.write(DISABLE_ALT_BUFFER);
  }

  dispose(): void {
    // There is nobody left to report a failure to.
    this.disconnect().catch(() => {});
    this.multiplayerShellBridge.stopMultiplayer();
    this.disposables.dispose();
  }

  getOutputSizeInMb(): number {
    return this.#outputSize / 1024 / 1024;
  }

  setCurrentConnection(connection: Connection | undefined): void {
    this.#connection = connection;
  }

  // Shell integration

  setupShellIntegration(): Promise<boolean> {
    this.#wasSetUpLate = true;
    return this.#shell?.setupShellIntegration() ?? Promise.resolve(false);
  }

  /** Shell integration was set up in a session that may have left its first directory. */
  get wasSetUpLate(): boolean {
    return this.#wasSetUpLate;
  }

  setShellIntegrationStatus(status: ShellIntegrationStatus): void {
    this.#shellIntegrationStatus = status;
    this.onShellIntegrationStatus.emit(status);
  }

  /** Undefined until the current connection has reported one. */
  get shellIntegrationStatus(): ShellIntegrationStatus | undefined {
    return this.#shellIntegrationStatus;
  }

  /** Settles once the shell's integration has been set up, successfully or not. */
  untilSetUp(): Promise<void> {
    return new Promise((resolve) => {
      const isOver = () => (this.#shellIntegrationStatus?.type ?? "started") !== "started";
      if (isOver()) return resolve();
      const end = () => {
        clearTimeout(limit);
        stop();
        resolve();
      };
      const limit = setTimeout(end, LONGEST_SET_UP_MS);
      const stop = this.onShellIntegrationStatus.subscribe(() => isOver() && end());
    });
  }

  isShellIntegrationSucceeded(): boolean {
    return this.#shellIntegrationStatus?.type === "succeeded";
  }

  // Commands that run beside the shell, one at a time

  /** The result also tells whether a newer command of the same kind is waiting, which makes this one outdated. */
  execInBackground({ command, kind }: { command: string; kind: string }): Promise<{
    result: ExecOutcome;
    hasFollowingPendingExecutions: boolean;
  }> {
    return new Promise((resolve) => {
      const answer = (result: ExecOutcome) =>
        resolve({
          result,
          hasFollowingPendingExecutions: this.#tasks.some((task) => task.kind === kind),
        });
      this.#enqueue({
        kind,
        run: async () => answer(await this.execInBackgroundUnsafe(command)),
        drop: () => answer({ success: false, error: new Error("No established connection for exec") }),
      });
    });
  }

  async execInBackgroundUnsafe(command: string): Promise<ExecOutcome> {
    const connection = this.#connection;
    if (!connection) return { success: false, error: new Error("No established connection for exec") };
    if (connection.protocol === "stream") {
      return { success: false, error: new Error("exec not supported for Multiplayer connections") };
    }
    try {
      const provider = this.#resolveShellProvider(connection);
      const { exitCode, data } = await provider.exec(connection, command);
      if (exitCode === 0) return { success: true, output: data };
      return { success: false, error: new ConnectionError(data, { code: exitCode }) };
    } catch (error) {
      return { success: false, error: failureOf(error) };
    }
  }

  /** The shell's name; undefined if the other end is not a real shell. It waits for no other command. */
  async getShell(): Promise<string | undefined> {
    const type = await this.#shell?.getType().catch(() => null);
    return type?.echoSupported ? type.name : undefined;
  }

  #enqueue(task: BackgroundTask): void {
    this.#tasks.push(task);
    void this.#work();
  }

  async #work(): Promise<void> {
    if (this.#isWorking) return;
    this.#isWorking = true;
    for (let task = this.#tasks.shift(); task; task = this.#tasks.shift()) {
      await task
        .run()
        .catch((error) => logger.exception("A background task of a terminal has failed", error));
    }
    this.#isWorking = false;
  }

  // Snippets

  pasteSnippet(script: string): void {
    this.terminalApi.focus();
    this.terminalApi.paste(script);
  }

  /** Pastes a script and presses Enter. With `skipAutoFocus` it runs in this terminal alone, also while that broadcasts. */
  execSnippet(script: string, { skipAutoFocus = false } = {}): void {
    const [lines = "", ...linesForNextShell] = splitByShell(script);
    if (this.#enter(lines)) this.linesForNextShell.keep(linesForNextShell);
    if (skipAutoFocus) return;
    if (this.terminalApi.isAttachedToDOM) this.terminalApi.focus();
    this.onSnippetRun.emit(script);
  }

  /** Returns whether the shell gets them. They go past the emulator, which would broadcast them. */
  #enter(lines: string): boolean {
    const { terminalApi, prompt, multiplayerShellBridge } = this;
    const text = this.#asOneCommand(lines);
    // As a key, a tab would complete a word.
    const isMarked = terminalApi.terminal.modes.bracketedPasteMode;
    const keys = `${terminalApi.keysOfPaste(isMarked ? text : text.replace(/\t+/g, " "))}\r`;
    if (!multiplayerShellBridge.processTerminalData(keys)) return false;
    prompt.takeInput(keys);
    terminalApi.shellIntegrationBridgeAddon.takeInput(keys);
    return true;
  }

  /** Of several lines, bash would run the rest after Ctrl+C, and older versions take them for the answer to a question. */
  #asOneCommand(lines: string): string {
    const { isAtPrompt } = this.terminalApi.shellIntegrationBridgeAddon;
    // Of the shells on other hosts, only bash reports its prompt.
    const isBash = this.#connection?.protocol !== "local" || this.#connection.shellPath.endsWith("bash");
    const isForBash = isAtPrompt && isBash && this.prompt.isLineEmpty;
    return isForBash && lines.includes("\n") ? joinToOneCommand(lines) : lines;
  }
}
