/**
 * Carries whole messages both ways between two processes, once each and in order. The receiver reads them as fast
 * as they come; backpressure is the link's job.
 */
export interface Channel {
  send(message: Uint8Array<ArrayBuffer>): void;
  /** Sets the single listener. Messages that arrive before it are buffered. */
  onMessage(listener: (message: Uint8Array) => void): void;
  /** Sets the single listener, which is called once, also when the other side has died. */
  onClose(listener: () => void): void;
  close(): void;
}

/** Buffers the messages of a source that emits immediately, until the channel has its listener. */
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
