import { mouseReport } from "#shared/terminal/control-sequences.ts";
import type { ScreenState } from "./filled-screen.ts";

/** Also on a slow line, the screen shows a key after this long. */
const ECHO_MS = 1000;
const ENTER = "\r";
const CTRL_U = "\x15";
const ESCAPE = "\x1b";
const BACKSPACES = ["\x7f", "\b"];
// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
const pasteMarks = /\x1b\[20[01]~/g;
/** Any key that changes the line otherwise than at its end, or recalls another one; a completed text is still known. */
const editingKey = /[^\P{Cc}\t]/u;

/** Follows what the user types, to tell whether a line that they have only begun stands at a prompt. */
export class BegunLine {
  #text = "";
  /** What the last line of the script was typed behind ends so. */
  #endOfPrompt = "$";
  #echo: ReturnType<typeof setTimeout> | undefined;
  #tell: ((entered?: string) => void) | undefined;

  take(keys: string): void {
    if (mouseReport.test(keys)) return;
    let entered: string | undefined;
    for (const key of keys.replace(pasteMarks, "")) {
      if (key === ENTER) entered = this.#text;
      // Alt+Backspace erases a word.
      if (BACKSPACES.includes(key) && !this.#text.endsWith(ESCAPE))
        this.#text = this.#text.replace(/.$/su, "");
      else this.#text = [ENTER, CTRL_U].includes(key) ? "" : this.#text + key;
    }
    this.expectEcho();
    this.#tell?.(entered);
  }

  /** Call this also when a shell comes back: it shows now what was typed while it was away. */
  expectEcho(): void {
    clearTimeout(this.#echo);
    this.#echo = setTimeout(() => {
      this.#echo = undefined;
      this.#tell?.();
    }, ECHO_MS);
  }

  /** Call this when another line is entered, and this one with it. */
  clear(): void {
    this.#text = "";
  }

  /** Call this when the script types its next line behind this. */
  notePrompt(line: string): void {
    this.#endOfPrompt = line.trim().slice(-1);
  }

  /** Whether it stands, or may soon stand, at the cursor. A key for a pager or an editor has left nothing there. */
  standsIn({ line, isOnText }: Pick<ScreenState, "line" | "isOnText">): boolean {
    if (this.#text.trim() === "") return false;
    if (this.#echo !== undefined || this.cutFrom(line) !== line) return true;
    if (!editingKey.test(this.#text)) return false;
    if (isOnText) return true;
    // A question of a program has no prompt before it, and is for the script.
    const signs = [...line.trim()].map((sign) => sign === this.#endOfPrompt || "$#%>❯".includes(sign));
    return signs.includes(true) && !signs.at(-1);
  }

  /** What stands before it. Of a line that fills several rows, only the last one is given. */
  cutFrom(line: string): string {
    // The shell may have completed it.
    const [text, ...completed] = this.#text.split("\t");
    if (completed.length > 0 && text) return line.split(text, 1)[0]!;
    if (this.#text.endsWith(line)) return "";
    return line.endsWith(this.#text) ? line.slice(0, line.length - this.#text.length) : line;
  }

  /** Settles when the line may have changed; with its text if it was entered. */
  untilChanged(signal: AbortSignal): Promise<string | undefined> {
    return new Promise((resolve) => {
      this.#tell = resolve;
      signal.addEventListener("abort", () => resolve(undefined), { once: true });
    });
  }
}
