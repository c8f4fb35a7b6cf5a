import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";
import type {} from "../ui-process/src/app/dialogs/expose-dialogs.ts";

const shared = join(import.meta.dirname, "../shared");
const PATIENCE_MS = 60_000;

/** Only the dialog about a lost key sends these. They are served while it is open, which has a test of its own. */
const sentByRecovery = ["REMOVE_LOCAL_DATA", "lifecycle/INIT_DATA_BASE"];

/** The names of all requests between processes. */
async function declaredRequests(): Promise<string[]> {
  const files = globSync("**/*.ts", { cwd: shared, exclude: ["**/*.test.ts", "node/**"] });
  const modules = await Promise.all(files.map((file) => import(join(shared, file))));
  const families = modules.flatMap((module) => Object.values<{ request?: { type?: string } }>(module));
  const types = families.map((family) => family?.request?.type ?? "");
  return [...new Set(types.filter((type) => type.endsWith("/request")))].map((type) =>
    type.replace("/request", ""),
  );
}

/** Sends each request from a window, and returns the names of those that no process has taken or answered. */
const findUnserved = (page: Page, names: string[]) =>
  page.evaluate(
    async ([names, patience]) => {
      const { store, runner } = storeForUi;
      const waiting = new Set(names);
      const take = { "@@redux-saga/IO": true, combinator: false, type: "TAKE", payload: { pattern: "*" } };
      const listening = runner.run(function* () {
        while (waiting.size > 0) {
          const { type, payload, meta } = yield take;
          const requestId: string = (type === "REQUEST_TAKEN" ? payload : meta?.requestId) ?? "";
          const isServed = !type.endsWith("/request") && !payload?.isProcessLost;
          if (isServed) waiting.delete(requestId.replace("probe ", ""));
        }
      });
      // This window exists, so it takes the requests to a window; dialogs for one that does not exist end at once.
      const payload = { targetWindowId: 3, target: 99 };
      for (const name of names) {
        const meta = { requestId: `probe ${name}` };
        store.dispatch({ type: `${name}/request`, payload, meta } as never);
      }
      await Promise.race([listening.toPromise(), new Promise((resolve) => setTimeout(resolve, patience))]);
      return [...waiting];
    },
    [names, PATIENCE_MS] as const,
  );

test("every request that a process can send is served, and every dialog that one can ask for can be shown", async (t) => {
  const preload = new URL("wiring.preload.ts", import.meta.url);
  const program = await startProgram(t, { env: { NODE_OPTIONS: `--import=${preload}` } });
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  // The type checker holds that the registry has every name that is asked for.
  const dialogs = await page.evaluate(async () => {
    const loading = Object.entries(dialogsForUi.registry).map(async ([name, { load }]) => [
      name,
      typeof (await load()),
    ]);
    return Promise.all(loading);
  });
  assert.ok(dialogs.length > 0);
  assert.deepEqual(
    dialogs.filter(([, type]) => type !== "function"),
    [],
  );

  const declared = await declaredRequests();
  assert.deepEqual(
    sentByRecovery.filter((name) => !declared.includes(name)),
    [],
  );
  const sent = declared.filter((name) => !sentByRecovery.includes(name));
  assert.deepEqual(await findUnserved(page, sent), []);
});
