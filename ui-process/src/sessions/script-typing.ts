import type { Stream } from "#shared/event-stream.ts";
import { logger } from "#shared/logger/logger.ts";
import { BegunLine } from "./begun-line.ts";
import { FilledScreen, mayBegin, type ScreenState } from "./filled-screen.ts";
import { BUSYBOX_AFTER_PROMPT, LineReader, type ReaderState } from "./line-reader.ts";
import { shellsWithoutTabs, typeTabs, WrittenTabs } from "./typed-tabs.ts";

interface ShownState extends ScreenState, Pick<ReaderState, "takesMarks"> {
  /** As the shell reports it; undefined at its prompt, and where nothing is reported. */
  runningCommand?: string | undefined;
  /** The shell reports its prompt, and something stands behind it. */
  isLineBegun?: boolean;
}

interface ScriptTarget {
  /** Returns false for a text that has not gone to the shell. */
  send(text: string): boolean;
  onOutput: Stream<string>;
  /** Settles once nothing but the user types into the shell. */
  untilFree(): Promise<void>;
  /** Settles once everything that was received is on the screen. */
  readState(): Promise<ShownState>;
  /** The shell's name, empty if nothing tells it; undefined for the command line of a device. */
  getShell(): Promise<string | undefined>;
  /** No key gives a tab in such a shell. */
  isWindowsShell(): boolean;
  /** The rest of a script will not be typed. */
  onCutOff(reason: string): void;
}

const NO_CONTROL = "you can't type in this terminal now.";
const USER_IS_TYPING = "you had begun to type there.";
const NO_PROMPT = "there was no empty prompt to begin at.";
/** Whoever comes to a terminal later does not expect a script to begin there. */
const LONGEST_WAIT_MS = 5000;
/** A host that takes longer to name its shell may not answer at all. */
const LONGEST_ANSWER_MS = 2000;
/** A prompt that is seen so often in a row is no longer the one at which the last line was typed, even on a slow line. */
const LOOKS_AT_PROMPT = 6;
const LOOK_INTERVAL_MS = 500;
/** Ctrl+E and Ctrl+U. Most shells give back with Ctrl+Y what they have cut. */
const CUT_LINE = "\x05\x15";
/** An editor asks for marked pastes, as a shell does, some time before it has drawn itself; fish, before its prompt. */
const LOOKS_AT_DRAWING = 25;
const DRAWING_INTERVAL_MS = 20;

/** A script of one simple line can be typed ahead, whatever the shell is doing. */
export const needsPrompt = (script: string): boolean => /[\t\r\n]/.test(script.trimEnd());

interface ScriptLine {
  text: string;
  /** How the here-document begins to which this line belongs. */
  document?: "<<" | "<<-";
}

