import assert from "node:assert/strict";
import { test } from "node:test";
import { startProgram } from "#testing/program.ts";
import { tabOf, untilEqual, untilTabsAre } from "#testing/tab-bar.ts";
import { runInTerminal, untilConnected, untilUserIsKnown } from "#testing/terminal-tabs.ts";

test("tabs come back with new sessions when their page has been lost, unless only it knew what they show", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.evaluate(() =>
    storeForUi.store.dispatch({ type: "SET_LOCAL_TERMINAL_PATH", payload: { path: "/bin/sh" } }),
  );
  await untilUserIsKnown(page);
  await page.keyboard.press("Control+L");
  await untilConnected(page);
  await page.waitForFunction(() => storeForUi.store.getState().entities.histories.length === 1);
  await page.evaluate(() => {
    const replay = { protocol: "session-log", sessionLogData: { name: "any.log", secretKey: "" } };
    const joined = { protocol: "stream", stream: {} };
    const connections = [replay, joined].map((connection) => ({ connection, connectionOrigin: "Test" }));
    const payload = { windowId: 3, connections };
    storeForUi.store.dispatch({ type: "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", payload } as never);
  });
  await tabOf(page, "Multiplayer").locator("[aria-current]").waitFor();
  await page.reload();
  await page.waitForSelector("#root > *");
  await page.waitForFunction(() =>
    [...singletonsForUi.mediatorPool.values()].some((each) => each.isShellReady),
  );
  await untilTabsAre(page, ["Local Terminal"]);
  assert.equal(await runInTerminal(page, "echo $0"), "/bin/sh");
  const isActive = () =>
    page.evaluate(() => storeForUi.store.getState().entities.histories.map(({ active }) => active));
  await untilEqual(isActive, [false, true]);
  await page.keyboard.type("exit\n");
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);
});
