/**
 * Carries whole messages both ways between two processes, each once and in order. Who receives them reads as
 * fast as they come; holding a sender back is the link's work.
 */
export interface Channel {
  send(message: Uint8Array<ArrayBuffer>): void;
  /** Takes the one listener. Messages that come before it are held back. */
  onMessage(listener: (message: Uint8Array) => void): void;
  /** Takes the one listener; told once, also when the other side died without a word. */
  onClose(listener: () => void): void;
  close(): void;
}

/** For channels over a source that tells its listeners at once: keeps what comes before the one listener is there. */
export class Inbox {
  #listener: ((message: Uint8Array) => void) | undefined;
  #waiting: Uint8Array[] = [];
  #closeListener: (() => void) | undefined;
  #isClosed = false;

  readonly onMessage = (listener: (message: Uint8Array) => void): void => {
    this.#listener = listener;
    for (const message of this.#waiting.splice(0)) listener(message);
  };

  readonly onClose = (listener: () => void): void => {
    this.#closeListener = listener;
    if (this.#isClosed) listener();
  };

  take(message: Uint8Array): void {
    if (this.#listener) this.#listener(message);
    else this.#waiting.push(message);
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#closeListener?.();
  }
}
