import assert from "node:assert/strict";
import { test } from "node:test";
import { processEnd } from "#testing/process-end.ts";
import { startProgram } from "#testing/program.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";

test("closing a tab in the background ends its shell and leaves the active tab active", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  const shells: string[] = [];
  // With four, the active tab is no neighbour of the closed one, and neither the first nor the last.
  for (let count = 1; count <= 4; count++) {
    await page.evaluate(() =>
      storeForUi.store.dispatch({ type: "OPEN_LOCAL_TERMINAL", payload: { windowId: 3 } } as never),
    );
    await page.waitForFunction((count) => storeForUi.store.getState().terminals.tabs.length === count, count);
    await untilConnected(page);
    shells.push(await runInTerminal(page, "echo $$"));
  }
  await page.getByText("Local Terminal (2)", { exact: true }).click();
  await page.getByText("Local Terminal", { exact: true }).first().click({ button: "middle" });
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 3);
  await processEnd(Number(shells[0]));
  await page.locator(".xterm-screen").filter({ visible: true }).click();
  assert.equal(await runInTerminal(page, "echo $$"), shells[2]);
});
