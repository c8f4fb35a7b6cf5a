import { endsOnFullScreen } from "#shared/terminal/control-sequences.ts";
import { lastLineOf } from "#shared/terminal/last-line.ts";

/** The terminal's automatic replies, such as its type or the cursor position, and focus reports. */
const terminalReplies =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
  /\x1b(?:\[[?>=]?[\d;]*[cnRtyIO]|[\]P][^\x07\x1b]*(?:\x07|\x1b\\))/g;
/** Enter, or another key that leaves an empty line: Ctrl+C, Ctrl+D and Ctrl+U. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are control characters
const endOfLine = /[\r\n\x03\x04\x15]$/;
const CTRL_D = "\x04";
/** A line that ends a shell, also in the short forms of network devices. It may stand behind a prompt. */
const farewell = /(?:^|[^\w./~-])(?:exi?t?|lo(?:go(?:ut|ff)?)?|q(?:uit?)?|bye)(?:\s+\d+)?[\s;]*$/i;
/** A prompt ends in a sign such as "$" or ">"; what is printed at the end of a session, in a word or a full stop. */
const prompt = /[^\p{L}\p{N}.!]$/u;
const LONGEST_LINE = 1000;
/** How long after the last key the end of a shell can still be its effect. */
const EFFECT_MS = 30_000;
/** Some devices print one more prompt before they hang up, so only one that stays shows that the session goes on. */
const PARTING_MS = 500;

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
  /** The end of the output. It holds the prompt with what is typed there, and a command that was recalled. */
  #shown = "";
  #printedAt = 0;
  /** A line has ended since the last key. */
  #isAnswered = false;
  #isOnFullScreen = false;

  /** A shell that has exited now may have done so because of the last key. */
  get mayHaveEndedShell(): boolean {
    return this.lastAt > 0 && performance.now() - this.lastAt < EFFECT_MS;
  }

  /** Stricter, for a connection whose end does not tell whether a shell has exited. */
  get hasAskedForEnd(): boolean {
    // "exit" may only have left an inner shell, or the settings of a device.
    const isPromptedAgain =
      this.#isAnswered && prompt.test(this.lastLine) && performance.now() - this.#printedAt > PARTING_MS;
    return this.#hasSaidFarewell && this.mayHaveEndedShell && !isPromptedAgain;
  }

  /** What the shell has printed into its last line, such as a prompt. */
  get lastLine(): string {
    return lastLineOf(this.#shown);
  }

  /** Takes what the shell prints. Only `hasAskedForEnd` and `lastLine` need it. */
  addOutput(text: string): void {
    this.#shown = (this.#shown + text.slice(-LONGEST_LINE)).slice(-LONGEST_LINE);
    this.#printedAt = performance.now();
    this.#isAnswered ||= text.includes("\n");
    this.#isOnFullScreen = endsOnFullScreen(text) ?? this.#isOnFullScreen;
  }

  add(text: string): void {
    const typed = text.replace(terminalReplies, "");
    if (!typed) return;
    this.isLineOpen = !endOfLine.test(typed);
    this.lastAt = performance.now();
    this.#isAnswered = false;
    const lines = (this.#line + typed).split(/[\r\n]/);
    this.#line = lines.pop()!.slice(-LONGEST_LINE);
    const entered = lines.pop();
    if (entered !== undefined) this.#hasSaidFarewell = farewell.test(entered) || farewell.test(this.lastLine);
    if (typed.endsWith(CTRL_D)) this.#hasSaidFarewell = true;
    // There, Ctrl+D scrolls, and ":q" leaves an editor.
    if (this.#isOnFullScreen) this.#hasSaidFarewell = false;
  }
}
