import { Subject } from "#shared/event-stream.ts";
import { mouseReport } from "#shared/terminal/control-sequences.ts";
import type { TerminalApi } from "../terminal/terminal-api.ts";

type Emulator = Pick<TerminalApi, "terminal" | "flowControl" | "shellIntegrationBridgeAddon">;

/** The mode in which a terminal puts marks around a paste. Most shells ask for it at each prompt. */
const BRACKETED_PASTE = 2004;
/** A prompt without that stays as it is for so long, while the lines of a program go on. */
const REST_MS = 500;
/** How questions, other texts and the lines of pagers end, as in "login:", "Press any key" and "9%". */
const endOfText = /(?:[\p{Script=Latin}\d.:?!)\]-]|(?:^|\s)[\d.]+%)$/u;
/** ESXi's prompt ends like a text. */
const bracketedPrompt = /^\[[^\s@]+@[^\]]+\]$/;
/** Enter, or another key that leaves an empty line: Ctrl+C, Ctrl+D and Ctrl+U. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are control characters
const endOfLine = /[\r\x03\x04\x15]$/;

/** Tells whether the other end of a terminal waits for a command, such as a shell or the console of a device. */
export class CommandPrompt {
  /** A prompt has come, and the user has begun no line there. */
  readonly onFree = new Subject<void>();
  #isShown = false;
  #isAsking = false;
  #isLineBegun = false;
  /** The screen on which the user has last typed. */
  #typedOn: "normal" | "alternate" = "normal";
  #hasAskedForMarks = false;
  #rest: ReturnType<typeof setTimeout> | undefined;
  readonly #terminalApi: Emulator;

  constructor(terminalApi: Emulator) {
    this.#terminalApi = terminalApi;
    terminalApi.terminal.parser.registerCsiHandler({ prefix: "?", final: "h" }, (modes) => {
      this.#hasAskedForMarks ||= modes.includes(BRACKETED_PASTE);
      return false;
    });
    terminalApi.flowControl.onWritten.subscribe(() => this.#look());
  }

  /** Whether one has come since a line was last entered. */
  get isShown(): boolean {
    return this.#isShown;
  }

  /** Whether something else waits there, such as the question of another login. */
  get isAsking(): boolean {
    return this.#isAsking;
  }

  /** Whether nothing of the user's stands in the line. A shell that reports its prompt also tells of erased text. */
  get isLineEmpty(): boolean {
    const { terminal, shellIntegrationBridgeAddon } = this.#terminalApi;
    // What was typed has gone to a program, such as the "q" that has ended a pager.
    const wasForProgram = this.#typedOn === "alternate" && terminal.buffer.active.type === "normal";
    return !this.#isLineBegun || wasForProgram || shellIntegrationBridgeAddon.isAtEmptyPrompt;
  }

  /** Whether a line can be entered without becoming the end of one that the user has begun. */
  get isFree(): boolean {
    return this.#isShown && !this.#isLineBegun;
  }

  /** Look at `isFree` again after this: of several who have waited for one prompt, the first takes it. */
  untilFree(): Promise<void> {
    if (this.isFree) return Promise.resolve();
    return new Promise((resolve) => {
      const stop = this.onFree.subscribe(() => {
        stop();
        resolve();
      });
    });
  }

  /** Call this with all that is typed into the shell. */
  takeInput(keys: string): void {
    if (mouseReport.test(keys)) return;
    this.#isLineBegun = !endOfLine.test(keys);
    this.#typedOn = this.#terminalApi.terminal.buffer.active.type;
    if (keys.endsWith("\r")) this.#forget();
  }

  /** Call this when a session begins, since the prompt of the former one may still be on the screen. */
  reset(): void {
    this.#isLineBegun = false;
    this.#forget();
  }

  #forget(): void {
    clearTimeout(this.#rest);
    this.#isShown = false;
    this.#hasAskedForMarks = false;
  }

  #look(): void {
    clearTimeout(this.#rest);
    this.#isAsking = false;
    if (this.#isShown) return;
    const { terminal } = this.#terminalApi;
    if (this.#hasAskedForMarks && terminal.modes.bracketedPasteMode) {
      this.#show();
      return;
    }
    this.#rest = setTimeout(() => {
      const { active } = terminal.buffer;
      const row = active.getLine(active.baseY + active.cursorY);
      const line = row?.translateToString(false, 0, active.cursorX).trimEnd() ?? "";
      if (line !== "" && (!endOfText.test(line) || bracketedPrompt.test(line))) this.#show();
      else this.#isAsking = line !== "" || active.type === "alternate";
    }, REST_MS);
  }

  #show(): void {
    this.#isShown = true;
    if (!this.#isLineBegun) this.onFree.emit();
  }
}
