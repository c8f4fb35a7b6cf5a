import { mouseReport } from "#shared/terminal/control-sequences.ts";
import { type FilledScreen, promptOf, type ScreenState } from "./filled-screen.ts";
import { withoutBlanks } from "./line-reader.ts";

/** Also on a slow line, the screen shows a key after this long. */
const ECHO_MS = 1000;
const LOOK_INTERVAL_MS = 50;
const ENTER = "\r";
const CTRL_U = "\x15";
const BACKSPACES = ["\x7f", "\b"];
// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
const pasteMarks = /\x1b\[20[01]~/g;
const controlCharacter = /\p{Cc}/u;
/** A shell may complete or replace what stands behind it. */
const firstWordOf = (text: string): string => text.trimStart().split(/[\s\p{Cc}]/u, 1)[0]!;
/** Whoever sees an answer begin with that key erases it. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the key begins with one
const recalledLine = /^\x1b[[O]A[^\x7f\b]*$/;
/** The terminal itself shows the key so, which no program reads then: the shell gets it later. */
const shownUp = /\^\[[[O]A/;
/** Ctrl+Z suspends a command, and Ctrl+\ ends it, but an editor may undo something with it. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the keys are such
const stopKey = /[\x1a\x1c]$/;
const SIGNS_OF_PROMPTS = "$#%>❯✗";

/** Follows what the user types while a script runs, to tell whether a shell gets it, or a program that asks for it. */
export class BegunLine {
  #text = "";
  /** What was entered since the script has typed its last line. */
  #entered: string[] = [];
  /** How often Enter alone was pressed after that. */
  #emptyLines = 0;
  /** What the shell has asked with for the last line of the script. */
  #prompt = "$";
  /** How the screen shows that line. */
  #lastLine: string | undefined;
  #isUpShown = false;
  #echo: ReturnType<typeof setTimeout> | undefined;

  take(keys: string, isForSecret = false): void {
    if (mouseReport.test(keys)) return;
    for (const key of keys.replace(pasteMarks, "")) {
      if (key === ENTER) this.#emptyLines = this.#text.trim() === "" ? this.#emptyLines + 1 : 0;
      if (key === ENTER && this.#text.trim() !== "" && !isForSecret) this.#entered.push(this.#text);
      if (key === ENTER || key === CTRL_U) this.#text = "";
      // Behind other keys, nobody knows what it erases.
      else if (BACKSPACES.includes(key) && !controlCharacter.test(this.#text))
        this.#text = this.#text.replace(/.$/su, "");
      else this.#text += key;
    }
    this.expectEcho();
  }

  /** Call this also when a shell comes back: it shows now what was typed while it was away. */
  expectEcho(): void {
    clearTimeout(this.#echo);
    this.#echo = setTimeout(() => {
      this.#echo = undefined;
    }, ECHO_MS);
  }

  takeOutput(text: string): void {
    this.#isUpShown ||= shownUp.test(text);
  }

  /** Call this when the script types its next line, and this one with it, or ends. */
  clear(screen?: Pick<FilledScreen, "prompt" | "lastLine">): void {
    this.#prompt = screen?.prompt || this.#prompt;
    this.#lastLine = screen?.lastLine ?? this.#lastLine;
    this.#text = "";
    this.#entered = [];
    this.#emptyLines = 0;
    this.#isUpShown = false;
  }

  /** Whether a line that the user has recalled waits for its shell, while a command runs. */
  get isRecalled(): boolean {
    return this.#isUpShown && this.#entered.some((text) => recalledLine.test(text));
  }

  /** Whether the last key was for the command that ran. */
  get endsInStop(): boolean {
    return stopKey.test(this.#text);
  }

  /**
   * Call this when the shell takes a line. It may be an empty one, if a program has read those before that, or only the
   * key for yes or no, behind which some press Enter.
   */
  isTaken(): boolean {
    return this.#entered.some((text) => !/^[yn]$/i.test(text)) && this.#emptyLines-- <= 0;
  }

  get enteredLines(): readonly string[] {
    return this.#entered;
  }

  /** Whether something of the user's stands, or may soon stand, at the cursor. */
  mayStandIn(state: ScreenState): boolean {
    if (this.#text.trim() === "" && this.#entered.length === 0) return false;
    return this.#echo !== undefined || this.cutFrom(state.line) !== state.line;
  }

  /** Whether a shell has got it. A key for a pager or an editor has left nothing there, and a question has no prompt. */
  isAtPrompt({
    line,
    above,
    isOnText,
    isFullScreen,
    takesMarks,
  }: ScreenState & { takesMarks: boolean }): boolean {
    const prompt = withoutBlanks(this.#prompt);
    const row = withoutBlanks(line);
    // The script's own line can begin like an answer.
    const shown = this.#lastLine ? (above + row).split(this.#lastLine).at(-1)! : above + row;
    const words = [...this.#entered, this.#text].map(firstWordOf).filter(Boolean);
    // The next prompt may show a later time.
    const anyPrompt = prompt.split(/\d/).map(RegExp.escape).join("\\d");
    if (words.some((word) => new RegExp(anyPrompt + RegExp.escape(word)).test(shown))) return true;
    if (this.#text.trim() === "") return false;
    // A shell that edits no lines shows its prompt behind it.
    if (!takesMarks && words.some((word) => row.startsWith(word) && row.endsWith(prompt))) return true;
    const before = this.cutFrom(line);
    if (before !== line) return (takesMarks && !isFullScreen) || this.#isSign(before.trim().at(-1));
    // The shell may have completed or recalled it. While it draws its prompt, that could look so, too.
    if (this.#echo !== undefined) return false;
    const text = promptOf(line);
    if (isOnText || text.includes(`${this.#prompt} `)) return true;
    // A prompt that ends in its folder gives no sign.
    return [...text].some((sign) => SIGNS_OF_PROMPTS.includes(sign)) && !this.#isSign(text.at(-1));
  }

  /** What stands before it. Of a line that fills several rows, only the last one is given. */
  cutFrom(line: string): string {
    if (this.#text.endsWith(line)) return "";
    return line.endsWith(this.#text) ? line.slice(0, line.length - this.#text.length) : line;
  }

  /** Settles when the screen may have changed. */
  untilNextLook(): Promise<void> {
    return new Promise((resolve) => setTimeout(resolve, LOOK_INTERVAL_MS));
  }

  #isSign(sign: string | undefined): boolean {
    if (sign === undefined) return false;
    const last = this.#prompt.at(-1)!;
    // A clock may stand at its end.
    return SIGNS_OF_PROMPTS.includes(sign) || sign === last || /^\d\d$/.test(sign + last);
  }
}
