import type { Terminal } from "@xterm/xterm";
import { Subject } from "#shared/event-stream.ts";

/** The emulator discards text when too much is queued in it. */
const AHEAD_LIMIT = 1_000_000;
/**
 * The emulator processes a piece without yielding, which blocks input and rendering. A few characters can ask for as
 * much work as filling the whole screen, so even a short piece can take some time.
 */
const PIECE_LENGTH = 4000;
/** More waiting output than this counts as a flood. */
const FLOOD_LENGTH = 64_000;

interface Write {
  text: string;
  /** How much of the text has been passed to the emulator. */
  position: number;
  settle: () => void;
}

/** Passes text to the emulator in order, and no faster than it can process it. */
export class WriteQueue {
  /** Emits each piece right after the emulator has processed it, and before it takes the next. */
  readonly onWritten = new Subject<string>();
  #terminal: Pick<Terminal, "write">;
  /** Writes that have not been passed to the emulator completely. */
  #waiting = new Set<Write>();
  #unsettled = new Set<() => void>();
  #ahead = 0;

  constructor(terminal: Pick<Terminal, "write">) {
    this.#terminal = terminal;
  }

  /** More output is waiting than anybody could read before it has scrolled away. */
  get isBehind(): boolean {
    return this.#ahead > FLOOD_LENGTH;
  }

  /** Resolves once the emulator has processed the text, or never will. */
  write(text: string): Promise<void> {
    if (!text) return Promise.resolve();
    return new Promise((settle) => {
      this.#unsettled.add(settle);
      this.#waiting.add({ text, position: 0, settle });
      this.#handOver();
    });
  }

  dispose(): void {
    this.#waiting.clear();
    for (const settle of this.#unsettled) settle();
    this.#unsettled.clear();
  }

  #handOver(): void {
    for (const write of this.#waiting) {
      while (write.position < write.text.length) {
        if (this.#ahead >= AHEAD_LIMIT) return;
        this.#handOverPiece(write);
      }
      this.#waiting.delete(write);
    }
  }

  #handOverPiece(write: Write): void {
    const piece = write.text.slice(write.position, write.position + PIECE_LENGTH);
    write.position += piece.length;
    const isLast = write.position === write.text.length;
    this.#ahead += piece.length;
    this.#terminal.write(piece, () => {
      this.#ahead -= piece.length;
      this.onWritten.emit(piece);
      if (isLast && this.#unsettled.delete(write.settle)) write.settle();
      this.#handOver();
    });
  }
}
