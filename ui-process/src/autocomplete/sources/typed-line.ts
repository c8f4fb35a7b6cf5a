import type { Dispose } from "#shared/dispose.ts";
import { hasControlCharacter } from "#shared/terminal/control-characters.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { getClearLineSequence } from "../../sessions/terminal-input.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";
import { isCursorAtLineEnd } from "../../terminal/addons/read-buffer.ts";

interface LineListeners {
  /** The user has pressed a key that goes to the shell. */
  onKey(): void;
  /** The shell shows what the user has typed, and the cursor is at its end. */
  onTyped(text: string): void;
  /** There is nothing to complete any more. */
  onLeft(): void;
}

const DELETE = "\x7f";
/** Backspace in its two forms, and Ctrl+W. */
const erasingKeys = [DELETE, "\b", "\x17"];
/** The up arrow in its two forms, and Ctrl+P. */
const recallingKeys = ["\x1b[A", "\x1bOA", "\x10"];
/** Ctrl+R and Ctrl+S: what is typed after them searches the shell's history. */
const searchKeys = ["\x12", "\x13"];
/** The End key in its two forms, and Ctrl+E. */
const toEndKeys = ["\x1b[F", "\x1bOF", "\x05"];

/** Ctrl+A, Ctrl+B, a search, and the keys that begin with Escape, other than those that recall or paste. */
const mayMoveBack = (keys: string) =>
  ["\x01", "\x02", ...searchKeys].includes(keys) ||
  (keys.startsWith("\x1b") && !recallingKeys.includes(keys) && !keys.startsWith("\x1b[200~"));

/** The line at the shell's prompt. It tells what the user types from what the shell recalls, and can rewrite it. */
export class TypedLine {
  readonly #mediator: TerminalMediator;
  #text = "";
  /** The last key has added or erased text. */
  #isTyping = false;
  #isSearching = false;
  /** Until a key may have moved the cursor, text after it is only the shell's own suggestion. */
  #mayHaveMoved = false;
  /** The shell has been asked for an earlier line, which it does not show yet. */
  #isRecalling = false;
  #isWriting = false;

  constructor(mediator: TerminalMediator) {
    this.#mediator = mediator;
  }

  watch({ onKey, onTyped, onLeft }: LineListeners): Dispose {
    const { terminalApi } = this.#mediator;
    const listeners = new DisposableStore()
      .add(
        terminalApi.onTypedData.subscribe((keys) => {
          if (this.#isWriting) return;
          this.#takeKeys(keys);
          if (this.#isTyping) onKey();
          else onLeft();
        }),
      )
      .add(
        terminalApi.onInput.subscribe((text) => {
          this.#text = text;
          this.#isRecalling = false;
          if (!this.#isTyping) return;
          if (text.trim() !== "" && this.#isCursorAtEnd()) onTyped(text);
          else onLeft();
        }),
      );
    return () => listeners.dispose();
  }

  get isEmpty(): boolean {
    return (
      this.#isAtPrompt &&
      this.#mediator.terminalApi.shellIntegrationBridgeAddon.isCursorAtPromptEnd &&
      !this.#isRecalling &&
      !this.#isSearching &&
      this.#isCursorAtEnd()
    );
  }

  /** Whether this is still the text that the user is typing. */
  isTyped(text: string): boolean {
    return this.#isTyping && this.#isAtPrompt && this.#text === text;
  }

  /** Reports no more text until the user types again. */
  stopFollowing(): void {
    this.#isTyping = false;
  }

  /** Erases only what differs. With `goesOn`, the result counts as typed. */
  replaceFrom(start: number, replacement: string, { goesOn = false } = {}): void {
    const [typed, wanted] = [[...this.#text.slice(start)], [...replacement]];
    let kept = 0;
    while (kept < typed.length && typed[kept] === wanted[kept]) kept++;
    this.#write((terminal) =>
      terminal.type(DELETE.repeat(typed.length - kept) + wanted.slice(kept).join("")),
    );
    this.#isTyping = goesOn;
  }

  /** Pasted if it has line breaks or tabs, which as keys would run or complete something. */
  replace(command: string): void {
    this.#write((terminal) => {
      terminal.type(getClearLineSequence(this.#mediator.currentConnection));
      if (hasControlCharacter(command)) terminal.paste(command);
      else terminal.type(command);
    });
  }

  run(script: string): void {
    this.#write((terminal) => {
      terminal.type(getClearLineSequence(this.#mediator.currentConnection));
      this.#mediator.execSnippet(script);
    });
  }

  #write(send: (terminal: TerminalMediator["terminalApi"]) => void): void {
    this.#isTyping = false;
    this.#isWriting = true;
    try {
      send(this.#mediator.terminalApi);
    } finally {
      this.#isWriting = false;
    }
  }

  #takeKeys(keys: string): void {
    const isEdit = erasingKeys.includes(keys) || !hasControlCharacter(keys);
    const staysInLine = this.#isAtPrompt;
    this.#isRecalling = staysInLine && (this.#isRecalling || recallingKeys.includes(keys));
    this.#isSearching = staysInLine && (this.#isSearching || searchKeys.includes(keys));
    this.#mayHaveMoved =
      staysInLine && !toEndKeys.includes(keys) && (this.#mayHaveMoved || mayMoveBack(keys));
    // Keys that are broadcast from another pane open no popup here.
    const hasFocus = document.activeElement === this.#mediator.terminalApi.textareaElement;
    this.#isTyping = isEdit && hasFocus && !this.#isSearching;
  }

  get #isAtPrompt(): boolean {
    return this.#mediator.terminalApi.shellIntegrationBridgeAddon.isAtPrompt;
  }

  #isCursorAtEnd(): boolean {
    return !this.#mayHaveMoved || isCursorAtLineEnd(this.#mediator.terminalApi.terminal);
  }
}
