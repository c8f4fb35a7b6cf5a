import assert from "node:assert/strict";
import { test } from "node:test";
import { startProgram } from "#testing/program.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";

test("tabs come back with new sessions when their page has been lost", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.keyboard.press("Control+L");
  await untilConnected(page);
  await page.waitForFunction(() => storeForUi.store.getState().entities.histories.length === 1);
  await page.reload();
  await page.waitForSelector("#root > *");
  await page.waitForFunction(() =>
    [...singletonsForUi.mediatorPool.values()].some((each) => each.isShellReady),
  );
  assert.equal(await runInTerminal(page, "echo $((6*7))"), "42");
  const isActive = () =>
    page.evaluate(() => storeForUi.store.getState().entities.histories.map(({ active }) => active));
  assert.deepEqual(await isActive(), [false, true]);
  await page.keyboard.type("exit\n");
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);
});
