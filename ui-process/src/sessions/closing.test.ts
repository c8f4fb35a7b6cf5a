import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { test } from "node:test";
import { processEnd } from "#testing/process-end.ts";
import { startProgram } from "#testing/program.ts";
import {
  pauseTyping,
  runInTerminal,
  untilConnected,
  untilDropped,
  untilTerminalSays,
} from "#testing/terminal-tabs.ts";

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

test("what a server says before it hangs up stays, and the server is called again only on request", async (t) => {
  let calls = 0;
  const server = createServer((socket) => {
    calls += 1;
    // A session that ends at once is never called again, whoever has ended it.
    setTimeout(() => socket.on("error", () => {}).end("All lines are busy\r\n"), 1000);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => void server.close());
  const page = await (await startProgram(t)).window(3);
  await page.evaluate(
    (payload) => storeForUi.store.dispatch({ type: "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", payload } as never),
    {
      windowId: 3,
      connections: [
        {
          connection: {
            protocol: "telnet",
            host: { address: "127.0.0.1", telnet_config: { port: (server.address() as AddressInfo).port } },
          },
        },
      ],
    },
  );
  await untilDropped(page);
  await untilTerminalSays(page, "All lines are busy");
  const waiting = await page.evaluate(() => storeForUi.store.getState().reconnect.terminalReconnectQueue);
  assert.deepEqual([calls, waiting], [1, []]);
  await pauseTyping(page);
  await page.keyboard.press("Space");
  await untilTerminalSays(page, /busy[\s\S]*All lines are busy/);
  assert.equal(calls, 2);
});
