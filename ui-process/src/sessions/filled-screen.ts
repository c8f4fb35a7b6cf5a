import type { Terminal } from "@xterm/xterm";
import { asksForSecret } from "../terminal/password-prompt.ts";
import { BUSYBOX_AFTER_PROMPT, endOfPrompt, withoutBlanks } from "./line-reader.ts";

export interface ScreenState {
  /** What stands before the cursor in its pane of `tmux`. */
  line: string;
  /** A program has taken the whole screen. */
  isFullScreen: boolean;
  /**
   * The cursor stands on a character or in the first corner, as in an editor, or behind something highlighted, as in a
   * pager, and not behind a prompt.
   */
  isOnText: boolean;
  /** The cursor stands in the last row, in which editors show something of their own. */
  isInLastRow: boolean;
  /** What stands above the cursor in its pane of `tmux`, without blanks and line breaks. */
  above: string;
}

const PAGER_PROMPT = ":";
const endOfQuestion = /[?:.)\]]$/;
/** Such as "[Y/n]", "[yn]?", "(yes/no/[fingerprint])?" and "(Y/I/N/O/D/Z) [default=N] ?". */
const yesOrNo = /[([]((?:(?:\p{L}|yes)\/(?:\p{L}\/)*|y)no?\b[\p{L}/]*)[^(]*[)\]]\s*[?:]?$/iu;
/** These ask for yes or no without saying so, `rm` for each write-protected file, too. */
const asksAboutFile = /^(?:(?:rm|cp|mv|ln)\s?:|override|remove(?!\s(?:which|what)\b))\s.*\?$/;
/** Where the key is not shown, the shell's prompt follows in the same line. */
const waitsForEnter = /\b(?:press|hit) \S*(?:enter|return)\S* to continue\b[^$#%>❯]*$/i;
/** A serial console or device asks so, also once it has logged its user out. */
const asksForLogin = /\b(?:login|user(?: ?name)?)\s*:$/i;
/** Switches and routers page on the normal screen: "--More--", "<--- More --->", "---(more 12%)---". */
const isPaging = /--\W*more\b[^$#❯]*$/i;

/** `git` asks so. */
const asksForUser = /^Username for '.*':$/;

/** Brings such questions as "[y]es, [n]o:", "? (y)", "([y]/n)?", "(y|n)?" and "(y or n)?" into the usual form. */
const withSlashes = (question: string): string =>
  question
    .replace(/[[(]y[\])]es\W+[[(]n[\])]o\b.*/i, "(yes/no)")
    .replace(/(?<=[?\]] )\(([ynj]|yes)\)/i, "($1/n)")
    .replace(/(?<=[[(/|])\[(\w+)\]/g, "$1")
    .replace(/(?<=[[(]\w+)(?:\s*[|,]\s*|\s+or\s+)(?=\w)/g, "/");

export const promptOf = (line: string): string => line.replace(BUSYBOX_AFTER_PROMPT, "").trim();

/** A command would answer such a question, often wrongly, and be lost; "y", "no" or an empty line is meant for it. */
function isWrongAnswer(line: string, question: string): boolean {
  const offered = asksAboutFile.test(question)
    ? "yn"
    : yesOrNo.exec(withSlashes(question))?.[1]?.toLowerCase();
  const answer = line.trim().toLowerCase();
  if (waitsForEnter.test(question) || asksForUser.test(question)) return answer !== "";
  // In other languages, "y" answers "[J/n]", too, and "j" the questions of `rm`.
  if (offered === undefined || /^(?:\p{L}?|yes)$/u.test(answer)) return false;
  if (offered.split("/").includes(answer)) return false;
  return !(/^\p{L}{2,3}$/u.test(answer) && offered.includes(answer.slice(0, 1)));
}

/** Prompts end in a sign or a single blank. The number before an empty line in an editor does so, too. */
const endOfAnyPrompt = /[$#%>❯]\s*$|\S(?<!(?:^|\s)\d+)\s$/u;

/** In these commands, another shell may wait at a prompt that does not look like one. */
const holdsShell = /(?:^|[\s/;&|])(?:(?:fi|c|tc|mo|s)sh|nu|pwsh|telnet|tmux|screen|byobu|zellij)(?![\w.-])/;

/** Whatever has led to a shell, such as an alias or a container. Databases ask with "shop=#", and progress ends in "45%". */
const isShellPrompt = /(?:(?:^|[\w\s\]~/])#|\$|(?:^|\D)%|[❯»➤\ue0b0])\s*$|➜\s/u;

/** Whether a script may begin where the user is not looking: no editor, pager or question would take its first line. */
export function mayBegin(
  {
    line,
    isFullScreen,
    isOnText,
    runningCommand,
    isLineBegun,
  }: ScreenState & { runningCommand?: string | undefined; isLineBegun?: boolean },
  firstLine: string,
): boolean {
  if (isLineBegun) return false;
  const isInShell = !isFullScreen && isShellPrompt.test(line);
  if (runningCommand !== undefined && !isInShell && !holdsShell.test(runningCommand)) return false;
  const prompt = promptOf(line);
  if (asksForSecret(prompt) || asksForLogin.test(prompt) || isPaging.test(prompt)) return false;
  if (isWrongAnswer(firstLine, prompt)) return false;
  return !isFullScreen || (!isOnText && prompt !== PAGER_PROMPT && endOfAnyPrompt.test(line));
}

/** Panes of `tmux` that lie beside each other share their lines. */
const PANE_BORDER = "│";

/** fish indents the lines of a command that goes on, and has no prompt there. */
const isIndentation = (line: string): boolean => /^\s+$/.test(line);

/** A pane of `tmux` above another one ends with such a line. */
const PANE_END = "──";

export function readScreen({
  buffer: { active },
  cols,
  rows,
  modes,
}: Pick<Terminal, "buffer" | "cols" | "rows" | "modes">): ScreenState {
  const { cursorX, cursorY, baseY } = active;
  const row = active.getLine(baseY + cursorY);
  const characterAt = (column: number) => row?.getCell(column)?.getChars().trim() ?? "";
  let [left, right] = [cursorX, cursorX];
  while (left > 0 && characterAt(left - 1) !== PANE_BORDER) left--;
  while (right < cols && characterAt(right) !== PANE_BORDER) right++;
  const rowsAbove = Array.from({ length: cursorY }, (_, index) =>
    active.getLine(baseY + index)!.translateToString(true, left, right),
  );
  const above = rowsAbove.slice(rowsAbove.findLastIndex((text) => text.startsWith(PANE_END)) + 1);
  const before = row?.getCell(cursorX - 1);
  // Some types of terminals show italics where others invert the colours.
  const isHighlighted = characterAt(cursorX - 1) !== "" && Boolean(before?.isInverse() || before?.isItalic());
  const isInCorner = cursorX === 0 && cursorY === 0;
  // `top` leaves what was there in the scrollback, but asks for single keys. Some shells do that, too, for their lines.
  const takesKeys = modes.applicationCursorKeysMode && !modes.bracketedPasteMode;
  return {
    line: row?.translateToString(false, left, cursorX) ?? "",
    isFullScreen: active.type === "alternate" || takesKeys,
    isOnText: isInCorner || isHighlighted || characterAt(cursorX) !== "",
    isInLastRow: cursorY === rows - 1,
    above: withoutBlanks(above.join("")),
  };
}

/**
 * Tells whether a shell asks for a command on the whole screen, as in `tmux`, or a program waits for the user there, such
 * as an editor.
 */
export class FilledScreen {
  /** The latest one at which a line was typed; empty if none is known. */
  #prompt = "";
  /** The end of what the last line was typed behind; empty if that was no prompt. */
  #sign = "";
  /** That sign, and the line; the latest one that was not empty. */
  #lastLine: string | undefined;
  #isShells: boolean;
  #isUsers = false;
  /** The user has typed into the program that waits for them. */
  #isInUse = false;

  /** The script begins where the user wants it to, whatever is there. */
  constructor({ isFullScreen }: ScreenState) {
    this.#isShells = isFullScreen;
  }

  get prompt(): string {
    return this.#prompt;
  }

  get lastLine(): string | undefined {
    return this.#lastLine;
  }

  expectEcho(line: string): void {
    const text = withoutBlanks(line);
    // Every screen shows an empty one, also that of an editor.
    if (text !== "") this.#lastLine = this.#sign + text;
  }

  noteTyping(): void {
    this.#isInUse = this.#isUsers;
  }

  /** Whether this could be a part of what a program is about to show: it is not like a prompt. */
  mayBeDrawing(state: ScreenState): boolean {
    if (this.#takesAll) return false;
    const text = promptOf(state.line);
    // An editor may ask for marked pastes just before it takes the whole screen.
    if (!state.isFullScreen) return state.line === "";
    const isSamePrompt = text !== "" && this.#beginsLikePrompt(text) && this.#showsLastLine(state);
    return !isSamePrompt && !this.#isWithinCommand(state) && !this.#endsLikePrompt(text);
  }

  /** Whether nothing more has to be waited for where something was being drawn. */
  isDrawn(state: ScreenState): boolean {
    return state.isFullScreen ? this.showsPromptAgain(state) : !this.mayBeDrawing(state);
  }

  /** Whether a shell may be back that has not announced itself. Until then, the user types into something else. */
  mayBeBack(state: ScreenState): boolean {
    this.#isUsers = !this.#mayRead(state);
    return !this.#isUsers;
  }

  /** Whether the next line may be typed. */
  takesLine(state: ScreenState, next = ""): boolean {
    const isForUser =
      (!this.#endsInPrompt(state) && isWrongAnswer(next, promptOf(state.line))) ||
      (state.isFullScreen ? !this.#isPrompt(state) : asksForSecret(promptOf(state.line)));
    this.#isUsers = isForUser;
    if (isForUser) return false;
    this.#isInUse = false;
    this.#isShells = state.isFullScreen;
    const prompt = promptOf(state.line);
    this.#sign = prompt.slice(-1);
    // After a question, the shell shows the same prompt as before it.
    const isQuestion = endOfQuestion.test(prompt) && !this.#beginsLikePrompt(prompt);
    if (this.#prompt === "" || (prompt !== "" && !isQuestion && this.#mayRead(state))) this.#prompt = prompt;
    return true;
  }

  /** Whether the cursor stands behind a prompt or a question, on a screen that a shell shares with others. */
  showsPrompt(state: ScreenState): boolean {
    const isLeft = !this.#isInUse || this.#showsLastLine(state);
    const isAsking = this.#mayRead(state) && !promptOf(state.line).endsWith(":");
    return state.isFullScreen && this.#isShells && isLeft && !state.isOnText && isAsking;
  }

  /** Whether that is a prompt like the last one. */
  showsPromptAgain(state: ScreenState): boolean {
    const prompt = promptOf(state.line);
    const isAlike = prompt !== "" && prompt.at(-1) === this.#prompt.at(-1) && this.#beginsLikePrompt(prompt);
    return isAlike && this.showsPrompt(state);
  }

  /** Shells read behind a prompt, and fish within a command behind blanks. */
  #mayRead({ line }: ScreenState): boolean {
    const text = promptOf(line);
    return isIndentation(line) || endOfPrompt.test(text) || (text !== "" && this.#beginsLikePrompt(text));
  }

  /** The script has only begun, or its shell has no prompt. */
  get #takesAll(): boolean {
    return this.#isShells && this.#prompt === "";
  }

  /** Where a program fills the screen, nothing of its shell is left on it. */
  #showsLastLine({ above }: ScreenState): boolean {
    return this.#lastLine !== undefined && above.includes(this.#lastLine);
  }

  /**
   * fish shows some lines otherwise than they were typed, such as abbreviations, but indents the next one below the
   * prompt, and further than that. Other programs leave the cursor behind blanks, too, but no prompt above it.
   */
  #isWithinCommand(state: ScreenState): boolean {
    if (!isIndentation(state.line)) return false;
    const isBelowPrompt = state.above.includes(withoutBlanks(this.#prompt));
    return this.#showsLastLine(state) || (isBelowPrompt && state.line.length > this.#prompt.length);
  }

  #beginsLikePrompt(text: string): boolean {
    return text.slice(0, 3) === this.#prompt.slice(0, 3);
  }

  /**
   * Where a question has ended without a new line, the shell's prompt follows in the same one. Its last word tells that,
   * since a folder or a clock before it may change.
   */
  #endsInPrompt({ line }: ScreenState): boolean {
    return this.#prompt !== "" && promptOf(line).endsWith(this.#prompt.split(/\s/).at(-1)!);
  }

  #endsLikePrompt(text: string): boolean {
    return /[$#%>❯]$/u.test(text) || (text !== "" && text.at(-1) === this.#prompt.at(-1));
  }

  #isPrompt(state: ScreenState): boolean {
    const { line, isOnText, isInLastRow } = state;
    const prompt = promptOf(line);
    if (this.#takesAll) return true;
    if (isOnText || prompt === PAGER_PROMPT || asksForSecret(prompt)) return false;
    if (this.#isShells && this.#showsLastLine(state)) return true;
    if (prompt === "") return this.#isShells && !this.#isInUse && this.#isWithinCommand(state);
    // Another user or another folder changes the end or the beginning.
    const endsLikeOne = this.#endsLikePrompt(prompt);
    const beginsLikeOne = this.#beginsLikePrompt(prompt);
    // What the user types can look like a prompt, too, above all like a short one.
    if (this.#isInUse) return endsLikeOne && beginsLikeOne && (isInLastRow || !/^[!-~]$/.test(prompt));
    // Tables end so, too, but not such questions as "Continue (y/n)".
    const isQuestion = !/[\w.)]$/.test(prompt) || endOfPrompt.test(withSlashes(prompt));
    return (this.#isShells && isQuestion) || endsLikeOne || beginsLikeOne;
  }
}
