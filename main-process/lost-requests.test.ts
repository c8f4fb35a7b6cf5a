import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";

/** Asks as a window's workflow does, and gives what the answer holds. */
function ask(page: Page, payload?: object): Promise<string> {
  return page.evaluate((payload) => {
    const requestId = crypto.randomUUID();
    const answer = storeForUi.runner.run(function* () {
      storeForUi.store.dispatch({ type: "NEVER_ANSWERED/request", payload, meta: { requestId } });
      while (true) {
        const { type, payload, meta } = yield {
          "@@redux-saga/IO": true,
          combinator: false,
          type: "TAKE",
          payload: { pattern: "*" },
        };
        if (meta?.requestId === requestId && type === "NEVER_ANSWERED/failure") {
          return `${payload instanceof Error} ${payload.name} ${payload.ignorable}`;
        }
      }
    });
    return answer.toPromise();
  }, payload);
}

test("a request ends as cancelled when the background process or the window that owes the answer is lost", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await program.startAgain(["--new-window"]);
  const other = await program.window(4);

  // The background process says so once it listens; until then, requests wait for it or for its successor.
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const cancelled = "true UserCancelDialogueError true";
  const toBackground = ask(page);
  const toWindow = ask(other, { target: 3 });
  const children = ["-P", String(program.process.pid), "-f", "start-background"];
  process.kill(Number(execFileSync("pgrep", children)), "SIGKILL");
  assert.equal(await toBackground, cancelled);
  await page.reload();
  assert.equal(await toWindow, cancelled);
  await page.waitForSelector("#root > *");
  const toClosed = ask(page, { target: 4 });
  await other.close();
  assert.equal(await toClosed, cancelled);
});
