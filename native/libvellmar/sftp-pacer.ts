const MIN_BYTES = 128 * 1024;
/** 32 requests of the largest size. */
const MAX_BYTES = 32 * 255 * 1024;
/** How long a listing may have to wait behind file data. */
const QUEUE_MS = 250;

/** Ends an admitted request. Only one that the server has answered says something about the line. */
type Release = (wasAnswered: boolean) => void;

/**
 * Decides how much file data is under way on one channel: enough to keep a fast, distant line full, but no more
 * than a slow one carries in a quarter of a second.
 */
export class SftpPacer {
  #limit = MIN_BYTES;
  #underWay = 0;
  #roundTripMs = Number.POSITIVE_INFINITY;
  #waiting: { bytes: number; admit: (release: Release) => void }[] = [];

  /** Takes the time of a request that carried no data. The shortest is the line's own delay. */
  noteRoundTrip(ms: number): void {
    this.#roundTripMs = Math.min(this.#roundTripMs, ms);
  }

  /** Settles when a request for so many bytes may be sent. */
  admit(bytes: number): Promise<Release> {
    return new Promise((admit) => {
      this.#waiting.push({ bytes, admit });
      this.#admitWaiting();
    });
  }

  #admitWaiting(): void {
    while (this.#waiting.length > 0 && this.#underWay < this.#limit) {
      const { bytes, admit } = this.#waiting.shift()!;

      this.#underWay += bytes;
      const load = this.#underWay;
      const start = performance.now();
      admit((wasAnswered) => {
        this.#underWay -= bytes;
        if (wasAnswered) this.#adapt(load, performance.now() - start);
        this.#admitWaiting();
      });
    }
  }

  /** The line has carried `load` bytes in `ms`. */
  #adapt(load: number, ms: number): void {
    const fitting = (load * (this.#roundTripMs + QUEUE_MS)) / Math.max(ms, 1);
    this.#limit = Math.max(MIN_BYTES, Math.min(fitting, this.#limit * 2, MAX_BYTES));
  }
}
