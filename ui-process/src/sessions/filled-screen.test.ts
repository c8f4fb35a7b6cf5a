import assert from "node:assert/strict";
import { test } from "node:test";
import xterm from "@xterm/xterm";
import { FilledScreen, readScreen } from "./filled-screen.ts";

/** Gives a function that prints on a new terminal and tells what its screen then shows. */
function openScreen() {
  const terminal = new xterm.Terminal({ allowProposedApi: true });
  return async (output: string) => {
    await new Promise<void>((resolve) => terminal.write(output, resolve));
    return readScreen(terminal);
  };
}

test("a shell in a pane of tmux is told from an editor and a pager there", async () => {
  const terminal = new xterm.Terminal({ cols: 40, rows: 6, allowProposedApi: true });
  /** Shows these lines beside a log. The cursor stands behind the last one, or where an editor puts it. */
  const show = async (lines: string[], cursor = "") => {
    const rows = lines.map((line) => `12:00 log │${line}`).join("\r\n");
    await new Promise<void>((resolve) => terminal.write(`\x1b[?1049h\x1b[H\x1b[2J${rows}${cursor}`, resolve));
    return readScreen(terminal);
  };
  const screen = new FilledScreen(await show(["$ "]));
  const steps: [what: string, lines: string[], isShells: boolean, cursor?: string][] = [
    ["the prompt", ["$ "], true],
    ["an editor with a new file", ["", "~", "~"], false, "\x1b[1;12H"],
    ["what the user types there", ["costs $", "~"], false, "\x1b[1;19H"],
    ["the prompt below the line that has opened the editor", ["$ vim notes", "$ "], true],
    ["a pager", ["one", "\x1b[7mnotes (END)\x1b[m"], false],
    ["a pager that leaves the shell's lines", ["$ vim notes", "one", "\x1b[3mnotes (END)\x1b[m"], false],
    ["a table that changes", ["PID COMMAND", "  1 init"], false],
    ["the prompt below the line that has shown the table", ["$ vim notes", "$ "], true],
    ["an editor over Mosh", ["one", "~"], false, "\x1b[1;12H"],
    ["the prompt below what that has left", ["one", "~", "~", "~", "~", "$ "], true],
    ["a question for a password", ["$ vim notes", "[sudo] password for ada: "], false],
    ["a program that reads without a prompt", ["$ vim notes", ""], true],
    ["the same program once it has read a line", ["$ bc", "vim notes", ""], true],
    ["a question after much output", ["last of many", "Continue? [Y/n] "], true],
    ["an installer that waits for Enter", ["last of many", "Press [ENTER] to continue..."], true],
    ["a question that ends in a bracket", ["last of many", "Overwrite (yes/no) "], true],
    ["an editor that waits for Enter", ["E325: ATTENTION", "Press ENTER or type command to continue"], false],
  ];
  for (const [what, lines, isShells, cursor] of steps) {
    assert.equal(screen.takesLine(await show(lines, cursor)), isShells, what);
    if (isShells) screen.expectEcho("vim notes");
    else screen.noteTyping();
  }
});

test("a program that takes single keys fills the screen also where it opens no other one, as `top`", async () => {
  const read = openScreen();
  const screen = new FilledScreen(await read("$ "));
  assert.equal(screen.takesLine(await read("")), true);
  assert.equal(screen.takesLine(await read("top\r\n\x1b[?1h\x1b=\x1b[HTasks: 9\r\n\r\n")), false);
  assert.equal(screen.takesLine(await read("\x1b[?1l\x1b>\r\n$ ")), true);
  assert.equal(screen.takesLine(await read("zsh\r\n\x1b[?1h\x1b=\x1b[?2004hweb ~ ")), true);
});

test("a shell whose prompt ends in its folder is known again after a program's question", async () => {
  for (const question of ["Is this ok [y/N]: ", "Continue? [Y/n] ", "Which folder? "]) {
    const read = openScreen();
    const screen = new FilledScreen(await read(""));
    assert.equal(screen.takesLine(await read("➜  ~ ")), true);
    assert.equal(screen.takesLine(await read(`install\r\n${question}`)), true);
    assert.equal(screen.mayBeBack(await read("y\r\nunpacking")), false, question);
    assert.equal(screen.mayBeBack(await read("\r\n➜  app ")), true, question);
  }
});

