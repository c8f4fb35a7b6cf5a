import type { Page } from "playwright-core";

/** A request's outcome: its result, the fields of its `RequestError`, or the name of any other error. */
export type Outcome = { result: unknown } | { error: string } | { failure: unknown };

/** Sends a request as a view of that window would, by the name of its family. */
export function requestInPage(page: Page, name: string, payload?: unknown): Promise<Outcome> {
  return page.evaluate(
    ({ name, payload }) => {
      const requestId = crypto.randomUUID();
      const take = { "@@redux-saga/IO": true, combinator: false, type: "TAKE", payload: { pattern: "*" } };
      const outcome = storeForUi.runner.run(function* () {
        storeForUi.store.dispatch({ type: `${name}/request`, payload, meta: { requestId } } as never);
        while (true) {
          const { type, payload, meta } = yield take;
          if (meta?.requestId !== requestId) continue;
          if (type === `${name}/success`) return { result: payload };
          if (type === `${name}/failure`) {
            const { name, message } = payload as Error;
            return name === "RequestError" ? { failure: { ...payload, message } } : { error: name };
          }
        }
      });
      return outcome.toPromise();
    },
    { name, payload },
  );
}
