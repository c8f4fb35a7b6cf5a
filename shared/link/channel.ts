/** Carries whole messages both ways between two processes, each once and in order. */
export interface Channel {
  send(message: Uint8Array<ArrayBuffer>): void;
  /** Bytes that were handed to `send` and have not left this process yet. */
  readonly unsentBytes: number;
  /** Takes the one listener. Messages that come before it are held back. */
  onMessage(listener: (message: Uint8Array) => void): void;
  /** Takes the one listener; told once, also when the other side died without a word. */
  onClose(listener: () => void): void;
  close(): void;
}
