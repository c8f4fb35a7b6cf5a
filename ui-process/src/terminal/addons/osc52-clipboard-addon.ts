import type { IDisposable, ITerminalAddon, Terminal } from "@xterm/xterm";
import { logger } from "#shared/logger/logger.ts";
import type { Clipboard } from "../../base/desktop/clipboard.ts";

const CLIPBOARD_SEQUENCE = 52;
/** The answer to a query repeats its selection, and arrives as if typed: any other name could be a command. */
const SELECTION = /^[cpqs0-7]*$/;

/** Lets remote programs write the clipboard, and never read it. */
export class Osc52ClipboardAddon implements ITerminalAddon {
  #clipboard: Pick<Clipboard, "writeText">;
  #handler: IDisposable | undefined;

  constructor(clipboard: Pick<Clipboard, "writeText">) {
    this.#clipboard = clipboard;
  }

  activate(terminal: Terminal): void {
    this.#handler = terminal.parser.registerOscHandler(CLIPBOARD_SEQUENCE, (payload) => {
      const separator = payload.indexOf(";");
      if (separator === -1) return true;
      const data = payload.slice(separator + 1);
      const selection = payload.slice(0, separator);
      if (data !== "?") this.#write(data);
      else if (SELECTION.test(selection)) terminal.input(`\x1b]52;${selection};\x07`, false);
      return true;
    });
  }

  dispose(): void {
    this.#handler?.dispose();
  }

  #write(data: string): void {
    const text = decode(data);
    if (text === undefined) {
      logger.info("A remote program has sent a damaged text for the clipboard");
      return;
    }
    this.#clipboard
      .writeText(text)
      .catch((error) => logger.exception("A remote program could not write the clipboard", error));
  }
}

/** Returns undefined for malformed data, which must not empty the clipboard. */
function decode(data: string): string | undefined {
  try {
    const bytes = Uint8Array.from(atob(data), (character) => character.charCodeAt(0));
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    return text || !data ? text : undefined;
  } catch {
    return undefined;
  }
}
