import assert from "node:assert/strict";
import { test } from "node:test";
import { Snippet } from "#shared/records/snippet.ts";
import { connectionFlow, openHosts, saveRecord } from "#testing/connection-flow.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { startSshDevice } from "#testing/ssh-device.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { pauseTyping, untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";

test("what is typed while a host connects reaches its shell whole, behind its startup snippet", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  const relay = await startTcpRelay(t, sshd.port);
  await trustServer(page, { port: relay.port, hostKey: sshd.hostKey });
  // The snippet's question would swallow a line that comes too early.
  const snippet = new Snippet({ label: "First", script: "cd /var; read -rt 1 answer" });
  const startup_snippet = await saveRecord<Snippet>(page, "SET_SNIPPET", snippet);
  for (const [settings, folder] of [
    [{}, "/usr"],
    [{ startup_snippet }, "/var"],
  ] as const) {
    const isHeldBack = relay.holdAfter(100);
    await openHosts(page, await saveHost("slow", { port: relay.port, ...settings }));
    await isHeldBack;
    await untilTerminalHasFocus(page);
    await page.keyboard.type("lost");
    await page.keyboard.press("Control+C");
    await page.keyboard.type("[ $PWD = /var ] || cd /us");
    await pauseTyping(page);
    await connectionFlow(page).click();
    await page.keyboard.type("rr");
    await page.keyboard.press("Backspace");
    await page.keyboard.type("; echo in $PWD\necho $((50+3))\n");
    await page.keyboard.press("Tab");
    await connectionFlow(page).locator(":focus").waitFor();
    relay.release();
    await untilTerminalHasFocus(page);
    const text = await untilTerminalSays(page, /\n53\n/);
    assert.match(text, new RegExp(`\nin ${folder}\n.*\n53\n`));
    assert.doesNotMatch(text, /lost/);
  }
});

test("a second login gets nothing of what was typed before, and a connection can be given up by keyboard", async (t) => {
  const entered: string[] = [];
  const device = await startSshDevice(t, {
    questions: ["User Name:"],
    onCommand: (command) => void entered.push(command),
  });
  const relay = await startTcpRelay(t, device.port);
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await trustServer(page, { port: relay.port, hostKey: device.hostKey });
  const host = await saveHostAt(page, "switch", relay.port, { username: "admin" });
  const open = async () => {
    const isHeldBack = relay.holdAfter(100);
    await openHosts(page, host);
    await isHeldBack;
    await untilTerminalHasFocus(page);
    await page.keyboard.type("show version\n");
  };
  await open();
  relay.release();
  await untilTerminalSays(page, "User Name:");
  await pauseTyping(page);
  await page.keyboard.type("ada\nshow clock\n");
  await untilEqual(() => entered, ["ada", "show clock"]);

  await open();
  await page.keyboard.press("Escape");
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 1);
});
