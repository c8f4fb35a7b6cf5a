import assert from "node:assert/strict";
import { test } from "node:test";
import { BegunLine } from "./begun-line.ts";

const UP = "\x1b[A";
const HOME = "\x01";

test("a line that the user has begun is told from what other keys leave behind", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const cases: [what: string, keys: string[], line: string, isOnText: boolean, stands: boolean][] = [
    ["typed", ["ls /usr/"], "ada@web:~$ ls /usr/", false, true],
    ["recalled", [UP], "ada@web:~$ make", false, true],
    ["a word erased", ["echo one two", "\x1b\x7f"], "ada@web:~$ echo one ", false, true],
    ["the cursor at its beginning", ["make", HOME], "ada@web:~$ ", true, true],
    ["recalled and erased", [UP, "\x15"], "ada@web:~$ ", false, false],
    ["keys of a pager", [UP, "q"], "ada@web:/usr$ ", false, false],
    ["keys of a pager before a question", [UP, "q"], "Do you accept? [yes/no] ", false, false],
    ["a click in tmux before a question", ["\x1b[<0;9;4M"], "Price in $ and name: ", false, false],
  ];
  for (const [what, keys, line, isOnText, stands] of cases) {
    const begun = new BegunLine();
    begun.notePrompt("ada@web:~$ ");
    for (const each of keys) begun.take(each);
    t.mock.timers.tick(1000);
    assert.equal(begun.standsIn({ line, isOnText }), stands, what);
  }
});
