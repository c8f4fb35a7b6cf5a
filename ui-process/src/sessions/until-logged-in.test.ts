import assert from "node:assert/strict";
import { test } from "node:test";
import { Subject } from "#shared/event-stream.ts";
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
    ["a host whose name looks like a question", ["login: ", "ada\r\n", "ada@login:~$ "], true],
    ["a server without a login", ["> "], true],
    ["a server without a prompt", ["Welcome to the query interface.\r\n"], true],
    ["a silent server", [""], true],
    ["a server that hangs up", ["login: "], false],
  ];
  for (const [what, printed, isLoggedIn] of sessions) {
    const session = {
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
  const onTypedData = new Subject<string>();
  const onShellOutput = new Subject<string>();
  let isOver = false;
  const over = untilLoggedIn({
    terminalApi: { onTypedData },
    onShellOutput,
    onDisconnect: new Subject(),
    onError: new Subject(),
  }).then(() => {
    isOver = true;
  });
  onShellOutput.emit("switch>");
  onTypedData.emit("s");
  onShellOutput.emit("s");
  t.mock.timers.tick(3_600_000);
  await Promise.resolve();
  assert.equal(isOver, false);
  onTypedData.emit("\r");
  onShellOutput.emit("\r\nswitch>");
  t.mock.timers.tick(1000);
  await over;
});
