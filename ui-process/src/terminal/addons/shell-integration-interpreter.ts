import type { IMarker, Terminal } from "@xterm/xterm";
import { deepEqual } from "#shared/deep-equal.ts";
import type { Dispose } from "#shared/dispose.ts";
import { StateSubject, Subject } from "#shared/event-stream.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { getTerminalCellDimensions } from "../emulator-internals.ts";
import {
  type BufferPosition,
  type BufferRange,
  getContent,
  getUserInput,
  isCursorAtLineEnd,
} from "./read-buffer.ts";

interface ShellPrompt {
  position: BufferRange;
  content: string[];
}

interface CommandStart {
  cmd: string;
  position: BufferPosition;
}

/** The exit, and the command that has ended with it. */
interface CommandExit extends Partial<CommandStart> {
  /** As the shell has sent it. */
  exitCode: string;
}

/** A position that stays with its line while lines above it are removed. */
interface Place {
  marker: IMarker;
  x: number;
}

/** A marked paste goes into the line as it is, with its line breaks. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the marks begin with one
const markedPaste = /\x1b\[200~.*?\x1b\[201~/gs;
const CTRL_D = "\x04";

/** Derives from a shell's reports where its prompt is, what is typed after it, and which command runs. */
export class ShellIntegrationInterpreter {
  readonly onShellPrompt = new StateSubject<ShellPrompt>();
  /** Where the prompt is in the window; none while it cannot be seen. */
  readonly onShellPromptDimensions = new StateSubject<DOMRect | undefined>();
  readonly onUserInput = new StateSubject<string>();
  readonly onCommandStarted = new Subject<CommandStart>();
  readonly onCommandExited = new Subject<CommandExit>();
  #terminal: Terminal | undefined;
  #start: Place | undefined;
  #end: Place | undefined;
  #lastPrompt: ShellPrompt | undefined;
  #lastCommand: CommandStart | undefined;
  /** A line is being typed: the prompt is the shell's latest output. */
  #isEditing = false;

