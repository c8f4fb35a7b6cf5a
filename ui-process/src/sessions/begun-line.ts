/** Also on a slow line, the screen shows a key after this long. */
const ECHO_MS = 1000;
const ENTER = "\r";
const CTRL_U = "\x15";
const BACKSPACES = ["\x7f", "\b"];
// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
const pasteMarks = /\x1b\[20[01]~/g;

/** Follows what the user types, to tell whether a line that they have only begun stands at a prompt. */
export class BegunLine {
  #text = "";
  #echo: ReturnType<typeof setTimeout> | undefined;
  #tell: ((entered?: string) => void) | undefined;

  take(keys: string): void {
    let entered: string | undefined;
    for (const key of keys.replace(pasteMarks, "")) {
      if (key === ENTER) entered = this.#text;
      if (BACKSPACES.includes(key)) this.#text = this.#text.replace(/.$/su, "");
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

  /** Whether it stands, or may soon stand, before the cursor. A key for a pager or an editor has left nothing there. */
  standsIn(line: string): boolean {
    return this.#text.trim() !== "" && (this.#echo !== undefined || this.cutFrom(line) !== line);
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
