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
    ["a server without a login", ["> "], true],
    ["a silent server", [""], true],
    ["a server that hangs up", ["login: "], false],
  ];
  for (const [what, printed, isLoggedIn] of sessions) {
    const session = {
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
