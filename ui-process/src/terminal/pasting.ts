import type { Terminal } from "@xterm/xterm";
import { escapeLocalPath } from "#shared/escape-local-path.ts";
import { logger } from "#shared/logger/logger.ts";
import type { Clipboard } from "../base/desktop/clipboard.ts";
import { pathOfFile } from "../base/desktop/path-of-file.ts";
import type { OutgoingData } from "./outgoing-data.ts";

/** All control characters but tabs and line breaks. As keys, some would end a marked paste, and let its rest run. */
const controlKeys = /[^\P{Cc}\t\r\n]/gu;

/** Pastes texts and file names into a terminal in such a way that they never run by themselves. */
export class Pasting {
  #isDisposed = false;
  readonly #terminal: Terminal;
  readonly #clipboard: Clipboard;
  readonly #outgoing: OutgoingData;

  constructor(terminal: Terminal, clipboard: Clipboard, outgoing: OutgoingData) {
    this.#terminal = terminal;
    this.#clipboard = clipboard;
    this.#outgoing = outgoing;
  }

  paste(text: string): void {
    // The emulator's own method fails in a terminal that was never on the page.
    this.#terminal.input(this.keysOf(text));
  }

  /** What a paste of this text sends. A program that asks for marks around it can tell it from keys. */
  keysOf(text: string): string {
    const keys = text.replace(controlKeys, "").replace(/\r?\n/g, "\r");
    return this.#terminal.modes.bracketedPasteMode ? `\x1b[200~${keys}\x1b[201~` : keys;
  }

  /** Resolves to the pasted text. Whatever is typed while the clipboard is read is sent after it. */
  async pasteFromClipboard(): Promise<string> {
    const place = this.#outgoing.reserve();
    let text = "";
    try {
      text = await this.#clipboard.readText();
    } catch (error) {
      logger.exception("The clipboard could not be read", error);
    }
    place.fill(() => {
      if (text && !this.#isDisposed) this.paste(text);
    });
    return text;
  }

  takeBrowserPaste(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    const text = event.clipboardData?.getData("text/plain");
    if (text) this.paste(text);
  }

  async takeDrop(event: DragEvent): Promise<void> {
    event.preventDefault();
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length === 0) return;
    const place = this.#outgoing.reserve();
    let paths: string[] = [];
    try {
      paths = await Promise.all(files.map(pathOfFile));
    } catch (error) {
      logger.exception("A dropped file could not be found", error);
    }
    place.fill(() => {
      if (paths.length === 0 || this.#isDisposed) return;
      // Where pastes are not marked, no quotes keep a line break in a name from running what follows it.
      const names = this.#terminal.modes.bracketedPasteMode
        ? paths
        : paths.map((path) => path.replace(/\p{Cc}/gu, ""));
      this.paste(names.map(escapeLocalPath).join(" "));
    });
    this.#terminal.focus();
  }

  dispose(): void {
    this.#isDisposed = true;
  }
}
