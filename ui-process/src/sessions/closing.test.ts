import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { test } from "node:test";
import { connectionFlow, openHosts } from "#testing/connection-flow.ts";
import { processEnd } from "#testing/process-end.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { childrenOf } from "#testing/sshd.ts";
import { untilEqual } from "#testing/tab-bar.ts";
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

test("a terminal that is closed before it is connected leaves neither a session nor a question", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  const host = await saveHost("box");
  const untilTabs = (count: number) =>
    page.waitForFunction((count) => storeForUi.store.getState().terminals.tabs.length === count, count);

  await openHosts(page, host);
  await connectionFlow(page)
    .getByText(/can not be established/)
    .first()
    .waitFor();
  const attempt = await page.evaluateHandle(() => [...singletonsForUi.controllerMap.values()][0]!.attempt);
  await page.keyboard.press("Control+Shift+W");
  await page.waitForFunction(({ state }) => state.get().flow.question === null, attempt);
  await untilTabs(0);

  await trustServer(page, sshd);
  for (const delay of [0, 0, 0, 20, 50, 100]) {
    const closing = await page.evaluateHandle((delay) => {
      const { store } = storeForUi;
      const closed = Promise.withResolvers<void>();
      let isClosing = false;
      const stop = store.subscribe(() => {
        const [tab] = store.getState().terminals.tabs;
        if (!tab && isClosing) {
          stop();
          closed.resolve();
        }
        if (!tab || isClosing) return;
        isClosing = true;
        const close = () => store.dispatch({ type: "CLOSE_TAB", payload: tab.id } as never);
        if (delay) setTimeout(close, delay);
        else queueMicrotask(close);
      });
      return { closed: closed.promise };
    }, delay);
    await openHosts(page, host);
    await closing.evaluate(({ closed }) => closed);
  }
  // Whatever the closed ones had begun would be logged in before this one.
  await openHosts(page, host);
  await untilConnected(page);
  await untilEqual(() => childrenOf(sshd.pid).length, 1);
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
