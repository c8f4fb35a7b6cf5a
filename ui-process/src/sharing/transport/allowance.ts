const CAPACITY = 300;
const REGAINED_A_SECOND = CAPACITY / 60;

/** How much work a guest may make for the host in a minute, besides the typing of whoever has control. */
export class Allowance {
  #spent = 0;
  #spentAt = Date.now();

  /** Returns false once more is spent than there is. */
  spend(points: number): boolean {
    const regained = ((Date.now() - this.#spentAt) / 1000) * REGAINED_A_SECOND;
    this.#spentAt = Date.now();
    this.#spent = Math.max(0, this.#spent - regained) + points;
    return this.#spent <= CAPACITY;
  }
}
