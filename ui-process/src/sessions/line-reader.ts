import { Subject } from "#shared/event-stream.ts";
import { lastLineOf } from "#shared/terminal/last-line.ts";
import { asksForSecret } from "../terminal/password-prompt.ts";

/** A shell asks for marks around pasted text while it reads a line, and for none while a command runs. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
const markSwitch = /\x1b\[\?2004([hl])/g;
const SWITCH_LENGTH = "\x1b[?2004h".length;
/** With this fish makes sure that its prompt begins in a line of its own. */
const FISH_BEFORE_PROMPT = "\r⏎ \r";
/** BusyBox's shell asks for the cursor's place behind its prompt, unless it was built without that. */
export const BUSYBOX_AFTER_PROMPT = "\x1b[6n";
/** The last line of a pager: a colon or a text in reverse, with the rest of the line erased around it, or "--More--". */
const pagerPrompt =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
  /(?:[\r\n]:\x1b\[K|\x1b\[K:|\x1b\[7m[^\x1b]+\x1b\[(?:27)?m(?:\x1b\[K)?|--More--[^\r\n]*)$/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequence begins with one
const movedCursor = /\x1b\[\d+;\d+H/;
/**
 * Progress ends in a letter, a digit, a full stop, a bracket or "45%". A prompt that is not known yet hardly does, but for
 * such as "(gdb)", "Continue? [Y/n]" and "Press [ENTER] to continue...". An editor waits with "Press ENTER or ...".
 */
export const endOfPrompt =
  /^(?:\.{3}|\([a-z]+\))$|[([]\p{L}{1,4}(?:\/\p{L}{1,4})+[)\]]$|\b(?:[Pp]ress|[Hh]it) \W?(?:[Ee]nter|ENTER|[Rr]eturn|RETURN)\W? to\b|[^\w.…)\]%]$|(?<!\d)%$/u;
/** How much of the output is kept; it must hold a prompt. */
const KEPT_CHARACTERS = 2000;
/** A prompt that is not known yet counts as one after this long. */
const PROMPT_REST_MS = 500;
/** The same while a shell is expected back that would announce itself. */
const FOREIGN_PROMPT_REST_MS = 2000;
/**
 * fish reads all lines of a command without announcing any but the first. In `tmux` and over Mosh, no shell announces
 * itself after a quick command, but the prompt is there again.
 */
const SHORT_REST_MS = 50;
/**
 * A program that prints nothing for this long may be waiting for input, and a question may be for the script. It is no
 * round number, at which a command such as `sleep 10` might end.
 */
const SILENCE_MS = 11_500;
/** A program that has been silent, and prints something so soon after it was sent a line, has read that. */
const ANSWER_MS = 500;

export const withoutBlanks = (text: string): string => text.replace(/\s+/g, "");

/** What a terminal shows of its shell when a script begins. */
export interface ReaderState {
  /** Pasted text is to be marked as such. */
  takesMarks: boolean;
  isFish: boolean;
  isBusyBox: boolean;
  /** What stands before the cursor, and a question for the cursor's place behind it. */
  line: string;
}

/**
 * Tells from a session's output when its shell, or a program that the shell has started, reads the next line. Most
 * shells announce that by asking for marks around pasted text. Others are known by their prompts.
 */
export class LineReader {
  /** The shell has taken a line that is not the script's. */
  readonly onOtherLine = new Subject<void>();
  takesMarks: boolean;
  isFish: boolean;
  isBusyBox: boolean;
  /** A prompt of BusyBox's shell has told it from others, so that all of them do. */
  #isBusyBoxKnown = false;
  /** What was printed since the last line was sent. */
  #output: string;
  /** The prompts that were seen, and whether they are BusyBox's. */
  #prompts = new Map<string, boolean>();
  /** What lines were typed behind. */
  #usedPrompts = new Set<string>();
  #isReady: boolean;
  /** The shell runs a command, and announces its return. */
  #isAway = false;
  /** The screen shows that a command runs, although the shell has not announced its start. */
  #isRunning = false;
  /** Nothing but a rest in the output told that the shell reads; the screen must confirm it. */
  isSupposed = false;
  /** For how many lines the shell has not asked yet. */
  #awaited: number;
  #rest: ReturnType<typeof setTimeout> | undefined;
  #tell: (() => void) | undefined;
  #isForTabs = false;
  /**
   * Nothing has shown that the last line is being read. A busy command leaves it to its shell, and what it starts there
   * could take the next line for a password.
   */
  #isGuess = false;
  #sentLines = 0;
  /** How the last of them ends, without blanks. */
  #endOfLine = "";
  /** When the terminal has shown the last line; undefined before. */
  #echoedAt: number | undefined;
  /** What only the user can answer. */
  #question: string | undefined;
  /** A pager waits for the user's keys, and would take a line for some. */
  #isPaging = false;

  constructor({ takesMarks, isFish, isBusyBox, line }: ReaderState) {
    this.takesMarks = takesMarks;
    this.isFish = isFish;
    this.isBusyBox = isBusyBox;
    this.#isReady = takesMarks;
    this.#awaited = takesMarks ? 0 : 1;
    this.#output = line;
  }

  takeOutput(text: string): void {
    const known = this.#output.slice(1 - SWITCH_LENGTH);
    this.#output = (this.#output + text).slice(-KEPT_CHARACTERS);
    this.#isRunning = false;
    for (const [, state] of (known + text).matchAll(markSwitch)) this.#takeSwitch(state === "h");
    if (this.#tell && !this.#isReady) this.#judge();
  }

  /** Something was printed since the last line was sent. */
  get hasOutput(): boolean {
    return this.#output !== "";
  }

  /** Something reads the next line, as far as is known. */
  get isReady(): boolean {
    return this.#isReady;
  }

  get isGuess(): boolean {
    return this.#isGuess;
  }

  /** What the user enters now is a password, and no line for the shell. */
  get isForSecret(): boolean {
    return asksForSecret(lastLineOf(this.#output));
  }

  /** These lines of the script are about to be sent. */
  expectNext(lines: string[]): void {
    this.expectEffect(lines);
    // A shell that comes back first asks for the line that waits for it.
    this.#awaited = lines.length + (this.#isGuess && this.#isAway ? 1 : 0);
  }

  /** Call this also for a line of the user's: what was printed before tells nothing of the next one. */
  expectEffect(lines: string[]): void {
    this.#usedPrompts.add(lastLineOf(this.#output));
    this.#output = "";
    this.#question = undefined;
    this.#isPaging = false;
    this.#isReady = false;
    this.#echoedAt = undefined;
    this.#sentLines = lines.length;
    this.#endOfLine = withoutBlanks(lines.at(-1)!).slice(-10);
  }

  /**
   * One line may also be typed ahead, since whatever reads next gets it as it is. How a tab has to be typed
   * depends on the reader, which must be there for it.
   */
  untilReady({ isForTabs }: { isForTabs: boolean }): Promise<void> {
    this.#isForTabs = isForTabs;
    return new Promise((resolve) => {
      this.#tell = resolve;
      if (this.#isReady) this.#tellReady();
      else this.#judge();
    });
  }

  /** Call this if more has been printed since something seemed to be ready. */
  judgeAgain(): void {
    this.#isReady = false;
    this.expectShell();
  }

  /** Call this if it may not be the shell that has asked for marks: an editor does, too, and for none when it ends. */
  expectShell(): void {
    this.#awaited = Math.max(this.#awaited, 1);
  }

  /** Call this if the screen does not show the shell that was supposed to be back. */
  expectCommand(): void {
    this.#isRunning = true;
    this.judgeAgain();
  }

  /** Call this if what seemed to be ready is a program for the user. */
  expectReturn(): void {
    this.#output = "\n";
    this.#prompts.delete("");
    this.#isGuess = false;
    this.judgeAgain();
  }

  /** Call this if the screen shows that the shell reads, which the output does not tell. */
  takePrompt(): void {
    this.takesMarks &&= !this.#isAway;
    this.#prompts.delete("");
    this.#tellReady();
  }

  dispose(): void {
    this.#tellReady();
  }

  #takeSwitch(isOn: boolean): void {
    if (isOn) {
      this.takesMarks = true;
      this.isBusyBox = false;
      // In `tmux` nothing tells fish from another shell.
      const isHidden = this.isFish && movedCursor.test(this.#output);
      if (this.#isAway) this.isFish = isHidden || this.#output.includes(FISH_BEFORE_PROMPT);
      this.#prompts.clear();
      if (--this.#awaited <= 0) this.#tellReady();
    } else {
      this.#isGuess = false;
      if (this.#awaited <= 0) {
        this.#isReady = false;
        this.onOtherLine.emit();
      }
    }
    this.#isAway = !isOn;
  }

  #judge(): void {
    clearTimeout(this.#rest);
    const newLines = this.#output.split("\n").length - 1;
    // In `tmux` and over Mosh, fish goes to the next line of a command without a line feed.
    const isNewLine = newLines > 0 || this.#hasMovedOn();
    // `tmux` scrolls with line feeds, and prints its clock at any time.
    const isInTmux = movedCursor.test(this.#output);
    const hasPrinted = newLines > this.#sentLines && !isInTmux;
    if (isNewLine) this.#echoedAt ??= Date.now();
    const line = lastLineOf(this.#output);
    const isBack = this.takesMarks && !this.#isAway && isNewLine && !this.#isRunning;
    const isProgress = !endOfPrompt.test(line);
    const isKnown = isNewLine && this.#prompts.has(line);
    const hasAnswered = line === "" ? hasPrinted : isKnown || (newLines >= this.#sentLines && !isInTmux);
    if (hasAnswered && Date.now() - this.#echoedAt! <= ANSWER_MS) this.#isGuess = false;
    // Some prompts end as progress does, but are there again after each command.
    const isSameAgain = line !== "" && isKnown && hasPrinted;
    if (this.#isGuess && isProgress && !isBack && !isSameAgain) return;
    // A shell that comes back first reads what was left to it, and not every shell shows that.
    const isLeft = this.#isGuess && (isProgress || !hasPrinted);
    if (isKnown && (line || !(this.#isForTabs || isBack))) {
      this.isBusyBox = this.#prompts.get(line)!;
      if (line !== "") this.#prompts.delete("");
      const tell = () => this.#tellReady({ isGuess: isLeft });
      if (this.#isGuess) this.#rest = setTimeout(tell, isLeft ? SILENCE_MS : PROMPT_REST_MS);
      else tell();
      return;
    }
    if (asksForSecret(line)) this.#question = line;
    // The answer may be shown behind it while it is typed.
    if (this.#question && line.startsWith(this.#question)) return;
    if (isBack) {
      const isSure = !this.#isGuess && (this.isFish || (line !== "" && this.#usedPrompts.has(line)));
      const rest = isSure ? SHORT_REST_MS : PROMPT_REST_MS;
      this.#rest = setTimeout(() => this.#tellReady({ isGuess: this.#isGuess, isSupposed: true }), rest);
      return;
    }
    this.#isPaging ||= pagerPrompt.test(this.#output);
    if (this.#isPaging && (this.takesMarks || isProgress || pagerPrompt.test(this.#output))) return;
    if (isProgress && this.#isForTabs) return;
    const promptRest = this.takesMarks ? FOREIGN_PROMPT_REST_MS : PROMPT_REST_MS;
    const isQuestion = line.endsWith(":");
    // The script begins where the user wants it to. Later, what was printed before a line was sent may still come in.
    const isUnclear = this.#sentLines > 0 && (isProgress || !isNewLine);
    this.#rest = setTimeout(
      () => {
        // What is typed during a silent command is read by the shell after it.
        if (!isProgress) this.#takeForeignPrompt();
        this.#prompts.delete("");
        this.#prompts.set(line, this.isBusyBox);
        this.#tellReady({ isGuess: isUnclear || isQuestion || isLeft });
      },
      line === "" || isQuestion || isUnclear || isLeft ? SILENCE_MS : promptRest,
    );
  }

  /** The cursor was set elsewhere behind the last line; a clock in `tmux` moves it, too. */
  #hasMovedOn(): boolean {
    const parts = this.#output.split(movedCursor).slice(0, -1);
    return parts.some((part) => withoutBlanks(lastLineOf(part)).endsWith(this.#endOfLine));
  }

  #takeForeignPrompt(): void {
    this.takesMarks = this.isFish = false;
    const isBusyBox = this.#output.endsWith(BUSYBOX_AFTER_PROMPT);
    this.#isBusyBoxKnown ||= isBusyBox;
    if (this.#isBusyBoxKnown) this.isBusyBox = isBusyBox;
  }

  #tellReady({ isGuess = false, isSupposed = false } = {}): void {
    clearTimeout(this.#rest);
    this.isSupposed = isSupposed;
    this.#isGuess = isGuess;
    this.#isReady = true;
    this.#tell?.();
    this.#tell = undefined;
  }
}
