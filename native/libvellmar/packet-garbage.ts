/** Small enough for the freed memory to be still in the processor's cache when the next packets take it. */
const BYTES_BETWEEN_COLLECTIONS = 4 * 1024 * 1024;

let uncollectedBytes = 0;

/**
 * Every packet gets a buffer of its own, outside the JavaScript heap. Left alone, the runtime lets some 60 MB of them
 * pile up, and then frees them with a full collection. A quick collection of the young objects, often, keeps the
 * memory flat and halves the processor time of a download. It needs a process that was started with
 * `--expose-gc`.
 */
export function countPacketGarbage(bytes: number): void {
  uncollectedBytes += bytes;
  if (uncollectedBytes < BYTES_BETWEEN_COLLECTIONS) return;
  uncollectedBytes = 0;
  globalThis.gc?.({ type: "minor" });
}
