/*
 * Checks how a line that the user has put at a shell prompt is told from an answer to a question
 * and from the traces of other keys. The order is the same throughout: clear gives the prompt and
 * the script's last line, take gives the keys, and isAtPrompt judges what the screen shows. The
 * clock is mocked, so the tests decide how much time passes after the keys.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BegunLine } from "./begun-line.ts";

/**
 * The up arrow, which recalls an earlier line in a shell.
 */
const UP = "\x1b[A";
/**
 * Ctrl+A, which moves the cursor to the beginning of the line in a shell with Emacs keys.
 */
const HOME = "\x01";

test("a line that the user has put at a prompt is told from answers, and from what other keys leave behind", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const prompt = "ada@web:~$ ";
  /** What the shell shows since the script has typed "yarn build". */
  const cases: [what: string, keys: string[], rows: string[], isAtPrompt: boolean, isOnText?: true][] = [
    ["typed", ["ls /usr/"], [`${prompt}ls /usr/`], true],
    ["recalled", [UP], [`${prompt}make`], true],
    ["completed", ["rm *.log\t"], [`${prompt}rm a.log b.log `], true],
    ["completed to several rows", ["rm *.log\t"], [`${prompt}rm a.log`, "b.log "], true],
    ["replaced by the shell", ["gco "], [`${prompt}git checkout `], true],
    ["filling its row", ["make all"], [`${prompt}make all`, ""], true],
    ["a word erased", ["echo one two", "\x1b\x7f"], [`${prompt}echo one `], true],
    ["the cursor at its beginning", ["make", HOME], [prompt], true, true],
    ["entered, and read by the shell", ["ssh db\r"], ["ssh db", `${prompt}ssh db`, "ada@db:~$ "], true],
    ["recalled and erased", [UP, "\x15"], [prompt], false],
    ["keys of a pager", [UP, "q"], ["ada@web:/usr$ "], false],
    ["keys of a pager before a question", [UP, "q"], ["Do you accept? [yes/no] "], false],
    ["a click in tmux before a question", ["\x1b[<0;9;4M"], ["Price in $ and name: "], false],
    ["an answer", ["y\r"], ["Go on? [Y/n] y", prompt], false],
    ["an answer that has begun", ["y"], ["Go on? [Y/n] y"], false],
  ];
  for (const [what, keys, rows, isAtPrompt, isOnText = false] of cases) {
    const begun = new BegunLine();
    // lastLine is the end of the prompt and the command, without white space: "$ yarn build" gives
    // "$yarnbuild".
    begun.clear({ prompt, lastLine: "$yarnbuild" });
    for (const each of keys) begun.take(each);
    t.mock.timers.tick(1000);
    // Rows above the last one are joined without white space. The "ssh db" case gives
    // "ada@web:~$yarnbuildsshdbada@web:~$sshdb".
    const above = [`${prompt}yarn build`, ...rows.slice(0, -1)].join("").replace(/\s/g, "");
    const state = {
      line: rows.at(-1)!,
      above,
      isOnText,
      isFullScreen: false,
      isInLastRow: false,
      takesMarks: false,
    };
    assert.equal(begun.isAtPrompt(state), isAtPrompt, what);
  }
});

test("a prompt that changes, or is still being drawn, is no line of the user's", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const state = { above: "", isOnText: false, isFullScreen: false, isInLastRow: false, takesMarks: true };
  const begun = new BegunLine();
  begun.clear({ prompt: "$ ada 12:01", lastLine: "1gitlog" });
  begun.take("q");
  // No time has passed, and the row holds only the first part of "$ ada 12:01".
  assert.equal(begun.isAtPrompt({ ...state, line: "$ ada" }), false);
  t.mock.timers.tick(1000);
  // The clock in the prompt has moved on by a minute, but nothing follows it; "make" in the next
  // check does.
  assert.equal(begun.isAtPrompt({ ...state, line: "$ ada 12:02 " }), false);
  assert.equal(begun.isAtPrompt({ ...state, line: "$ ada 12:02 make" }), true);
  begun.clear({ prompt: "", lastLine: "ls" });
  begun.take("y\r");
  t.mock.timers.tick(1000);
  assert.equal(begun.isAtPrompt({ ...state, above: "Goon?[Y/n]y", line: "$ ada 12:02 " }), false);
  begun.clear({ prompt: "➜  ada", lastLine: "acdbank&&lessnotes" });
  begun.take("q");
  t.mock.timers.tick(1000);
  // The command has changed the folder, so "bank git:(main)" belongs to the new prompt and is not
  // typed text.
  assert.equal(begun.isAtPrompt({ ...state, line: "➜  bank git:(main) " }), false);
  assert.equal(begun.isAtPrompt({ ...state, line: "^[[A➜  ada make" }), true);
  begun.clear({ prompt: "[12:01] ~ $", lastLine: "$make" });
  begun.take("ssh db\r");
  t.mock.timers.tick(1000);
  const above = "[12:01]~$makesshdb";
  // "sshdb" directly follows "make" here, with no prompt between them, so nothing shows that a
  // shell has read it.
  assert.equal(begun.isAtPrompt({ ...state, above, line: "[12:02] ~ $ " }), false);
  // Now the line stands behind a prompt as well, which shows that the shell took it, even though
  // the last row is another machine's prompt.
  assert.equal(begun.isAtPrompt({ ...state, above: `${above}[12:02]~$sshdb`, line: "ada@db:~$ " }), true);
});
