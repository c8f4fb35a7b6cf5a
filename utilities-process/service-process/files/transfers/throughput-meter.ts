const TICK_MS = 100;
const TICKS_A_SECOND = 1000 / TICK_MS;
const WINDOW_TICKS = 5 * TICKS_A_SECOND;

/** Bytes a second over the last five seconds. */
export class ThroughputMeter {
  #start = Date.now();
  #tick = 0;
  /** The running total at each tick of the window, the oldest first. */
  #totals = [0];

  /** Takes bytes that have just moved, and gives the speed. */
  add(bytes: number): number {
    const totals = this.#totals;
    const tick = Math.floor((Date.now() - this.#start) / TICK_MS);
    for (let passed = Math.min(tick - this.#tick, WINDOW_TICKS); passed > 0; passed--)
      totals.push(totals.at(-1)!);
    totals.splice(0, totals.length - WINDOW_TICKS);
    this.#tick = tick;
    const total = totals.at(-1)! + bytes;
    totals[totals.length - 1] = total;
    if (totals.length < TICKS_A_SECOND) return total;
    const before = totals.length < WINDOW_TICKS ? 0 : totals[0]!;
    return ((total - before) * TICKS_A_SECOND) / totals.length;
  }
}
