import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";

const ask = (page: Page, payload?: object) => requestInPage(page, "NEVER_ANSWERED", payload);

test("a request ends as cancelled when the background process or the window that owes the answer is lost", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await program.startAgain(["--new-window"]);
  const other = await program.window(4);

  // The background process says so once it listens; until then, requests wait for it or for its successor.
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const cancelled = { error: "UserCancelDialogueError" };
  const toBackground = ask(page);
  const toWindow = ask(other, { target: 3 });
  const children = ["-P", String(program.process.pid), "-f", "start-background"];
  process.kill(Number(execFileSync("pgrep", children)), "SIGKILL");
  assert.deepEqual(await toBackground, cancelled);
  await page.reload();
  assert.deepEqual(await toWindow, cancelled);
  await page.waitForSelector("#root > *");
  const toClosed = ask(page, { target: 4 });
  await other.close();
  assert.deepEqual(await toClosed, cancelled);
});
