/** Above this many unacknowledged characters the source pauses; it resumes at half. */
const MAX_UNCONFIRMED = 1_000_000;
/** A pseudo-terminal delivers a few hundred bytes at a time, and one message for each would be too slow. */
const PIECE_CHARACTERS = 64 * 1024;
const GATHERING_MS = 4;

/** Sends output to a client in batches, and no faster than the client consumes it. */
export class PacedOutput {
  #send: (text: string) => void;
  #gathered = "";
  #gathering: NodeJS.Timeout | undefined;
  #unconfirmed = 0;
  #room: PromiseWithResolvers<void> | undefined;

  constructor(send: (text: string) => void) {
    this.#send = send;
  }

  /** A returned promise asks the source to pause until it settles. */
  write(text: string): void | Promise<void> {
    // Isolated output, such as the echo of a key, is sent at once.
    const isAlone = this.#unconfirmed === 0;
    this.#unconfirmed += text.length;
    this.#gathered += text;
    if (isAlone || this.#gathered.length >= PIECE_CHARACTERS) this.flush();
    else this.#gathering ??= setTimeout(() => this.flush(), GATHERING_MS);
    if (this.#unconfirmed <= MAX_UNCONFIRMED) return;
    this.#room ??= Promise.withResolvers();
    return this.#room.promise;
  }

  confirm(size: number): void {
    this.#unconfirmed -= size;
    if (this.#unconfirmed <= MAX_UNCONFIRMED / 2) this.#makeRoom();
  }

  flush(): void {
    clearTimeout(this.#gathering);
    this.#gathering = undefined;
    if (this.#gathered) this.#send(this.#gathered);
    this.#gathered = "";
  }

  /** The client has gone, so no more acknowledgements will come. */
  abandon(): void {
    clearTimeout(this.#gathering);
    this.#unconfirmed = Number.NEGATIVE_INFINITY;
    this.#makeRoom();
  }

  #makeRoom(): void {
    this.#room?.resolve();
    this.#room = undefined;
  }
}
