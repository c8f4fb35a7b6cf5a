/*
 * Checks when a startup script may run in a terminal that could still be asking for a login. The
 * first three tests call `untilLoggedIn` directly on sessions made of bare Subjects, with a mocked
 * `setTimeout`, so long waits pass at once. The others start the program and connect it to an SSH
 * server or device, then look at what the terminal shows or which commands arrived. Both kinds
 * care about the same order: questions and typing by the user come first, the script last or not
 * at all.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { Subject } from "#shared/event-stream.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { answer, openHosts, saveRecord } from "#testing/connection-flow.ts";
import { card } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { showSnippets } from "#testing/snippets.ts";
import { type DeviceLine, startSshDevice } from "#testing/ssh-device.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";
import { untilLoggedIn } from "./until-logged-in.ts";

// After each printed piece an hour passes, and only the last piece may settle the result. A
// question that is mistaken for a prompt would therefore settle it too early and fail the check at
// the next piece.
test("a login that a server asks for in the terminal is over when it shows another prompt", async (t) => {
  // Only `setTimeout` is mocked. The `setImmediate` in use here stays real, so that promises can
  // settle between two ticks.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const HOUR = 3_600_000;
  const sessions: [what: string, printed: string[], isLoggedIn: boolean][] = [
    [
      "Linux",
      ["\r\nweb login: ", "ada\r\n", "Password: ", "\r\nLast login: Mon Dec 28\r\nada@web:~$ "],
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
      // Without a shell name, questions for a name keep counting and a prompt must rest for a full
      // second.
      getShell: async () => undefined,
      terminalApi: { onTypedData: new Subject<string>() },
      onShellOutput: new Subject<string>(),
      onDisconnect: new Subject(),
      onError: new Subject(),
    };
    let outcome: boolean | undefined;
    const over = untilLoggedIn(session, Promise.resolve()).then((result) => {
      outcome = result;
    });
    for (const text of printed) {
      assert.equal(outcome, undefined, what);
      // An empty text means silence. Nothing is emitted, so the first timer, of 30 seconds, goes
      // on running and ends the wait.
      if (text) session.onShellOutput.emit(text);
      t.mock.timers.tick(HOUR);
      // A timer that fires still awaits the set-up before it settles the result, which takes a
      // turn of the event loop.
      await setImmediate();
    }
    // While a question is open no timer runs, so after "login: " only the disconnect can settle
    // the result, as false.
    if (!isLoggedIn) session.onDisconnect.emit(undefined);
    await over;
    assert.equal(outcome, isLoggedIn, what);
  }
});

// The keys arrive while the set-up is still pending. One that begins or enters a line ends the
// wait with false at once, while an answer, a bare Enter or a mouse report leaves it open.
test("a startup snippet makes way for whatever the user types at the prompt, until its shell is set up", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const prompt = "ada@web:~$ ";
  const cases: [what: string, shell: string | undefined, printed: string, keys: string, isFree: boolean][] = [
    ["a line that has only begun", "bash", prompt, "r", false],
    ["a line that may open another host", "bash", prompt, "ssh db\r", false],
    ["a line that is typed ahead", "bash", "Last login: Mon Dec 28\r\n", "r", false],
    ["a line on a device", undefined, "switch>", "s", false],
    ["an empty line", "bash", prompt, "\r", true],
    ["a click in tmux", "bash", prompt, "\x1b[<0;9;4M", true],
    ["a password for a key, for which the shell asks at its start", "bash", "Password for key: ", "1", true],
    ["a name, for which a device asks", undefined, "User Name:", "ada", true],
  ];
  for (const [what, shell, printed, keys, isFree] of cases) {
    const setUp = Promise.withResolvers<void>();
    const onTypedData = new Subject<string>();
    const onShellOutput = new Subject<string>();
    let outcome: boolean | undefined;
    const over = untilLoggedIn(
      {
        // A name such as "bash" narrows the questions to those for a secret. Without one, "User
        // Name:" counts as a question too, and "ada" as its answer.
        getShell: async () => shell,
        terminalApi: { onTypedData },
        onShellOutput,
        onDisconnect: new Subject(),
        onError: new Subject(),
      },
      setUp.promise,
    ).then((result) => {
      outcome = result;
    });
    onShellOutput.emit(printed);
    // The prompt has now rested long enough, so only the pending set-up holds the result back.
    t.mock.timers.tick(3_600_000);
    await setImmediate();
    // Splits the keys into the pieces in which they are typed. "ssh db\r" becomes "s", "s", "h", "
    // ", "d" and "b\r", whereas a control character takes all that follows it, so the mouse report
    // stays whole.
    for (const key of keys.match(/\p{Cc}.+|.\r?|\r/gu)!) {
      onTypedData.emit(key);
      // The echo puts an answer behind its question, which must remain open nevertheless.
      onShellOutput.emit(key);
    }
    await setImmediate();
    assert.equal(outcome, isFree ? undefined : false, what);
    // The set-up ends before the next prompt comes. Where a question is still open, that alone
    // must not settle the result; the prompt then replaces the question and starts the last wait,
    // of up to 1000 ms.
    setUp.resolve();
    await setImmediate();
    onShellOutput.emit(`\r\n${prompt}`);
    t.mock.timers.tick(1000);
    await over;
    assert.equal(outcome, isFree, what);
  }
});

// The prompt "ada@web ~> " is 11 characters wide. fish returns to the start of the line and moves
// 11 columns to the right, in two separate pieces, and the prompt must still count as the last
// line.
test("a startup snippet for fish runs as soon as its prompt is there", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const onShellOutput = new Subject<string>();
  let isFree = false;
  const over = untilLoggedIn(
    {
      getShell: async () => "fish",
      terminalApi: { onTypedData: new Subject<string>() },
      onShellOutput,
      onDisconnect: new Subject(),
      onError: new Subject(),
    },
    Promise.resolve(),
  ).then((result) => {
    isFree = result;
  });
  for (const text of [
    "Welcome to fish\r\n",
    "\x1b[2m⏎\x1b[m    \r⏎ \r\x1b[K",
    "ada@web ~> \x1b[K\r",
    "\x1b[11C",
  ]) {
    // Lets the name of the shell arrive before any output, so that the empty screen is not taken
    // for a prompt.
    await setImmediate();
    assert.equal(isFree, false, text);
    onShellOutput.emit(text);
  }
  // The clock has stood still until here. 100 ms are enough for a prompt of a known shell, but far
  // less than the 10 seconds that a greeting would need.
  t.mock.timers.tick(100);
  await setImmediate();
  assert.equal(isFree, true);
  await over;
});

for (const what of ["the startup snippet of its host", "what its saved workspace restores"]) {
  test(`half a line that is typed during the set-up of a remote shell does not run with ${what}`, async (t) => {
    const page = await (await startProgram(t)).window(3);
    const { sshd, saveHost } = await startServerWithKey(t, page);
    const { port } = await startTcpRelay(t, sshd.port, 300);
    await trustServer(page, { ...sshd, port });
    if (what.startsWith("the")) {
      // The script says `6*7`, so a line with just 42 can only come from running it, not from its
      // echo.
      const snippet = new Snippet({ label: "Look", script: "cd /usr\necho $((6*7))" });
      const startup_snippet = await saveRecord<Snippet>(page, "SET_SNIPPET", snippet);
      await openHosts(page, await saveHost("far", { port, startup_snippet }));
    } else {
      const startupSnippet = { startupDirectory: "/usr", startupScript: "echo $((6*7))" };
      const workspaceTerminals = [
        { host: await saveHost("far", { port }), protocol: "ssh" as const, startupSnippet },
      ];
      const workspaceTemplate = new WorkspaceTemplate({ workspaceTerminals });
      const { local_id: template } = await saveRecord<WorkspaceTemplate>(page, "SAVE_WORKSPACE_TEMPLATE", {
        workspaceTemplate,
      });
      const open = { type: "OPEN_WORKSPACE_TEMPLATE", payload: { template }, meta: { scope: "local" } };
      await page.evaluate((open) => storeForUi.store.dispatch(open as never), open);
    }
    await page.waitForFunction(() => singletonsForUi.mediatorPool.values().next().value);
    await page.evaluate(() => {
      // Subscribing inside the page lets the typing follow directly on the first prompt, without a
      // round trip to the test. The subscription stops first, since the echo of the typed text may
      // match again.
      const { onShellOutput, terminalApi } = [...singletonsForUi.mediatorPool.values()][0]!;
      const stop = onShellOutput.subscribe((text) => {
        if (!/[$#] /.test(text)) return;
        stop();
        terminalApi.type("echo begun");
      });
    });
    await page.getByText('The snippet in "far" was not run').waitFor();
    await untilTerminalSays(page, /[$#] echo begun$/);
    await untilTerminalHasFocus(page);
    // Enter now runs the line that the user began. It must print "begun", with no trace of the
    // directory or the result of the script.
    await page.keyboard.press("Enter");
    assert.doesNotMatch(await untilTerminalSays(page, /\nbegun\n.*[$#]\s*$/), /\/usr|^42$/m);
  });
}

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
  // The key of this device was not trusted beforehand, so the program asks about it first.
  await answer(page, /can not be established/);
  await untilTerminalSays(page, "User Name:");
  await page.keyboard.type("ada\n");
  // The order proves that "ada" reached the question and the script came after it.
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
  // Cuts the first connection while its question is still open. The second "User Name:" then comes
  // without any action by the test.
  lines[0]!.socket.destroy();
  await untilTerminalSays(page, /User Name:[\s\S]+User Name:/);
  await untilTerminalHasFocus(page);
  await page.keyboard.type("ada\n");
  // The list covers both connections, so a script sent into the first question would stand before
  // "ada".
  await untilEqual(() => entered, ["ada", "show version"]);
});
