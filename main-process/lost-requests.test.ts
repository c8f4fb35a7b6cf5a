import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";
import { type Outcome, requestInPage } from "#testing/request-in-page.ts";

/** Sends a request and makes sure that the main process has seen it, by waiting for a later action to come back. */
async function ask(page: Page, payload?: object): Promise<{ answer: Promise<Outcome> }> {
  const answer = requestInPage(page, "NEVER_ANSWERED", payload);
  await page.evaluate(async () => {
    const { store } = storeForUi;
    const path = crypto.randomUUID();
    store.dispatch({ type: "FAN_OUT_NAVIGATION_PATH", payload: { path, windowId: 1000 } });
    const isBack = () => store.getState().navigation.global.some((entry) => entry.path === path);
    while (!isBack()) await new Promise((resolve) => setTimeout(resolve, 10));
  });
  return { answer };
}

test("a request ends as cancelled when the background process or the window that owes the answer is lost", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await program.startAgain(["--new-window"]);
  const other = await program.window(4);

  // The background process sets this once it listens; until then, requests wait for it or its replacement.
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const cancelled = { error: "UserCancelDialogueError" };
  const toBackground = await ask(page);
  const toWindow = await ask(other, { target: 3 });
  const children = ["-P", String(program.process.pid), "-f", "start-background"];
  process.kill(Number(execFileSync("pgrep", children)), "SIGKILL");
  assert.deepEqual(await toBackground.answer, cancelled);
  await page.reload();
  assert.deepEqual(await toWindow.answer, cancelled);
  await page.waitForSelector("#root > *");
  const toClosed = await ask(page, { target: 4 });
  await other.close();
  assert.deepEqual(await toClosed.answer, cancelled);
});
