import type { Terminal } from "@xterm/xterm";

/** The emulator throws text away when too much waits in it. */
const AHEAD_LIMIT = 1_000_000;
/** The emulator takes a piece in without a pause: a longer one would hold up keys and frames. */
const PIECE_LENGTH = 64_000;

interface Write {
  text: string;
  /** How much of it the emulator has been given. */
  position: number;
  settle: () => void;
}

/** Hands text to the emulator in order, and no faster than it takes it in. */
export class WriteQueue {
  #terminal: Pick<Terminal, "write">;
  /** What the emulator has not been given whole. */
  #waiting = new Set<Write>();
  #unsettled = new Set<() => void>();
  #ahead = 0;

  constructor(terminal: Pick<Terminal, "write">) {
    this.#terminal = terminal;
  }

  /** Settles once the emulator has taken the text in, or will never do so. */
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
      if (isLast && this.#unsettled.delete(write.settle)) write.settle();
      this.#handOver();
    });
  }
}