test("nothing is waited for within a command in fish, but for what the command after it may draw", async () => {
  for (const start of ["", "\x1b[?1049h\x1b[H"]) {
    const read = openScreen();
    const prompt = await read(`${start}ada ~> `);
    const screen = new FilledScreen(prompt);
    const steps: [typed: string, output: string, mayBeDrawing: boolean][] = [
      ["if true", "if true\r\n           ", false],
      ["  ls", "ls\r\n           ", false],
      ["end", "\b\b\b\bend\r\n", true],
    ];
    screen.takesLine(prompt);
    for (const [typed, output, mayBeDrawing] of steps) {
      screen.expectEcho(typed);
      const state = await read(output);
      assert.equal(screen.mayBeDrawing(state), mayBeDrawing, typed);
      screen.takesLine(state);
    }
  }
});

test("a prompt is waited for also after a line that was typed during a silent command", async () => {
  const read = openScreen();
  const screen = new FilledScreen(await read("$ "));
  for (const line of ["sleep 60", "make"]) {
    const state = await read(`${line}\r\n`);
    assert.equal(screen.mayBeDrawing(state), true);
    screen.takesLine(state);
  }
});

test("a command in fish goes on in tmux below a line that is shown otherwise than it was typed", async () => {
  const read = openScreen();
  const prompt = await read("\x1b[?1049h\x1b[Hada ~> ");
  const screen = new FilledScreen(prompt);
  screen.takesLine(prompt);
  screen.expectEcho("if true");
  assert.equal(screen.takesLine(await read("if true\r\n           ")), true);
  screen.expectEcho("gs");
  const next = await read("git status\r\n           ");
  assert.equal(screen.mayBeDrawing(next), false);
  assert.equal(screen.takesLine(next), true);
  screen.expectEcho("watch date");
  // It leaves the cursor in the last corner.
  const table = await read("\x1b[H\x1b[2JEvery 2.0s: date\r\n\r\n12:00\x1b[24;80H");
  assert.equal(screen.takesLine(table), false);
});

test("an editor in a lower pane of tmux is told from a shell whose last lines stand in the upper one", async () => {
  const read = openScreen();
  const border = "─".repeat(80);
  const prompt = await read(`\x1b[?1049h\x1b[H$ vim notes\r\n$ \r\n${border}$ `);
  const screen = new FilledScreen(prompt);
  screen.takesLine(prompt);
  screen.expectEcho("vim notes");
  assert.equal(screen.takesLine(await read("\x1b[4;1H\x1b[K\r\n~\r\n~\x1b[4;1H")), false);
});

test("what the user types into an editor is no prompt where nothing has announced the editor", async () => {
  const read = openScreen();
  const prompt = await read("\x1b[?1049h\x1b[H# ");
  const screen = new FilledScreen(prompt);
  screen.takesLine(prompt);
  screen.expectEcho("vi notes");
  assert.equal(screen.mayBeBack(await read("\x1b[H\x1b[2J\r\n~\x1b[H")), false);
  screen.noteTyping();
  const typed = await read("costs $");
  assert.equal(screen.mayBeBack(typed) && screen.takesLine(typed), false);
});

test("an editor is told from a shell also after an empty line, and a program without a prompt reads on", async () => {
  const read = openScreen();
  const prompt = await read("\x1b[?1049h\x1b[H$ ");
  const screen = new FilledScreen(prompt);
  screen.takesLine(prompt);
  screen.expectEcho("cat > notes");
  assert.equal(screen.takesLine(await read("cat > notes\r\n")), true);
  screen.expectEcho("");
  assert.equal(screen.takesLine(await read("\r\n")), true);
  screen.expectEcho("");
  assert.equal(screen.takesLine(await read("\x1b[H\x1b[2J  GNU nano\r\n\r\n")), false);
});
