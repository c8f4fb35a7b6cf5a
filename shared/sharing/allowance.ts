/** How much work a guest of a shared terminal may make in a minute. */
export class Allowance {
  readonly #capacity: number;
  #spent = 0;
  #spentAt = performance.now();

  constructor(capacity: number) {
    this.#capacity = capacity;
  }

  /** Returns false, and spends nothing, if there is less than that. */
  spend(points: number): boolean {
    this.#regain();
    if (this.#spent + points > this.#capacity) return false;
    this.#spent += points;
    return true;
  }

  /** Everything has been regained. */
  get isWhole(): boolean {
    this.#regain();
    return this.#spent === 0;
  }

  #regain(): void {
    const now = performance.now();
    this.#spent = Math.max(0, this.#spent - ((now - this.#spentAt) / 60_000) * this.#capacity);
    this.#spentAt = now;
  }
}
