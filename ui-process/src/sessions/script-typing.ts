import type { Stream } from "#shared/event-stream.ts";
import { logger } from "#shared/logger/logger.ts";
import { LineReader, type ReaderState } from "./line-reader.ts";
import { FishTabs, typeTabs } from "./typed-tabs.ts";

interface ScriptTarget {
  send(text: string): void;
  onOutput: Stream<string>;
  /** Settles once everything that was received is on the screen. */
  readState(): Promise<Omit<ReaderState, "isFish">>;
  /** The shell's name; undefined for the command line of a device. */
  getShell(): Promise<string | undefined>;
  /** No key gives a tab in such a shell. */
  isWindowsShell(): boolean;
}

/** A script of one simple line can be typed ahead, whatever the shell is doing. */
export const needsPrompt = (script: string): boolean => /[\t\r\n]/.test(script.trimEnd());

/** The lines that one shell reads for sure, and which need not wait for each other: a line, with its here-document. */
function withHereDocument(lines: string[], start: number): string[] {
  const word = /<<-?\s*(['"\\]?)([\w.-]+)\1/.exec(lines[start]!)?.[2];
  const end = word ? lines.findIndex((line, at) => at > start && line.trim() === word) : -1;
  return lines.slice(start, end === -1 ? start + 1 : end + 1);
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

  constructor(target: ScriptTarget) {
    this.#target = target;
  }

  run(script: string): void {
    if (!this.#last && !needsPrompt(script)) {
      this.#target.send(`${script.trimEnd()}\r`);
      return;
    }
    const { signal } = this.#stop;
    const typing = Promise.resolve(this.#last)
      .then(() => this.#type(script, signal))
      .catch((error) => logger.exception("A script could not be typed", error))
      .finally(() => {
        if (this.#last === typing) this.#last = undefined;
      });
    this.#last = typing;
  }

  /** Drops all that has not been typed yet. */
  stop(): void {
    this.#stop.abort();
    this.#stop = new AbortController();
    this.#last = undefined;
  }

  async #type(script: string, signal: AbortSignal): Promise<void> {
    if (signal.aborted) return;
    const target = this.#target;
    const lines = script.replace(/\r?\n$/, "").split(/\r\n?|\n/);
    const shell = target.isWindowsShell() ? undefined : await target.getShell();
    if (signal.aborted) return;
    if (target.isWindowsShell() || (!shell && !script.includes("\t"))) {
      // A device takes lines ahead, also as the answers to its questions.
      target.send(`${lines.join("\r")}\r`);
      return;
    }
    const reader = new LineReader({ ...(await target.readState()), isFish: shell === "fish" });
    const stopReading = target.onOutput.subscribe((text) => reader.takeOutput(text));
    signal.addEventListener("abort", () => reader.dispose());
    const fish = new FishTabs();
    for (let at = 0; at < lines.length; ) {
      const block = withHereDocument(lines, at);
      // The script begins where the user wants it to, whatever the prompt looks like.
      await reader.untilReady({ isForTabs: at > 0 && block.some((line) => line.includes("\t")) });
      if (signal.aborted) break;
      const typed = (reader.takesMarks ? block : block.slice(0, 1)).map((line) => {
        const inFish = fish.type(line);
        return reader.isFish ? inFish : typeTabs(line, reader.takesMarks);
      });
      reader.expectNext(typed.length);
      target.send(`${typed.join("\r")}\r`);
      at += typed.length;
    }
    stopReading();
  }
}
