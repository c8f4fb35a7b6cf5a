import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { Subject } from "#shared/event-stream.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { answer, openHosts, saveRecord } from "#testing/connection-flow.ts";
import { card } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, trustServer } from "#testing/saved-host.ts";
import { showSnippets } from "#testing/snippets.ts";
import { type DeviceLine, startSshDevice } from "#testing/ssh-device.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";
import { untilLoggedIn } from "./until-logged-in.ts";

test("a login that a server asks for in the terminal is over when it shows another prompt", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const HOUR = 3_600_000;
  const sessions: [what: string, printed: string[], isLoggedIn: boolean][] = [
    [
      "Linux",
      ["\r\nweb login: ", "ada\r\n", "Password: ", "\r\nLast login: Mon Dec 28\r\n", "ada@web:~$ "],
      true,
    ],
    [
      "a switch",
      ["User Access Verification\r\n\r\nUsername: ", "ada", "\r\nPassword: ", "\r\nswitch>"],
      true,
    ],
    [
      "a device that waits for a key",
      ["Press any key to continue", "\x1b[2J\x1b[HLogin as: ", "ada\r\n", "ada's password: ", "\r\n# "],
      true,
    ],
    ["a German server", ["Benutzername: ", "ada\r\n", "Kennwort: ", "\r\n> "], true],
    ["a French server", ["Nom d'utilisateur : ", "ada\r\n", "Mot de passe : ", "\r\n> "], true],
    ["a Chinese server", ["用户名：", "ada\r\n", "密码：", "\r\n<web>"], true],
    ["a host whose name looks like a question", ["login: ", "ada\r\n", "ada@login:~$ "], true],
    ["a server without a login", ["> "], true],
    ["a server without a prompt", ["Welcome to the query interface.\r\n"], true],
    ["a silent server", [""], true],
    ["a server that hangs up", ["login: "], false],
  ];
  for (const [what, printed, isLoggedIn] of sessions) {
    const session = {
      getShell: async () => undefined,
      terminalApi: { onTypedData: new Subject<string>() },
      onShellOutput: new Subject<string>(),
      onDisconnect: new Subject(),
      onError: new Subject(),
    };
    let outcome: boolean | undefined;
    const over = untilLoggedIn(session).then((result) => {
      outcome = result;
    });
    for (const text of printed) {
      assert.equal(outcome, undefined, what);
      if (text) session.onShellOutput.emit(text);
      t.mock.timers.tick(HOUR);
      await Promise.resolve();
    }
    if (!isLoggedIn) session.onDisconnect.emit(undefined);
    await over;
    assert.equal(outcome, isLoggedIn, what);
  }
});

test("a script does not get into the line that the user has begun at the prompt", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  for (const name of [undefined, "bash"]) {
    const shell = Promise.withResolvers<string | undefined>();
    const onTypedData = new Subject<string>();
    const onShellOutput = new Subject<string>();
    let isOver = false;
    const over = untilLoggedIn({
      getShell: () => shell.promise,
      terminalApi: { onTypedData },
      onShellOutput,
      onDisconnect: new Subject(),
      onError: new Subject(),
    }).then(() => {
      isOver = true;
    });
    onShellOutput.emit("web>");
    onTypedData.emit("r");
    onShellOutput.emit("r");
    shell.resolve(name);
    t.mock.timers.tick(3_600_000);
    await setImmediate();
    assert.equal(isOver, false, name);
    onTypedData.emit("\r");
    onShellOutput.emit("\r\nweb>");
    t.mock.timers.tick(1000);
    await over;
  }
});

test("a startup snippet is no answer to a device that asks for another login after that of SSH", async (t) => {
  const entered: string[] = [];
  const device = await startSshDevice(t, {
    questions: ["User Name:"],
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
