import { lastLineOf } from "#shared/terminal/last-line.ts";

/** The terminal's automatic replies, such as its type or the cursor position, and focus reports. */
const terminalReplies =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
  /\x1b(?:\[[?>=]?[\d;]*[cnRtyIO]|[\]P][^\x07\x1b]*(?:\x07|\x1b\\))/g;
/** Enter, or another key that leaves an empty line: Ctrl+C, Ctrl+D and Ctrl+U. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are control characters
const endOfLine = /[\r\n\x03\x04\x15]$/;
const CTRL_D = "\x04";
// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequence begins with one
const cursorPositionRequest = /\x1b\[\??6n/;
/** A line that ends a shell, also in the short forms of network devices. It may stand behind a prompt. */
const farewell = /(?:^|[^\w./~-])(?:exi?t?|lo(?:go(?:ut|ff)?)?|q(?:uit?)?|bye)(?:\s+\d+)?[\s;]*$/i;
const LONGEST_LINE = 1000;
/** How long after the last key the end of a shell can still be its effect. */
const EFFECT_MS = 30_000;
/** The same for the end of a whole connection, for which there are more reasons. */
const FAREWELL_MS = 5000;

/**
 * Tracks what is typed into a shell, so that a script never completes and runs a line that the user has only begun,
 * and so that a terminal closes only with a shell that the user has ended.
 */
export class TypedInput {
  /** The line may hold something that was not entered yet. */
  isLineOpen = false;
  /** When the last key was pressed, on the clock of `performance`; 0 before the first one. */
  lastAt = 0;
  #line = "";
  #hasSaidFarewell = false;
  /** The host does not show what is typed into the line; unknown until it has printed something. */
  #isHidden: boolean | undefined;
  /** The end of the output. It holds the prompt with what is typed there, and a command that was recalled. */
  #shown = "";

  /**
   * A shell that has exited now may have done so because of what was entered last. A password is no command: the host
   * ends the session by itself once an expired one was changed, and says whether that has worked.
   */
  get mayHaveEndedShell(): boolean {
    return this.#wasUsedWithin(EFFECT_MS) && (this.#hasSaidFarewell || !this.#isHidden);
  }

  /** Stricter, for a connection whose end does not tell whether a shell has exited. */
  get hasAskedForEnd(): boolean {
    return this.#wasUsedWithin(FAREWELL_MS) && this.#hasSaidFarewell;
  }

  /** What the shell has printed into its last line, such as a prompt. */
  get lastLine(): string {
    return lastLineOf(this.#shown);
  }

  /**
   * The shell has lately asked for the cursor's position. If it does so at each prompt, it takes what comes next for the
   * answer.
   */
  get isCursorAskedFor(): boolean {
    return cursorPositionRequest.test(this.#shown);
  }

  /** Takes what the shell prints. */
  addOutput(text: string): void {
    this.#shown = (this.#shown + text.slice(-LONGEST_LINE)).slice(-LONGEST_LINE);
    // The first thing to follow a hidden text is the end of its line.
    this.#isHidden ??= /^[\r\n]/.test(text);
  }

  add(text: string): void {
    const typed = text.replace(terminalReplies, "");
    if (!typed) return;
    // No host shows Enter or Ctrl+D, so an empty line tells nothing.
    if (!this.isLineOpen) this.#isHidden = endOfLine.test(typed[0]!) ? false : undefined;
    this.isLineOpen = !endOfLine.test(typed);
    this.lastAt = performance.now();
    const lines = (this.#line + typed).split(/[\r\n]/);
    this.#line = lines.pop()!.slice(-LONGEST_LINE);
    const entered = lines.pop();
    if (entered !== undefined) this.#hasSaidFarewell = farewell.test(entered) || farewell.test(this.lastLine);
    if (typed.endsWith(CTRL_D)) this.#hasSaidFarewell = true;
  }

  #wasUsedWithin(time: number): boolean {
    return this.lastAt > 0 && performance.now() - this.lastAt < time;
  }
}