function readLines(script: string): ScriptLine[] {
  const texts = script.replace(/\r?\n$/, "").split(/\r\n?|\n/);
  const lines: ScriptLine[] = [];
  while (lines.length < texts.length) {
    const start = lines.length;
    lines.push({ text: texts[start]! });
    const [, dash, , word] = /<<(-?)\s*(['"\\]?)([\w.-]+)\2/.exec(texts[start]!) ?? [];
    const end = word ? texts.findIndex((text, at) => at > start && text.trim() === word) : -1;
    const document = dash ? "<<-" : "<<";
    lines.push(...texts.slice(start + 1, end + 1).map((text) => ({ text, document }) as const));
  }
  return lines;
}

/** Types the lines of a script in the way in which their reader takes tabs. */
class LineTyping {
  readonly #fish = new WrittenTabs(shellsWithoutTabs.fish);
  readonly #busyBox = new WrittenTabs(shellsWithoutTabs.busybox);

  type({ text, document }: ScriptLine, { isFish, isBusyBox, takesMarks }: LineReader): string {
    // Quotes can span lines, so both follow all of them.
    const inFish = this.#fish.type(text);
    if (isFish) return inFish;
    if (document) {
      if (!isBusyBox) return typeTabs(text, takesMarks);
      return (document === "<<-" ? text.replace(/^\t+/, "") : text).replaceAll("\t", " ");
    }
    const inBusyBox = this.#busyBox.type(text);
    return isBusyBox ? inBusyBox : typeTabs(text, takesMarks);
  }
}

/**
 * Runs scripts in a session as a user would: each line is typed when something reads it, so that the lines after
 * `sudo -i` or `ssh` reach the shell which those open, and a tab arrives as the character.
 */
export class ScriptTyping {
  readonly #target: ScriptTarget;
  #stop = new AbortController();
  /** Settles when the last script has been typed; undefined while none is. */
  #last: Promise<void> | undefined;
  #screen: FilledScreen | undefined;
  #reader: LineReader | undefined;
  /** Only what the user types while a script runs is their own: it begins where they want it to, also behind "sudo". */
  readonly #begunLine = new BegunLine();
  /** Of the script that waits for a prompt before it begins. */
  #waiting: AbortSignal | undefined;
  /** The user may have begun a line, which not every shell reports. */
  #isLineOpen = false;

  constructor(target: ScriptTarget) {
    this.#target = target;
  }

  /** A script begins where the user wants it to. In terminals that they are not looking at, it needs a prompt soon. */
  run(script: string, { waitsForPrompt = false } = {}): void {
    if (!waitsForPrompt && !this.#last && !needsPrompt(script)) {
      if (!this.#target.send(`${script.trimEnd()}\r`)) this.#target.onCutOff(NO_CONTROL);
      return;
    }
    const late = new AbortController();
    const signal = AbortSignal.any([this.#stop.signal, late.signal]);
    const giveUp = () => {
      if (signal.aborted) return;
      late.abort();
      this.#target.onCutOff(NO_PROMPT);
    };
    const waitLimit = waitsForPrompt ? setTimeout(giveUp, LONGEST_WAIT_MS) : undefined;
    const text = needsPrompt(script) ? script : script.trimEnd();
    const typing = Promise.resolve(this.#last)
      .then(() => this.#type(text, signal, waitLimit))
      .catch((error) => logger.exception("A script could not be typed", error))
      .finally(() => {
        clearTimeout(waitLimit);
        if (this.#last === typing) this.#end();
      });
    this.#last = typing;
  }

  /** Call this when the user types. */
  noteTyping(keys: string): void {
    // An editor that they leave now does not make way for the script.
    if (this.#waiting?.aborted === false) this.cutOff(USER_IS_TYPING);
    this.#isLineOpen = !keys.endsWith("\r");
    if (!this.#last) return;
    this.#screen?.noteTyping();
    this.#begunLine.take(keys, this.#reader?.isForSecret);
    this.#leaveRecalledLine();
  }

  /** Drops all that has not been typed yet. */
  stop(): void {
    this.#stop.abort();
    this.#stop = new AbortController();
    this.#end();
  }

  /** Call this when the lines that follow would not reach the shell: a later one must not run without them. */
  cutOff(reason = NO_CONTROL): void {
    if (!this.#last) return;
    this.stop();
    this.#target.onCutOff(reason);
  }

  /** Not every shell announces that it takes a line. */
  #leaveRecalledLine(): void {
    if (this.#begunLine.isRecalled) this.cutOff(USER_IS_TYPING);
  }

  #end(): void {
    this.#last = this.#screen = this.#reader = this.#waiting = undefined;
    this.#begunLine.clear();
  }

  async #type(script: string, signal: AbortSignal, waitLimit?: ReturnType<typeof setTimeout>): Promise<void> {
    if (signal.aborted) return;
    const target = this.#target;
    await target.untilFree();
    const shell = target.isWindowsShell() ? undefined : await this.#askForShell();
    if (signal.aborted) return;
    const lines = readLines(script);
    const state = await (waitLimit ? this.#untilPromptIsFree(lines[0]!.text, signal) : target.readState());
    if (signal.aborted) return;
    this.#waiting = undefined;
    const isBusyBox = shell === "ash" || state.line.endsWith(BUSYBOX_AFTER_PROMPT);
    // A Telnet or serial line does not tell what is at its end, but only shells ask for these, or end their prompts so.
    const isDevice = shell === undefined && !state.takesMarks && !isBusyBox && !/\$\s*$/.test(state.line);
    if (target.isWindowsShell() || (isDevice && !script.includes("\t"))) {
      // A device takes lines ahead, also as the answers to its questions.
      if (!target.send(`${lines.map(({ text }) => text).join("\r")}\r`)) this.cutOff();
      return;
    }
    const reader = new LineReader({ ...state, isFish: shell === "fish", isBusyBox });
    const stopReading = target.onOutput.subscribe((text) => {
      this.#begunLine.takeOutput(text);
      this.#leaveRecalledLine();
      reader.takeOutput(text);
    });
    signal.addEventListener("abort", () => {
      stopReading();
      reader.dispose();
    });
    reader.onOtherLine.subscribe(() => {
      if (this.#begunLine.isTaken()) this.cutOff(USER_IS_TYPING);
    });
    const typing = new LineTyping();
    const screen = new FilledScreen(state);
    this.#reader = reader;
    this.#screen = screen;
    for (let at = 0; at < lines.length; ) {
      const next = lines.findIndex(({ document }, index) => index > at && !document);
      // One shell reads a line and its here-document for sure, so they need not wait for each other.
      const block = lines.slice(at, next === -1 ? lines.length : next);
      // The script begins where the user wants it to, whatever the prompt looks like.
      const isForTabs = at > 0 && block.some(({ text }) => text.includes("\t"));
      await this.#untilRead(reader, screen, {
        next: at > 0 || waitLimit ? block[0]!.text : "",
        isForTabs,
        signal,
      });
      if (signal.aborted) break;
      clearTimeout(waitLimit);
      const typed = (reader.takesMarks ? block : block.slice(0, 1)).map((line) => typing.type(line, reader));
      // Other shells show the tabs themselves.
      const isShownAsTyped = reader.isFish || reader.isBusyBox;
      const shown = isShownAsTyped ? typed : block.slice(0, typed.length).map(({ text }) => text);
      reader.expectNext(shown);
      screen.expectEcho(shown[0]!);
      this.#begunLine.clear(screen);
      if (!target.send(`${typed.join("\r")}\r`)) this.cutOff();
      at += typed.length;
    }
    stopReading();
  }

  /** What the user had begun to type there would be joined to the script, so it is cut. */
  async #untilPromptIsFree(firstLine: string, signal: AbortSignal): Promise<ShownState> {
    const target = this.#target;
    const lookAgain = async () => {
      await new Promise((resolve) => setTimeout(resolve, LOOK_INTERVAL_MS));
      return target.readState();
    };
    let state = await target.readState();
    if (signal.aborted) return state;
    this.#waiting = signal;
    while (!signal.aborted && !mayBegin(state, firstLine)) state = await lookAgain();
    const mayBeJoined = this.#isLineOpen && state.isLineBegun === undefined && !target.isWindowsShell();
    if (signal.aborted || !mayBeJoined) return state;
    target.send(CUT_LINE);
    state = await lookAgain();
    if (signal.aborted) return state;
    // In zsh and fish, the keys leave the first of several lines, and with vi's keys what follows the cursor.
    if (state.isOnText || /^(?:\s\s|$)/.test(state.line)) this.cutOff(USER_IS_TYPING);
    else this.#isLineOpen = false;
    return state;
  }

  /** Waits for whatever reads the next line. What only the user can answer, such as an editor, is left to them. */
  async #untilRead(
    reader: LineReader,
    screen: FilledScreen,
    { next, isForTabs, signal }: { next: string; isForTabs: boolean; signal: AbortSignal },
  ): Promise<void> {
    while (!signal.aborted) {
      const stopWatching = this.#watchPrompt(reader, screen);
      await reader.untilReady({ isForTabs });
      stopWatching();
      if (signal.aborted) return;
      const first = await this.#target.readState();
      // A silent command leaves to its shell what the user has entered, and that may lead elsewhere.
      const isUnclear = reader.isSupposed || (reader.isGuess && this.#begunLine.enteredLines.length > 0);
      if (isUnclear && !screen.mayBeBack(first)) {
        reader.expectCommand();
        continue;
      }
      let state = first;
      let looks = screen.mayBeDrawing(first) ? LOOKS_AT_DRAWING : 0;
      if (looks > 0 && first.isFullScreen) reader.expectShell();
      while (looks-- > 0 && !signal.aborted && !screen.isDrawn(state)) {
        await new Promise((resolve) => setTimeout(resolve, DRAWING_INTERVAL_MS));
        state = await this.#target.readState();
      }
      if (signal.aborted) return;
      const hasChanged = state.line !== first.line || state.above !== first.above;
      if (hasChanged && !screen.isDrawn(state)) {
        reader.judgeAgain();
        continue;
      }
      const isTaken = screen.takesLine({ ...state, line: this.#begunLine.cutFrom(state.line) }, next);
      if (!isTaken) reader.expectReturn();
      else if ((await this.#untilLineIsFree(reader, screen, state, signal)) && reader.isReady) return;
    }
  }

  /**
   * A line that the user has put at a shell's prompt ends the script: the next one must neither run with it, nor where it
   * has led. The result is false if they have answered a question, and what that does must end first.
   */
  async #untilLineIsFree(
    reader: LineReader,
    screen: FilledScreen,
    state: ShownState,
    signal: AbortSignal,
  ): Promise<boolean> {
    const line = this.#begunLine;
    const answers = line.enteredLines.length;
    // Whoever suspends or ends a command does not want the next one to follow it.
    if (line.endsInStop) this.stop();
    line.expectEcho();
    let shown = state;
    while (!signal.aborted) {
      if (line.isAtPrompt(shown)) {
        this.cutOff(USER_IS_TYPING);
        break;
      }
      if (!line.mayStandIn(shown)) break;
      await line.untilNextLook();
      if (signal.aborted) break;
      if (line.enteredLines.length > answers) {
        reader.expectEffect([line.enteredLines.at(-1)!]);
        return false;
      }
      const next = await this.#target.readState();
      // A shell that has come back shows its prompt first, and then what was typed while it was away.
      if (next.line !== shown.line) line.expectEcho();
      shown = next;
    }
    if (signal.aborted || shown === state) return true;
    // A shell that neither edits nor announces a line may have taken one, which asks for a password now.
    const isFree = screen.takesLine({ ...shown, line: line.cutFrom(shown.line) });
    if (!isFree && line.enteredLines.length > 0) this.cutOff(USER_IS_TYPING);
    return isFree;
  }

  /** In `tmux`, a clock or another pane may print without a rest, so that only the screen tells that a shell reads. */
  #watchPrompt(reader: LineReader, screen: FilledScreen): () => void {
    let isWatching = true;
    let looks = 0;
    let line = "";
    let timer: ReturnType<typeof setTimeout>;
    const look = async () => {
      const state = await this.#target.readState();
      if (!isWatching) return;
      const isSame = state.line === line || screen.showsPromptAgain(state);
      looks = reader.hasOutput && isSame && screen.showsPrompt(state) ? looks + 1 : 0;
      line = state.line;
      if (looks === LOOKS_AT_PROMPT) reader.takePrompt();
      else timer = setTimeout(look, LOOK_INTERVAL_MS);
    };
    timer = setTimeout(look, LOOK_INTERVAL_MS);
    return () => {
      isWatching = false;
      clearTimeout(timer);
    };
  }

  async #askForShell(): Promise<string | undefined> {
    const timeIsUp = Promise.withResolvers<string>();
    const timer = setTimeout(() => timeIsUp.resolve(""), LONGEST_ANSWER_MS);
    const shell = await Promise.race([this.#target.getShell(), timeIsUp.promise]);
    clearTimeout(timer);
    return shell;
  }
}
