import assert from "node:assert/strict";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { startProgram } from "#testing/program.ts";
import { closeTabByButton, runOnce, tabOf, untilEqual } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  connectionProcesses,
  pauseTyping,
  runInTerminal,
  untilConnected,
  untilTerminalHasFocus,
  untilUserIsKnown,
} from "#testing/terminal-tabs.ts";

test("local shells open, fill the window and close with their tabs", async (t) => {
  // Its path is too long for the browser, but not for a shell.
  const TMPDIR = join(temporaryFolder(t), "temporary".repeat(8));
  mkdirSync(TMPDIR);
  const program = await startProgram(t, { env: { TMPDIR } });
  const page = await program.window(3);
  const tabs = page.getByRole("button", { name: /^Local Terminal/ });

  await untilUserIsKnown(page);
  await page.getByRole("button", { name: "New tab" }).click();
  await page.getByPlaceholder("Search hosts or tabs").click();
  await page.getByRole("option", { name: "Local Terminal" }).click();
  await untilConnected(page);
  await page.keyboard.press("Control+L");
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
  await untilConnected(page);
  assert.equal(await tabs.count(), 2);
  const usage = () =>
    page.evaluate(() => {
      const { connectionsAmount, sessionTabs } = storeForUi.store.getState().stats;
      return [connectionsAmount, sessionTabs[3]];
    });
  await untilEqual(usage, [2, { totalTerminalTabs: 2, maxTerminalTabs: 2 }]);

  const shellSize = async () => (await runOnce(page, "stty size")).split(" ").map(Number) as [number, number];
  await page.setViewportSize({ width: 1400, height: 900 });
  await untilTerminalHasFocus(page);
  await untilEqual(async () => (await shellSize())[1] > 130, true);
  const [rows, columns] = await shellSize();
  await page.setViewportSize({ width: 700, height: 450 });
  await untilEqual(async () => {
    const [fewerRows, fewerColumns] = await shellSize();
    const isSmaller = fewerRows < rows && fewerColumns < columns * 0.75 && fewerColumns > 50;
    return isSmaller || `${fewerRows} ${fewerColumns}, after ${rows} ${columns}`;
  }, true);

  await page.keyboard.type("exit\n");
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 1);
  // The neighbouring tab comes to the front and gets the focus.
  await pauseTyping(page);
  assert.equal(await runInTerminal(page, "printf $TMPDIR | wc -c"), String(TMPDIR.length));
  await closeTabByButton(tabOf(page, "Local Terminal"));
  await page.waitForFunction(() => Object.keys(storeForUi.store.getState().terminals.all).length === 0);
  assert.equal(await page.evaluate(() => singletonsForUi.controllerMap.size), 0);
});

test("shells that are opened at the same moment get titles of their own", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  const titles = await page.evaluate(async () => {
    const { store } = storeForUi;
    for (let count = 0; count < 3; count++) {
      store.dispatch({ type: "OPEN_LOCAL_TERMINAL", payload: { windowId: 3 } } as never);
    }
    while (store.getState().terminals.tabs.length < 3)
      await new Promise((resolve) => setTimeout(resolve, 20));
    return store.getState().terminals.tabs.map(({ title }) => title);
  });
  assert.deepEqual(titles, ["Local Terminal", "Local Terminal (1)", "Local Terminal (2)"]);
});

test("a shell that cannot start says why", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.evaluate(() =>
    storeForUi.store.dispatch({ type: "SET_LOCAL_TERMINAL_PATH", payload: { path: "/no/such/shell" } }),
  );
  await untilUserIsKnown(page);
  await page.keyboard.press("Control+L");
  await page.getByText("Connection failed with connection log:").waitFor();
  assert.match(await page.locator("#root").innerText(), /\/no\/such\/shell/);
  assert.deepEqual(await connectionProcesses(page), ["error"]);
  await page.keyboard.press("Escape");
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);
});