  readonly actions = {
    shellPrompt: {
      setStartPosition: () => {
        this.#forgetPrompt();
        this.#start = this.#placeOfCursor();
      },
      setEndPosition: () => {
        this.#end?.marker.dispose();
        this.#end = this.#placeOfCursor();
        this.#isEditing = this.#end !== undefined;
        this.#tellPrompt();
      },
      /** Call this when lines above the prompt are removed together with their markers. */
      adjustYPosition: (delta: number) => {
        if (!this.#lastPrompt) return;
        const { start, end } = this.#lastPrompt.position;
        this.#forgetPrompt();
        this.#start = this.#placeAt(start.y + delta, start.x);
        this.#end = this.#placeAt(end.y + delta, end.x);
        this.#tellPrompt();
      },
    },
    shellCommand: {
      started: (cmd: string) => {
        this.#isEditing = false;
        this.#lastCommand = { cmd, position: this.#cursor };
        this.onCommandStarted.emit(this.#lastCommand);
      },
      exited: (exitCode: string) => {
        this.onCommandExited.emit({ ...this.#lastCommand, exitCode });
      },
    },
  };

  activate(terminal: Terminal): Dispose {
    this.#terminal = terminal;
    const listeners = new DisposableStore()
      .add(terminal.onTitleChange(() => this.onUserInput.emit("")))
      .add(terminal.onData((data) => this.takeInput(data)))
      .add(
        terminal.onRender(() => {
          if (this.#isNormalScreen) this.#readScreen();
          else this.onUserInput.emit("");
        }),
      );
    return () => {
      listeners.dispose();
      this.#terminal = undefined;
    };
  }

  /** Call this with what is sent to the shell past the emulator. */
  takeInput(data: string): void {
    if (!this.#isNormalScreen || this.#endsLine(data)) this.endInput();
  }

  /** The line is entered or given up, or its shell is gone. */
  endInput(): void {
    this.#isEditing = false;
    this.onUserInput.emit("");
  }

  /** Whether the shell no longer edits the line after these keys. */
  #endsLine(data: string): boolean {
    const keys = data.replace(markedPaste, "");
    // Inside a line, Ctrl+D erases a character or lists what could follow.
    // biome-ignore lint/suspicious/noControlCharactersInRegex: Enter and Ctrl+C are control characters
    return /[\r\n\x03]/.test(keys) || (keys.includes(CTRL_D) && this.isLineEmpty);
  }

  /** Whether nothing is typed behind the prompt. */
  get isLineEmpty(): boolean {
    const end = this.#positionOf(this.#end);
    const terminal = this.#activeTerminal;
    return !end || (getUserInput(terminal, end) === "" && isCursorAtLineEnd(terminal));
  }

  /** Whether the cursor stands right behind the prompt. A menu that a key has opened at the prompt takes it elsewhere. */
  get isCursorAtPromptEnd(): boolean {
    return deepEqual(this.#positionOf(this.#end), this.#cursor);
  }

  get isEditing(): boolean {
    return this.#isEditing && this.#isNormalScreen;
  }

  get #activeTerminal(): Terminal {
    if (!this.#terminal) throw new Error("Please, activate the interpreter first.");
    return this.#terminal;
  }

  get #isNormalScreen(): boolean {
    return this.#activeTerminal.buffer.active.type === "normal";
  }

  get #cursor(): BufferPosition {
    const { baseY, cursorX, cursorY } = this.#activeTerminal.buffer.active;
    return { x: cursorX, y: baseY + cursorY };
  }

  /** A full-screen program has no prompt to return to. */
  #placeOfCursor(): Place | undefined {
    return this.#isNormalScreen ? this.#placeAt(this.#cursor.y, this.#cursor.x) : undefined;
  }

  #placeAt(line: number, x: number): Place | undefined {
    const marker = this.#activeTerminal.registerMarker(line - this.#cursor.y);
    return marker && { marker, x };
  }

  /** A marker lives as long as its line, and a shell draws its prompt on the same line again at every resize. */
  #forgetPrompt(): void {
    this.#start?.marker.dispose();
    this.#end?.marker.dispose();
    this.#start = undefined;
    this.#end = undefined;
  }

  #positionOf(place: Place | undefined): BufferPosition | undefined {
    return place && !place.marker.isDisposed ? { x: place.x, y: place.marker.line } : undefined;
  }

  #tellPrompt(): void {
    const [start, end] = [this.#positionOf(this.#start), this.#positionOf(this.#end)];
    if (!start || !end) return;
    const position = { start, end };
    const prompt = { position, content: getContent(this.#activeTerminal.buffer.normal, position) };
    if (deepEqual(prompt, this.#lastPrompt)) return;
    this.#lastPrompt = prompt;
    this.onShellPrompt.emit(prompt);
  }

  #readScreen(): void {
    this.#findPromptAfterClear();
    const end = this.#positionOf(this.#end);
    if (this.onShellPromptDimensions.isObserved) this.onShellPromptDimensions.emit(this.#measurePrompt());
    // The echo of a key can come some renders after it.
    if (this.#isEditing && end) this.onUserInput.emit(getUserInput(this.#activeTerminal, end));
  }

  /** A terminal that is cleared keeps only the line with the cursor, which it moves to the top. */
  #findPromptAfterClear(): void {
    if (!this.#isEditing || !this.#end?.marker.isDisposed) return;
    const { x } = this.#end;
    this.#forgetPrompt();
    this.#start = this.#placeAt(this.#cursor.y, 0);
    this.#end = this.#placeAt(this.#cursor.y, x);
    this.#tellPrompt();
  }

  #measurePrompt(): DOMRect | undefined {
    const terminal = this.#activeTerminal;
    const [start, end] = [this.#positionOf(this.#start), this.#positionOf(this.#end)];
    const cell = getTerminalCellDimensions(terminal);
    if (!start || !end || !cell) return undefined;
    // Not before it is needed: measuring forces a layout, and a program's output would have one more at every frame.
    const frame = terminal.element?.getBoundingClientRect();
    if (!frame) return undefined;
    const { viewportY } = terminal.buffer.active;
    return new DOMRect(
      frame.left,
      frame.top + (start.y - viewportY) * cell.height,
      end.x * cell.width,
      (end.y - start.y + 1) * cell.height,
    );
  }
}
