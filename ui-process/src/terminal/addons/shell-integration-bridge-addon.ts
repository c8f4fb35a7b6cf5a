import type { ITerminalAddon, Terminal } from "@xterm/xterm";
import {
  drawReportSecret,
  lastLineOfIntegration,
  parseRecordedSequence,
  parseShellIntegrationSequence,
  type ShellIntegrationAction,
  VellmarShellIntegrationIdentifier,
} from "#shared/connecting/shell-integration-sequences.ts";
import type { Dispose } from "#shared/dispose.ts";
import { StateSubject } from "#shared/event-stream.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { deleteRowsAbove } from "../emulator-internals.ts";
import { findRowOf } from "./read-buffer.ts";
import { ShellIntegrationInterpreter } from "./shell-integration-interpreter.ts";

/**
 * Parts of the first typed line; the echo of those after it is left behind on the alternate screen. The line can have
 * overwritten its own beginning, if the shell has taken its prompt for wider than it is, or has recorded the session in
 * a narrower terminal.
 */
const echoedParts = ["printf '\\033[?1049h'", "?1049h", "BASH_REMATCH", "builtin history -d"];

/** Turns what an integrated shell reports into streams. */
export class ShellIntegrationBridgeAddon implements ITerminalAddon {
  readonly onCwdChange = new StateSubject<string>();
  #interpreter = new ShellIntegrationInterpreter();
  /** Takes the reports of a replay. They only help to remove the echo, so nobody outside hears of them. */
  #replayInterpreter: ShellIntegrationInterpreter | undefined;
  #endReplay: Dispose = () => {};
  /** Until a session begins, nobody knows it. */
  #reportSecret = drawReportSecret();
  /** Runs as the next prompt ends. Any later, it would erase what a startup snippet has printed meanwhile. */
  #removeEcho: (() => void) | undefined;
  #hasViKeys = false;
  #disposables = new DisposableStore();

  readonly onShellPrompt = this.#interpreter.onShellPrompt;
  readonly onShellPromptDimensions = this.#interpreter.onShellPromptDimensions;
  readonly onUserInput = this.#interpreter.onUserInput;
  readonly onCommandStarted = this.#interpreter.onCommandStarted;
  readonly onCommandExited = this.#interpreter.onCommandExited;

  activate(terminal: Terminal): void {
    this.#disposables
      .add(this.#interpreter.activate(terminal))
      .add(this.#registerVellmarOSCHandler(terminal));
  }

  dispose(): void {
    this.#endReplay();
    this.#disposables.dispose();
  }

  get reportSecret(): string {
    return this.#reportSecret;
  }

  /**
   * Call this when a session begins. From then on, only reports with this secret count. Any other may be a text that the
   * shell's programs have printed.
   */
  expectReports(secret: string): void {
    this.#reportSecret = secret;
    // The prompt of the former session takes no more input.
    this.#interpreter.endInput();
    this.#endReplay();
    this.#replayInterpreter = undefined;
  }

  /** Call this with what is sent to the shell past the emulator. */
  takeInput(data: string): void {
    this.#interpreter.takeInput(data);
  }

  /** Whether the shell waits at its prompt, as opposed to running a program. */
  get isAtPrompt(): boolean {
    return this.#interpreter.isEditing;
  }

  /** Whether nothing stands behind its prompt either. */
  get isAtEmptyPrompt(): boolean {
    return this.isAtPrompt && this.#interpreter.isLineEmpty;
  }

  get isCursorAtPromptEnd(): boolean {
    return this.#interpreter.isCursorAtPromptEnd;
  }

  /** Whether the shell's line is edited with the keys of vi, where Escape leaves the insert mode. */
  get isEditedWithViKeys(): boolean {
    return this.isAtPrompt && this.#hasViKeys;
  }

  /**
   * Removes the echo of the typed integration from the screen, once it has run. A log holds one for each time that the
   * session was connected.
   */
  cleanUpShellIntegrationOutput(terminal: Terminal, { isReplay = false } = {}): Dispose {
    if (isReplay) {
      this.#replayInterpreter = new ShellIntegrationInterpreter();
      this.#endReplay = this.#replayInterpreter.activate(terminal);
    }
    const interpreter = this.#replayInterpreter ?? this.#interpreter;
    const unsubscribe = interpreter.onCommandExited.subscribe(({ cmd }) => {
      if (cmd?.trim() !== lastLineOfIntegration) return;
      if (!isReplay) unsubscribe();
      this.#removeEcho = () => this.#removeFirstLine(terminal, interpreter);
    });
    return unsubscribe;
  }

  /** The prompt below the echo takes the place of the one before it, which a long echo can have overwritten. */
  #removeFirstLine(terminal: Terminal, interpreter: ShellIntegrationInterpreter): void {
    const { active } = terminal.buffer;
    const prompt = active.baseY + active.cursorY;
    const rows = { from: active.baseY, to: prompt };
    const echo = echoedParts.map((part) => findRowOf(active, part, rows)).find((row) => row !== undefined);
    if (echo === undefined) return;
    deleteRowsAbove(terminal, prompt - echo);
    interpreter.actions.shellPrompt.adjustYPosition(echo - prompt);
  }

  #registerVellmarOSCHandler(terminal: Terminal) {
    return terminal.parser.registerOscHandler(VellmarShellIntegrationIdentifier, (payload) => {
      const replay = this.#replayInterpreter;
      const action = replay
        ? parseRecordedSequence(payload)
        : parseShellIntegrationSequence(payload, this.#reportSecret);
      if (action?.type === "setCwd" && !replay) this.onCwdChange.emit(action.cwd);
      if (action?.type === "setCwd" || action?.type === "viKeys") this.#hasViKeys = action.type === "viKeys";
      if (action) this.#handleVellmarOsc(action, replay ?? this.#interpreter);
      return true;
    });
  }

  #handleVellmarOsc(action: ShellIntegrationAction, interpreter: ShellIntegrationInterpreter): void {
    const { shellPrompt, shellCommand } = interpreter.actions;
    if (action.type === "shellPromptBegins") shellPrompt.setStartPosition();
    if (action.type === "shellPromptEnds") {
      shellPrompt.setEndPosition();
      this.#removeEcho?.();
      this.#removeEcho = undefined;
    }
    if (action.type === "commandStarted") shellCommand.started(action.command);
    if (action.type === "commandExited") shellCommand.exited(action.exitCode);
  }
}
