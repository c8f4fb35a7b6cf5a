import { AsyncLocalStorage } from "node:async_hooks";

/**
 * Knows what is asked by the program that runs this service for its own user. That program shows mails on the screen,
 * and any other user of the computer can have the service send some.
 */
export class ProgramRequests {
  readonly #key: string | undefined;
  /** The accounts that the program has used. Their links lead to pages that ask on its behalf. */
  readonly #accounts = new Set<number>();
  readonly #isOwn = new AsyncLocalStorage<boolean>();

  constructor(key: string | undefined) {
    this.#key = key;
  }

  /** Whether the program has asked for what is being done right now. */
  get isBeingServed(): boolean {
    return this.#isOwn.getStore() ?? false;
  }

  /** Does what a request with this key asks for. */
  serve<Answer>(key: unknown, accountId: number | undefined, act: () => Answer): Answer {
    const isOwn = this.#key !== undefined && key === this.#key;
    if (isOwn && accountId !== undefined) this.#accounts.add(accountId);
    return this.#isOwn.run(isOwn, act);
  }

  /** Does what is asked on a page behind a link of this account. */
  servePageOf<Answer>(accountId: number | undefined, act: () => Answer): Answer {
    return this.#isOwn.run(accountId !== undefined && this.#accounts.has(accountId), act);
  }
}
