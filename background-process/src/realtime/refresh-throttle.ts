const THROTTLE_MS = 10_000;

/** Keeps a client whose tokens are refused from asking for new ones without a pause. */
export class RefreshThrottle {
  #lastRefreshDate: number | undefined;
  #lastRefreshStatusCode = 200;

  isRefreshRequestThrottled(): boolean {
    if (this.#lastRefreshStatusCode !== 200) return false;
    if (this.#lastRefreshDate !== undefined) return performance.now() - this.#lastRefreshDate < THROTTLE_MS;
    this.#lastRefreshDate = performance.now();
    return false;
  }

  record(status: number): void {
    this.#lastRefreshDate = performance.now();
    this.#lastRefreshStatusCode = status;
  }
}
