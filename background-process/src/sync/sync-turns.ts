import { call, put } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { sync } from "#shared/state/sync.ts";

/**
 * A sync that the user causes takes the place of the running one. One that a notice causes waits for its turn, or a
 * busy teammate could keep every sync from ending.
 */
export class SyncTurns {
  readonly #running = new Set<Promise<unknown>>();
  #waiting: { requestId: string; outcome: PromiseWithResolvers<unknown> } | undefined;

  get hasWaiting(): boolean {
    return this.#waiting !== undefined;
  }

  /** Has one more sync follow those that run, for all who ask until it begins. */
  *syncAfterRunning(): Workflow<unknown> {
    const request = sync.request("does-not-block-ui");
    this.#waiting ??= { requestId: request.meta.requestId, outcome: Promise.withResolvers() };
    const { requestId, outcome } = this.#waiting;
    if (requestId === request.meta.requestId) yield* put(request);
    return yield* call(() => outcome.promise);
  }

  /** Does the work of a SYNC request: at once, or when its turn has come. */
  *take<Answer>(requestId: string | undefined, work: () => Workflow<Answer>): Workflow<Answer> {
    let outcome = Promise.withResolvers<unknown>();
    if (this.#waiting && this.#waiting.requestId === requestId) {
      ({ outcome } = this.#waiting);
      while (this.#running.size > 0) yield* call(() => Promise.all(this.#running));
      this.#waiting = undefined;
    }
    const ended = outcome.promise.catch(() => {});
    this.#running.add(ended);
    try {
      const answer = yield* work();
      outcome.resolve(answer);
      return answer;
    } catch (error) {
      outcome.reject(error);
      throw error;
    } finally {
      this.#running.delete(ended);
    }
  }
}
