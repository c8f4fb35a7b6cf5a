import { BUSYBOX_AFTER_PROMPT } from "./line-reader.ts";

export interface ScreenState {
  /** What stands before the cursor. */
  line: string;
  /** A program has taken the whole screen. */
  isFullScreen: boolean;
  /** The cursor stands on a character or in the first corner, as in an editor, and not behind a prompt. */
  isOnText: boolean;
}

const PAGER_PROMPT = ":";

const promptOf = (line: string): string => line.replace(BUSYBOX_AFTER_PROMPT, "").trim();

/** Panes of `tmux` that lie beside each other share their lines. */
const inLastPane = (text: string): string => text.split("│").at(-1)!.trim();

/**
 * Tells whether a shell asks for a command on the whole screen, as in `tmux`, or a program waits for the user there, such
 * as an editor.
 */
export class FilledScreen {
  /** The latest one at which a line was typed; empty if none is known. */
  #prompt = "";
  #isShells: boolean;
  #isUsers = false;
  /** The user has typed into the program that waits for them. */
  #isInUse = false;

  /** The script begins where the user wants it to, whatever is there. */
  constructor({ isFullScreen }: ScreenState) {
    this.#isShells = isFullScreen;
  }

  noteTyping(): void {
    this.#isInUse = this.#isUsers;
  }

  /** Whether the next line may be typed. `isGuess` says that a silent command will leave it to its shell. */
  takesLine(state: ScreenState, { isGuess }: { isGuess: boolean }): boolean {
    const isForUser = state.isFullScreen && !this.#isPrompt(state, isGuess);
    this.#isUsers = isForUser;
    if (isForUser) return false;
    this.#isInUse = false;
    this.#isShells = state.isFullScreen;
    this.#prompt = promptOf(state.line) || this.#prompt;
    return true;
  }

  /** Whether the cursor stands behind a prompt like the last one, on a screen that a shell shares with others. */
  showsPromptAgain({ line, isFullScreen, isOnText }: ScreenState): boolean {
    const [prompt, last] = [inLastPane(promptOf(line)), inLastPane(this.#prompt)];
    const isAlike = prompt !== "" && prompt.at(-1) === last.at(-1) && prompt.slice(0, 3) === last.slice(0, 3);
    return isFullScreen && this.#isShells && !this.#isInUse && !isOnText && isAlike;
  }

  #isPrompt({ line, isOnText }: ScreenState, isGuess: boolean): boolean {
    const prompt = promptOf(line);
    if (this.#isShells && this.#prompt === "") return true;
    if (isOnText || prompt === PAGER_PROMPT) return false;
    if (this.#isShells && !this.#isInUse && isGuess) return true;
    if (prompt === "") return false;
    // Another user or another folder changes the end or the beginning.
    const endsLikeOne = /[$#%>❯]$/u.test(prompt) || prompt.at(-1) === this.#prompt.at(-1);
    const beginsLikeOne = prompt.slice(0, 3) === this.#prompt.slice(0, 3);
    // What the user types can look like a prompt, too, above all like a short one.
    if (this.#isInUse) return endsLikeOne && beginsLikeOne && !/^[!-~]$/.test(prompt);
    return this.#isShells || endsLikeOne || beginsLikeOne;
  }
}
