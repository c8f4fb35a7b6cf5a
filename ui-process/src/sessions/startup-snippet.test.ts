import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { Snippet } from "#shared/records/snippet.ts";
import { answer, openHosts, saveRecord } from "#testing/connection-flow.ts";
import { card } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { showSnippets } from "#testing/snippets.ts";
import { type DeviceLine, startSshDevice } from "#testing/ssh-device.ts";
import { dropSessions } from "#testing/sshd.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilConnected, untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";

test("a startup snippet is no answer to a device that asks for another login after that of SSH, also below the prompt of a lost session", async (t) => {
  const lines: DeviceLine[] = [];
  const entered: string[] = [];
  const device = await startSshDevice(t, {
    questions: ["User Name:"],
    onShell: (line) => void lines.push(line),
    onCommand: (command) => void entered.push(command),
  });
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const snippet = new Snippet({ label: "Look", script: "show version" });
  const startup_snippet = await saveRecord<Snippet>(page, "SET_SNIPPET", snippet);
  await openHosts(
    page,
    await saveHostAt(page, "switch", device.port, { username: "admin" }, { startup_snippet }),
  );
  await answer(page, /can not be established/);
  await untilTerminalSays(page, "User Name:");
  await page.keyboard.type("ada\n");
  await untilEqual(() => entered, ["ada", "show version"]);
  lines[0]!.socket.destroy();
  await untilTerminalSays(page, /Router>\s+User Name:/);
  await untilTerminalHasFocus(page);
  await page.keyboard.type("bob\n");
  await untilEqual(() => entered, ["ada", "show version", "bob", "show version"]);
});

test("a startup snippet chooses from the menu that a firewall shows in place of a shell", async (t) => {
  const entered: string[] = [];
  const device = await startSshDevice(t, {
    questions: ["Enter an option:"],
    onCommand: (command) => void entered.push(command),
  });
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await trustServer(page, device);
  const snippet = new Snippet({ label: "Shell", script: "8" });
  const startup_snippet = await saveRecord<Snippet>(page, "SET_SNIPPET", snippet);
  await openHosts(
    page,
    await saveHostAt(page, "firewall", device.port, { username: "admin" }, { startup_snippet }),
  );
  await untilEqual(() => entered, ["8"]);
});

test("where tmux has kept a shell, a startup snippet does not become the end of a begun line, nor a part of a file", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const folder = temporaryFolder(t);
  const { sshd, saveHost } = await startServerWithKey(t, page, [
    `ForceCommand cd ${folder}; exec tmux -S tmux -f /dev/null new -A 'exec bash --norc'`,
  ]);
  t.after(() => execFileSync("tmux", ["-S", join(folder, "tmux"), "kill-server"]));
  await trustServer(page, sshd);
  const snippet = new Snippet({ label: "Count", script: "echo run $((++count))" });
  const startup_snippet = await saveRecord<Snippet>(page, "SET_SNIPPET", snippet);
  const host = await saveHost("kept", { startup_snippet });
  await openHosts(page, host);
  await untilTerminalSays(page, /^run 1\s*$/m);
  await untilTerminalHasFocus(page);
  await page.keyboard.type("echo old; rm -r ");
  await untilTerminalSays(page, "rm -r");
  await dropSessions(sshd);
  assert.doesNotMatch(await untilTerminalSays(page, /^run 2\s*$/m), /^old\s*$/m);

  await page.keyboard.type("vi notes\n");
  await untilTerminalSays(page, /^~\s*$/m);
  await page.keyboard.type("iserver {");
  await untilTerminalSays(page, "server {");
  await openHosts(page, host);
  await page.getByText("No empty prompt: kept").waitFor();
  await page.keyboard.press("Escape");
  await page.keyboard.type(":w\n");
  await untilTerminalSays(page, "1L, 9B written");
});

test("a snippet that is run on several hosts is not lost where the line drops before the login", async (t) => {
  const lines: DeviceLine[] = [];
  const entered: string[] = [];
  const device = await startSshDevice(t, {
    questions: ["User Name:"],
    onShell: (line) => void lines.push(line),
    onCommand: (command) => void entered.push(command),
  });
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await trustServer(page, device);
  const targetHosts = [await saveHostAt(page, "switch", device.port, { username: "admin" })];
  await saveRecord(page, "SET_SNIPPET", new Snippet({ label: "Look", script: "show version", targetHosts }));
  await showSnippets(page);
  await card(page, "Look").dblclick();
  await untilTerminalSays(page, "User Name:");
  lines[0]!.socket.destroy();
  await untilTerminalSays(page, /User Name:[\s\S]+User Name:/);
  await untilTerminalHasFocus(page);
  await page.keyboard.type("ada\n");
  await untilEqual(() => entered, ["ada", "show version"]);
});

test("a startup snippet runs behind the line that the user has begun before the first prompt", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const signal = join(temporaryFolder(t), "signal");
  const { sshd, saveHost } = await startServerWithKey(t, page, [
    `ForceCommand until [ -e ${signal} ]; do sleep 0.1; done; exec bash`,
  ]);
  await trustServer(page, sshd);
  const snippet = new Snippet({ label: "Begin", script: "cd /usr\necho begun in $PWD" });
  await openHosts(
    page,
    await saveHost("web", { startup_snippet: await saveRecord<Snippet>(page, "SET_SNIPPET", snippet) }),
  );
  await untilConnected(page);
  await untilTerminalHasFocus(page);
  await page.keyboard.type("cd /var; echo typed in $PWD");
  writeFileSync(signal, "");
  await untilTerminalSays(page, /[$#] cd .*PWD/);
  await page.keyboard.press("Enter");
  await untilTerminalSays(page, /\ntyped in \/var\n[\s\S]*\nbegun in \/usr\n/);
});
