import assert from "node:assert/strict";
import { test } from "node:test";
import { answer, openHosts } from "#testing/connection-flow.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { pauseTyping, runInTerminal, untilConnected, untilTerminalSays } from "#testing/terminal-tabs.ts";

test("a terminal closes with a shell that its user has ended, and keeps the text of any other", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  const tabs = (count: number) =>
    page.waitForFunction((count) => storeForUi.store.getState().terminals.tabs.length === count, count);

  const narrow = await startServerWithKey(t, page, ["MaxSessions 1", "DebianBanner no"]);
  await openHosts(page, await narrow.saveHost("one session for each connection"));
  await answer(page, /can not be established/);
  await untilConnected(page);
  assert.equal(await runInTerminal(page, "echo $((40+2))"), "42");
  await page.keyboard.type("exit\n");
  await tabs(0);
  await pauseTyping(page);

  const refusing = await startServerWithKey(t, page, ["ForceCommand sleep 1; echo 'Closed for today'"]);
  const logins = () => refusing.sshd.log.filter((line) => line.startsWith("Accepted publickey")).length;
  await openHosts(page, await refusing.saveHost("closed"));
  await answer(page, /can not be established/);
  await untilTerminalSays(
    page,
    "Closed for today\nThe server has ended the session. Press Enter to reconnect.",
  );
  // By then, its terminal would wait for a reconnect.
  await page.waitForTimeout(2000);
  const waiting = () => storeForUi.store.getState().reconnect.terminalReconnectQueue.length;
  assert.equal(await page.evaluate(waiting), 0);
  assert.equal(logins(), 1);
  await page.keyboard.press("Enter");
  await refusing.sshd.logs(() => logins() === 2);
  await tabs(1);
});

test("the text of a Mosh session outlasts the next one, which clears the screen", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const mosh_server_command = "mosh-server new -l LC_ALL=C.UTF-8 -- echo Closed for today";
  const host = await saveHost("closed", { mosh_server_command });
  await page.evaluate(
    (payload) => storeForUi.store.dispatch({ type: "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", payload } as never),
    { windowId: 3, connections: [{ connection: { protocol: "mosh", host }, connectionOrigin: "Test" }] },
  );
  await untilTerminalSays(page, "Press Enter to reconnect.");
  await pauseTyping(page);
  await page.keyboard.press("Enter");
  await untilTerminalSays(page, /Closed for today[\s\S]+Press Enter to reconnect\.\n+Closed for today/);
});
