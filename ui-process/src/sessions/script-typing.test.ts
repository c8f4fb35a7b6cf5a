import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { spawn } from "@lydell/node-pty";
import { Subject } from "#shared/event-stream.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";
import { LineReader } from "./line-reader.ts";
import { ScriptTyping } from "./script-typing.ts";

interface TestedShell {
  command: string[];
  inputrc?: string;
  name?: string;
  /** How the host tells its shell's name. */
  getShell?: () => Promise<string | undefined>;
}

const shells: Record<string, TestedShell> = {
  bash: { command: ["bash", "--norc"] },
  "bash without marked pastes": { command: ["bash", "--norc"], inputrc: "set enable-bracketed-paste off\n" },
  zsh: { command: ["zsh", "-f"] },
  fish: { command: ["fish"] },
  tcsh: { command: ["tcsh", "-f"] },
  busybox: { command: ["busybox", "ash"], name: "ash" },
};

const plainShell: TestedShell = { command: ["env", "PS1=$ ", "dash"] };

/** Starts a shell in a folder of its own, and types scripts into it from its first moment on. */
function startShell(
  t: TestContext,
  { command: [file, ...args], inputrc = "", ...tested }: TestedShell,
  onCutOff: () => void = () => assert.fail("every line reaches the shell"),
) {
  const folder = temporaryFolder(t);
  writeFileSync(join(folder, "inputrc"), inputrc);
  const env = { ...process.env, HOME: folder, INPUTRC: join(folder, "inputrc"), LC_ALL: "C.UTF-8" };
  const shell = spawn(file!, args, { name: "xterm-256color", cwd: folder, env });
  const exited = new Promise<void>((resolve) => shell.onExit(() => resolve()));
  t.after(() => shell.kill("SIGKILL"));
  const output = new Subject<string>();
  let printed = "";
  shell.onData((text) => {
    printed += text;
    output.emit(text);
  });
  const typing = new ScriptTyping({
    send(text) {
      shell.write(text);
      return true;
    },
    onOutput: output,
    untilFree: async () => {},
    readState: async () => ({
      takesMarks: printed.lastIndexOf("\x1b[?2004h") > printed.lastIndexOf("\x1b[?2004l"),
      isFullScreen: printed.lastIndexOf("\x1b[?1049h") > printed.lastIndexOf("\x1b[?1049l"),
      isOnText: false,
      isInLastRow: false,
      above: "",
      line: printed.split(/[\r\n]/).at(-1)!,
    }),
    getShell: tested.getShell ?? (async () => tested.name ?? file),
    isWindowsShell: () => false,
    onCutOff,
  });
  const type = (keys: string) => {
    typing.noteTyping(keys);
    shell.write(keys);
  };
  const read = (name: string) => {
    assert.ok(existsSync(join(folder, name)), printed);
    return readFileSync(join(folder, name), "utf8");
  };
  const untilPrinted = async (text: string, times = 1) => {
    while (printed.split(text).length <= times)
      await new Promise<void>((resolve) => output.subscribe(() => resolve()));
  };
  return { shell, folder, typing, type, exited, read, untilPrinted };
}

for (const [name, shell] of Object.entries(shells)) {
  test(`a script's tabs and lines reach ${name} as they are written`, { timeout: 60_000 }, async (t) => {
    const { typing, exited, read } = startShell(t, shell);
    // Completed, these tabs would add file names.
    const body = Array.from(
      { length: name === "busybox" ? 3 : 300 },
      (_, index) => `\tline ${index}\t\tend`,
    ).join("\n");
    const document = name === "fish" ? "" : `cat > document << END\n${body}\nEND\n`;
    const question = `sh\n\tprintf 'Which? '; read x; echo "$x" >\tanswer`;
    // A shell cannot take tabs while it runs a command, which may stop for a while within a line.
    const pause = "printf Installing...; sleep 2.5";
    const words = `printf '%s|'\t'a\tb' "c\td"\t> words`;
    typing.run(`${document}${question}\nfor sh\n\texit\n${pause}\n${words}\nexit\n`);
    await exited;
    // No key gives a tab in this shell's documents.
    if (document)
      assert.equal(read("document"), `${name === "busybox" ? body.replaceAll("\t", " ") : body}\n`);
    assert.equal(read("words"), "a\tb|c\td|");
    assert.equal(read("answer"), "for sh\n");
  });
}

test("a script leaves a password to the user, and ends with Ctrl+C", { timeout: 60_000 }, async (t) => {
  const { shell, folder, typing, exited, read, untilPrinted } = startShell(t, shells.bash!);
  const ask = `sh -c 'printf "Pass%s: " word; read answer; echo "$answer" > answer'`;
  typing.run(`${ask}\nsh -c 'echo $((6*7)); exec sleep 600'\ntouch never`);
  await untilPrinted("Password: ");
  shell.write("secret\r");
  await untilPrinted("42\r");
  typing.stop();
  shell.write("\x03");
  const prompt = "\r\n\x1b[?2004h";
  await untilPrinted(`^C${prompt}`);
  // By the second answer, the shell would also have run what the script had typed after its return.
  for (const [command, answer] of [
    ["echo $((6*9))", `54${prompt}`],
    ["echo $((7*9))", `63${prompt}`],
  ]) {
    shell.write(`${command}\r`);
    await untilPrinted(answer!);
  }
  assert.equal(read("answer"), "secret\n");
  assert.equal(existsSync(join(folder, "never")), false);
  typing.run("cd .\necho later > later\nexit\n");
  await exited;
  assert.equal(read("later"), "later\n");
});

const LEFT = "\x1b[D";
const RIGHT = "\x1b[C";

for (const name of ["bash", "zsh"]) {
  test(`a line that the user begins in ${name} ends the script there, and stays their own`, {
    timeout: 60_000,
  }, async (t) => {
    const cut = Promise.withResolvers<void>();
    const { folder, typing, type, exited, read, untilPrinted } = startShell(t, shells[name]!, cut.resolve);
    const askForKey = "bash -c 'echo $((6*7)); read -rsn1'";
    const work = "bash -c 'echo $((6*9)); sleep 1.5'";
    typing.run(`${askForKey}\n${work}\necho done > done`);
    await untilPrinted("42\r");
    type("q");
    await untilPrinted("54\r");
    for (const keys of ["echo be", LEFT, RIGHT]) type(keys);
    await cut.promise;
    type("gun > ");
    // It completes the line at once.
    typing.run("begun");
    type("exit\r");
    await exited;
    assert.equal(read("begun"), "begun\n");
    assert.equal(existsSync(join(folder, "done")), false);
  });
}

const UP = "\x1b[A";
/** Behind the line of the script. */
const recall = [UP, UP];

for (const [name, keys] of [
  ["bash", recall],
  ["bash", "./ask"],
  ["bash without marked pastes", recall],
  ["zsh", recall],
  ["zsh", "./ask"],
  ["fish", recall],
  ["fish", "./ask"],
  ["busybox", recall],
] as const) {
  const what = keys === recall ? "recalls" : "types";
  test(`a line that the user ${what} while ${name} runs a command ends the script, wherever it leads`, {
    timeout: 60_000,
  }, async (t) => {
    const cut = Promise.withResolvers<void>();
    const { folder, typing, type, untilPrinted } = startShell(t, shells[name]!, cut.resolve);
    // Such a line may ask for a password, and open another shell.
    const ask = "#!/bin/sh\nprintf 'Pass%s: ' word; read -r word; echo $((6*7)); exec sh";
    writeFileSync(join(folder, "ask"), ask, { mode: 0o755 });
    type("./ask\r");
    await untilPrinted("Password: ");
    type("\rexit\r");
    await untilPrinted("42\r");
    typing.run("sh -c 'echo $((6*9)); until [ -e typed ]; do sleep 0.1; done'\ntouch never\n");
    await untilPrinted("54\r");
    for (const key of [...keys, "\r"]) type(key);
    writeFileSync(join(folder, "typed"), "");
    await cut.promise;
    await untilPrinted("Password: ", 2);
    type("secret\r");
    type("echo $((7*9))\r");
    await untilPrinted("63\r");
    assert.equal(existsSync(join(folder, "never")), false);
  });
}

for (const name of ["bash", "zsh", "fish"]) {
  test(`a script goes on in ${name} after an answer of the user's and an impatient Enter`, {
    timeout: 60_000,
  }, async (t) => {
    const { typing, type, exited, read, untilPrinted } = startShell(t, shells[name]!);
    const askForKey = "bash -c 'echo $((7*9)); read -rn1'";
    const ask = "sh -c 'echo $((6*7)); read -r word; echo $((6*9)); sleep 1'";
    typing.run(`${askForKey}\n${ask}\necho done > done\nexit`);
    await untilPrinted("63\r");
    type("y\r");
    await untilPrinted("42\r");
    type("y\r");
    await untilPrinted("54\r");
    type("\r");
    await exited;
    assert.equal(read("done"), "done\n");
  });
}

for (const [where, tested, prompt, getShell] of [
  ["nothing tells the shell's name", shells.bash!, "", () => new Promise<undefined>(() => {})],
  ["a line may lead to a device", shells.bash!, "\x1b[?2004h", async () => undefined],
  ["a line may lead to a device, but to BusyBox", shells.busybox!, "\x1b[6n", async () => undefined],
  ["a line may lead to a device, but to a plain shell", plainShell, "$ ", async () => undefined],
] as const) {
  test(`a script leaves a password to the user where ${where}`, { timeout: 60_000 }, async (t) => {
    const { shell, typing, read, untilPrinted, exited } = startShell(t, { ...tested, getShell });
    await untilPrinted(prompt);
    typing.run(`sh -c 'printf "Pass%s: " word; read answer; echo "$answer" > answer'\nexit`);
    await untilPrinted("Password: ");
    shell.write("secret\r");
    await exited;
    assert.equal(read("answer"), "secret\n");
  });
}

type Screen = Awaited<ReturnType<ConstructorParameters<typeof ScriptTyping>[0]["readState"]>>;

const atPrompt = (line: string, isFullScreen = false): Screen => ({
  takesMarks: true,
  isFullScreen,
  isOnText: false,
  line,
  isInLastRow: false,
  above: "",
});

/** Lets the faked time pass, and what is due in it happen. */
async function pass(t: TestContext, milliseconds: number, step = 10): Promise<void> {
  for (let passed = 0; passed < milliseconds; passed += step) {
    for (let round = 0; round < 3; round++) await new Promise(setImmediate);
    t.mock.timers.tick(step);
  }
}

/** A script in a shell of which only the screen is played. */
function typeAtScreen(
  readScreen: () => Screen,
  shell = "bash",
  onCutOff: () => void = () => assert.fail("every line reaches the shell"),
) {
  const output = new Subject<string>();
  const sent: string[] = [];
  const typing = new ScriptTyping({
    send: (text) => sent.push(text) > 0,
    onOutput: output,
    untilFree: async () => {},
    readState: async () => readScreen(),
    getShell: async () => shell,
    isWindowsShell: () => false,
    onCutOff,
  });
  return { typing, output, sent };
}

test("nothing is typed behind a line that the user has entered during a silent command", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const state = atPrompt("$ ");
  const onCutOff = t.mock.fn();
  const { typing, output, sent } = typeAtScreen(() => ({ ...state }), "bash", onCutOff);
  typing.run("cp -r big /mnt\nsudo make install");
  await pass(t, 50);
  Object.assign(state, { line: "", takesMarks: false, above: "$cp-rbig/mnt" });
  output.emit("cp -r big /mnt\r\n\x1b[?2004l\r");
  typing.noteTyping("ssh db\r");
  state.above += "sshdb";
  output.emit("ssh db\r\n");
  await pass(t, 60_000, 100);
  assert.deepEqual(sent, ["cp -r big /mnt\r"]);
  assert.equal(onCutOff.mock.callCount(), 0);
  output.emit("\x1b[?2004h$ ssh db\r\n\x1b[?2004l\rada@db's password: ");
  await pass(t, 60_000, 100);
  assert.deepEqual(sent, ["cp -r big /mnt\r"]);
  assert.equal(onCutOff.mock.callCount(), 1);
});

test("a password question of a line that the user has entered gets no line where the shell only shows its prompt", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const state = { ...atPrompt("$ "), takesMarks: false };
  const onCutOff = t.mock.fn();
  const { typing, output, sent } = typeAtScreen(() => ({ ...state }), "dash", onCutOff);
  typing.run("make\nls");
  await pass(t, 1000);
  typing.noteTyping("ssh db\r");
  state.above = "$makesshdb";
  output.emit("make\r\nssh db\r\n$ ");
  await pass(t, 200);
  state.line = "$ ada@db's password: ";
  output.emit("ada@db's password: ");
  await pass(t, 20_000);
  assert.deepEqual(sent, ["make\r"]);
  assert.equal(onCutOff.mock.callCount(), 1);
});

test("a script answers a question also after the user has answered others", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const state = atPrompt("$ ");
  const { typing, output, sent } = typeAtScreen(() => ({ ...state }));
  typing.run("./install\n/srv\nls");
  await pass(t, 50);
  Object.assign(state, { takesMarks: false, above: "$./install" });
  output.emit("./install\r\n\x1b[?2004l\r");
  for (const [question, answer] of [
    ["Password: ", "secret"],
    ["Your name: ", "ada"],
  ]) {
    output.emit(question!);
    typing.noteTyping(`${answer}\r`);
    output.emit("\r\n");
  }
  state.line = "Which folder: ";
  output.emit(state.line);
  await pass(t, 15_000, 100);
  assert.deepEqual(sent, ["./install\r", "/srv\r"]);
});

test("a script answers a question for yes or no or for Enter, but leaves it to the user before a command", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  for (const isInTmux of [false, true]) {
    for (const [question, answer] of [
      ["Continue? [Y/n] ", "yes"],
      ["Is this ok [y/d/N]: ", "yes"],
      ["Connect (yes/no/[fingerprint])? ", "yes"],
      ["*** sshd_config (Y/I/N/O/D/Z) [default=N] ? ", "yes"],
      ["zsh: sure you want to delete all 3 files in /srv [yn]? ", "yes"],
      ["rm: remove write-protected regular file 'notes'? ", "yes"],
      ["Möchten Sie fortfahren? [J/n] ", "y"],
      ["Overwrite notes (yes/no/skip)? ", "skip"],
      ["rm: Datei 'notes' entfernen? ", "j"],
      ["Proceed with operation (y|n)? ", "y"],
      ["Proceed ([y]/n)? ", "yes"],
      ["Proceed (y/[n])? ", "y"],
      ["gzip: notes.gz already exists; do you wish to overwrite (y or n)? ", "y"],
      ["Do you accept the terms? [yes|no] ", "yes"],
      ["Proceed anyway? (y,N) ", "y"],
      ["Continue? [y/n/v/...? shows all options] (y): ", "y"],
      ["Ok to proceed? (y) ", "y"],
      ["replace notes? [y]es, [n]o, [A]ll, [N]one, [r]ename: ", "A"],
      ["Agree to the terms: (Y)es/(N)o: ", "y"],
      ["override r--r--r--  ada/staff for notes? ", "y"],
      ["Press [ENTER] to continue or Ctrl-c to cancel.", ""],
    ] as const) {
      const state = atPrompt("$ ", isInTmux);
      const { typing, output, sent } = typeAtScreen(() => ({ ...state }));
      typing.run(`./install\n${answer}\ncd /srv\nls`);
      await pass(t, 50);
      Object.assign(state, { line: question, takesMarks: false, above: "$./install" });
      output.emit(`./install\r\n\x1b[?2004l\r${question}`);
      await pass(t, 15_000, 100);
      assert.deepEqual(sent, ["./install\r", `${answer}\r`], question);
      state.above += `${question}${answer}`.replace(/\s/g, "");
      output.emit(`${answer}\r\n${question}`);
      await pass(t, 60_000, 100);
      assert.deepEqual(sent.splice(0), ["./install\r", `${answer}\r`], question);
      typing.noteTyping("y\r");
      state.above += `${question}y`.replace(/\s/g, "");
      Object.assign(state, { line: "$ ", takesMarks: true });
      output.emit("y\r\n\x1b[?2004h$ ");
      await pass(t, 5000);
      assert.deepEqual(sent, ["cd /srv\r"], question);
      typing.stop();
    }
  }
});

test("a script goes on behind a question that has ended without an answer", {
  timeout: 30_000,
}, async (t) => {
  for (const prompt of ["λ ", "~ git:(main) "]) {
    const command = ["env", `PS1=${prompt}`, "bash", "--norc"];
    const { typing, exited, read, untilPrinted } = startShell(t, { command });
    await untilPrinted(prompt);
    typing.run("read -t 0.1 -p 'Press Enter to continue'\necho later > later\nexit\n");
    await exited;
    assert.equal(read("later"), "later\n");
  }
});

test("a line for the shell is told from an answer also behind a question that the script has answered", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const question = "Continue? [Y/n] ";
  const cases: [typed: string, shown: string[], isShells: boolean][] = [
    ["ssh db", ["ssh db", "$ ssh db", "ada@db:~$ "], true],
    ["y", [`${question}y`, "$ "], false],
  ];
  for (const [typed, shown, isShells] of cases) {
    const state = { ...atPrompt("$ "), takesMarks: false };
    const onCutOff = t.mock.fn();
    const { typing, output, sent } = typeAtScreen(() => ({ ...state }), "bash", onCutOff);
    typing.run("./install\nyes\nmake");
    await pass(t, 1000);
    Object.assign(state, { line: question, above: "$./install" });
    output.emit(`./install\r\n${question}`);
    await pass(t, 3000);
    assert.deepEqual(sent, ["./install\r", "yes\r"]);
    output.emit("yes\r\n");
    typing.noteTyping(`${typed}\r`);
    state.above += `${question}yes${shown.slice(0, -1).join("")}`.replace(/\s/g, "");
    state.line = shown.at(-1)!;
    output.emit(shown.join("\r\n"));
    await pass(t, 20_000, 100);
    assert.equal(onCutOff.mock.callCount(), isShells ? 1 : 0, typed);
    assert.deepEqual(sent.slice(2), isShells ? [] : ["make\r"], typed);
  }
});

test("a script ends with a command that the user suspends, but not when they undo something in an editor", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  for (const [keys, isSuspended] of [
    ["\x1a", true],
    ["\x1c", true],
    ["\x1a\x11", false],
  ] as const) {
    const state = atPrompt("$ ");
    const { typing, output, sent } = typeAtScreen(() => ({ ...state }));
    typing.run("./build\n./deploy");
    await pass(t, 50);
    output.emit("./build\r\n\x1b[?2004l\r");
    for (const key of keys) typing.noteTyping(key);
    output.emit("\r\n\x1b[?2004h$ ");
    await pass(t, 20_000, 100);
    assert.deepEqual(sent, isSuspended ? ["./build\r"] : ["./build\r", "./deploy\r"]);
  }
});

test("a script waits while an editor fills the screen, and goes on in a shell that does", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const prompt = "ada@web:~$ ";
  /** Each line that follows is typed once the screen has changed to this, or only when that is left. */
  interface Step {
    shows: string;
    isOnText?: boolean;
    isInUse?: true;
    isTyped: boolean;
  }
  const editor: Step[] = [
    { shows: "", isTyped: false },
    { shows: "# every $", isInUse: true, isTyped: false },
  ];
  const cases: [what: string, isInTmux: boolean, ...Step[]][] = [
    ["an editor", false, ...editor],
    ["an editor at its former place", false, { shows: "<p>", isOnText: true, isTyped: false }],
    ["an editor in tmux", true, ...editor],
    [
      "tmux, and another user there",
      false,
      { shows: "ada@web:/srv$ ", isTyped: true },
      { shows: "root@web:~# ", isTyped: true },
    ],
    ["tmux of another user", false, { shows: "root@web:~# ", isTyped: true }],
    ["a password in tmux", true, { shows: "root@web:~# ", isInUse: true, isTyped: true }],
  ];
  for (const [what, isInTmux, ...steps] of cases) {
    let state = atPrompt(prompt, isInTmux);
    const { typing, output, sent } = typeAtScreen(() => state);
    const show = async (changes: Partial<typeof state>) => {
      state = { ...state, ...changes };
      output.emit(`\r\n\x1b[?2004l\x1b[?2004h${state.line}`);
      for (let round = 0; round < 200; round++) {
        t.mock.timers.tick(20);
        await new Promise(setImmediate);
      }
    };
    typing.run("one\ntwo\nthree\nfour");
    await new Promise(setImmediate);
    await new Promise(setImmediate);
    assert.equal(sent.length, 1);
    let typed = 1;
    for (const { shows, isOnText = false, isInUse, isTyped } of steps) {
      if (isInUse) typing.noteTyping("\r");
      await show({ isFullScreen: true, line: shows, isOnText });
      if (isTyped) typed++;
      assert.equal(sent.length, typed, `${what}: ${shows}`);
    }
    await show({ isFullScreen: isInTmux, line: prompt, isOnText: false });
    assert.equal(sent.length, typed + 1, what);
  }
});

test("a script that needs a prompt begins at any one at once, and never where something else is for some seconds", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const cases: [
    shows: string,
    isPrompt: boolean,
    isFullScreen: boolean,
    isOnText?: boolean,
    runningCommand?: string,
  ][] = [
    ["$ ", true, false],
    ["~ git:(main) ", true, false],
    ["$ ", true, true],
    ["➜  ~ ", true, true],
    ["ada 12:01 ", true, true],
    ["[sudo] password for ada: ", false, false],
    ["Continue? [Y/n] ", false, false],
    ["Username for 'https://example.org': ", false, false],
    ["Sort order? (a) ", true, false],
    ["remove which folder? ", true, false],
    ["Continue? [Y/n] ", false, true],
    ["", false, true],
    ["", false, true, true],
    // Before an empty line, and behind a word.
    ["  1 ", false, true],
    ["costs", false, true],
    [":", false, true],
    ["F9Kill  F10Quit  ", false, true],
    ["<div>", false, true, false, "nano page.html"],
    ["Press ENTER or type command to continue", false, false, false, "sudo vim notes"],
    ["ada@web:~$ ", true, false, false, "TERM=xterm ssh web"],
    ["# ", true, false, false, "sudo -u ada -i"],
    ["$ ", true, true, false, "/usr/bin/tmux attach"],
    ["$ ", true, false, false, "source ~/.bashrc"],
    ["[root@web /]# ", true, false, false, "docker run -it web"],
    ["ada@web:~$ ", false, true, false, "nano notes"],
    ["➜  ~ git:(main) ✗ ", true, false, false, "omz reload"],
    ["(base) ➜  ~ ", true, false, false, "exec zsh"],
    [" ~  \ue0b0 ", true, false, false, "exec bash"],
    ["ada@web project2 % ", true, false, false, "web"],
    ["/ # ", true, false, false, "docker run -it alpine"],
    ["root@3f2a:/# ", true, false, false, "docker run -it ubuntu"],
    ["Project name? ", false, false, false, "bash install.sh"],
    ["shop=# ", false, false, false, "psql shop"],
    ["notes 45% ", false, false, false, "scp notes web:"],
    [" --More-- ", false, false],
    ["web login: ", false, false],
    ["Username:", false, false],
    ["<--- More --->", false, false],
    ["---(more 12%)---", false, false],
    ["-- MORE --, next page: Space, next line: Enter, quit: Control-C", false, false],
  ];
  for (const [line, isPrompt, isFullScreen, isOnText = false, runningCommand] of cases) {
    const state = { ...atPrompt(line, isFullScreen), isOnText, runningCommand };
    const onCutOff = t.mock.fn();
    const { typing, sent } = typeAtScreen(() => ({ ...state }), "bash", onCutOff);
    typing.run("uptime\n", { waitsForPrompt: true });
    await pass(t, 50);
    assert.deepEqual(sent.splice(0), isPrompt ? ["uptime\r"] : [], line);
    await pass(t, 6000, 100);
    Object.assign(state, atPrompt("$ "), { runningCommand: undefined });
    await pass(t, 1000);
    assert.deepEqual([sent, onCutOff.mock.callCount()], [[], isPrompt ? 0 : 1], line);
    // The terminal is free for the next one.
    typing.stop();
  }
});

test("a script that waits for a prompt is dropped alone, or when the user types there", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const state = atPrompt("$ ");
  const onCutOff = t.mock.fn();
  const { typing, output, sent } = typeAtScreen(() => ({ ...state }), "bash", onCutOff);
  typing.run("vim notes\nls");
  await pass(t, 50);
  Object.assign(state, { line: "", isFullScreen: true, isOnText: true });
  output.emit("vim notes\r\n\x1b[?2004l\x1b[?1049h\x1b[?2004h");
  typing.run("git checkout .", { waitsForPrompt: true });
  await pass(t, 6000, 100);
  assert.equal(onCutOff.mock.callCount(), 1);
  Object.assign(state, atPrompt("$ "));
  output.emit("\x1b[?1049l\x1b[?2004l\x1b[?2004h$ ");
  await pass(t, 1000);
  assert.deepEqual(sent.splice(0), ["vim notes\r", "ls\r"]);
  output.emit("ls\r\n\x1b[?2004l\x1b[?2004h$ ");
  await pass(t, 1000);

  Object.assign(state, { line: "", isFullScreen: true, isOnText: true });
  typing.run("git checkout .", { waitsForPrompt: true });
  await pass(t, 600);
  typing.noteTyping("ZZ");
  Object.assign(state, atPrompt("$ "));
  await pass(t, 6000, 100);
  assert.deepEqual([sent, onCutOff.mock.callCount()], [[], 2]);

  // Not every shell reports a begun line, which may also be a pasted one, and would take the script for its end.
  const cut = "\x05\x15";
  const cases: [string, boolean | undefined, string[], Partial<Screen>?][] = [
    ["ls\r", undefined, ["make\r"]],
    ["rm -r ol\t", undefined, [cut, "make\r"]],
    ["\x1b[200~rm -r old\r\x1b[201~", undefined, [cut, "make\r"]],
    ["q", false, ["make\r"]],
    ["rm -r old", true, []],
    // Some of it is still there.
    ["\x1b[200~rm -r a\rrm -r b\x1b[201~", undefined, [cut], { line: "" }],
    ["\x1b[200~rm -r a\rrm -r b\r\x1b[201~", undefined, [cut], { line: "  rm -r b" }],
    ["rm -r old\x1b", undefined, [cut], { line: "$ rm -r ol", isOnText: true }],
  ];
  for (const [keys, isLineBegun, expected, rest] of cases) {
    typing.noteTyping(keys);
    Object.assign(state, atPrompt("$ "), { isLineBegun }, rest);
    typing.run("make\n", { waitsForPrompt: true });
    await pass(t, 6000, 100);
    assert.deepEqual(sent.splice(0), expected, keys);
    typing.stop();
  }
});

test("a script goes on in tmux while another pane prints without a rest", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const state = atPrompt("ada@web:~$ ", true);
  const { typing, output, sent } = typeAtScreen(() => state);
  const printFor = async (seconds: number) => {
    for (let round = 0; round < seconds * 5; round++) {
      output.emit("\x1b[9;1H12:00\x1b[2;17H");
      t.mock.timers.tick(200);
      await new Promise(setImmediate);
    }
  };
  typing.run("cd /srv\nsudo id\n./install\nyes\nls");
  await new Promise(setImmediate);
  await new Promise(setImmediate);
  state.line = "";
  await printFor(10);
  assert.equal(sent.length, 1);
  state.line = "ada@web:/srv$ ";
  await printFor(4);
  assert.equal(sent.length, 2);
  state.line = "[sudo] password for ada: ";
  await printFor(60);
  assert.equal(sent.length, 2);
  state.line = "ada@web:/srv$ ";
  await printFor(4);
  assert.equal(sent.length, 3);
  state.line = "Continue? [Y/n] ";
  await printFor(10);
  assert.equal(sent.length, 4);
});

test("a line that was typed during a silent command is no prompt for the commands after it in tmux", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const state = { ...atPrompt("$ ", true), takesMarks: false };
  const { typing, output, sent } = typeAtScreen(() => ({ ...state }), "dash");
  typing.run("dump\nls\nmake\nsudo id\nls");
  await pass(t, 1000);
  Object.assign(state, { line: "", above: "$dump" });
  output.emit("dump\r\n");
  await pass(t, 12_500);
  assert.deepEqual(sent, ["dump\r", "ls\r"]);
  state.line = "$ ";
  for (let round = 0; round < 20; round++) {
    output.emit("\x1b[24;1H12:00\x1b[9;3H");
    await pass(t, 200);
  }
  assert.deepEqual(sent, ["dump\r", "ls\r", "make\r"]);
  Object.assign(state, { line: "", above: "$dumpls$make" });
  output.emit("make\r\n");
  await pass(t, 5000);
  assert.deepEqual(sent, ["dump\r", "ls\r", "make\r"]);
});

test("a script waits in tmux for an editor that has not drawn itself completely", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const state = atPrompt("$ ", true);
  const { typing, output, sent } = typeAtScreen(() => ({ ...state }));
  typing.run("git commit\nls");
  await pass(t, 100);
  output.emit("git commit\r\n\x1b[?2004l");
  state.line = '"COMMIT_EDITMSG" 11L, 223B';
  output.emit(`\x1b[H\x1b[2J${state.line}\x1b[?2004h`);
  await pass(t, 200);
  Object.assign(state, { line: "", isOnText: true });
  output.emit("\x1b[H");
  await pass(t, 60_000, 100);
  assert.deepEqual(sent, ["git commit\r"]);
  Object.assign(state, { line: "$ ", isOnText: false });
  output.emit("\x1b[?2004l\r\n\x1b[?2004h$ ");
  await pass(t, 1000);
  assert.deepEqual(sent, ["git commit\r", "ls\r"]);
});

test("a script waits for an editor that asks for marked pastes before it takes the screen", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const state = atPrompt("$ ");
  const { typing, output, sent } = typeAtScreen(() => ({ ...state }));
  typing.run("nano notes\nls");
  await pass(t, 50);
  state.line = "";
  output.emit("nano notes\r\n\x1b[?2004l\r\x1b[?2004h");
  await pass(t, 100);
  Object.assign(state, { isFullScreen: true, isOnText: true });
  output.emit("\x1b[?1049h\x1b[H\x1b[2J");
  await pass(t, 20_000);
  assert.deepEqual(sent, ["nano notes\r"]);
  Object.assign(state, { line: "$ ", isFullScreen: false, isOnText: false });
  output.emit("\x1b[?1049l\x1b[?2004l\x1b[?2004h$ ");
  await pass(t, 1000);
  assert.deepEqual(sent, ["nano notes\r", "ls\r"]);
});

test("a script does not rest at each prompt in tmux", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const prompts: Record<string, string[]> = {
    "fish, which asks for marked pastes before it has drawn its prompt": [
      "ada ~> ",
      "ada /srv> ",
      "ada /srv> ",
    ],
    "a clock at the prompt's end": ["ada 12:01 ", "ada 12:02 ", "ada 12:03 "],
  };
  for (const [what, [first, ...others]] of Object.entries(prompts)) {
    const state = atPrompt(first!, true);
    const { typing, output, sent } = typeAtScreen(() => ({ ...state }));
    typing.run("one\ntwo\nthree");
    await pass(t, 50);
    for (const prompt of others) {
      state.above += `${state.line}${sent.at(-1)!}`.replace(/\s/g, "");
      const isDrawnLater = what.startsWith("fish");
      state.line = isDrawnLater ? "" : prompt;
      output.emit(`\r\n\x1b[?2004l\x1b[?2004h${state.line}`);
      await pass(t, 30);
      state.line = prompt;
      if (isDrawnLater) output.emit(prompt);
      await pass(t, 100);
    }
    assert.deepEqual(sent, ["one\r", "two\r", "three\r"], what);
  }
});

test("a script does not rest in fish in tmux behind a tab, which is shown as it was typed", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const state = atPrompt("ada ~> ", true);
  const { typing, output, sent } = typeAtScreen(() => ({ ...state }), "fish");
  typing.run('if true\necho "a\tb"\nend');
  await pass(t, 50);
  for (const line of ["if true", 'echo "a"\\t"b"']) {
    state.above += `${state.line}${line}`.replace(/\s/g, "");
    state.line = " ".repeat(11);
    output.emit(`${line}\x1b[9;12H`);
    await pass(t, 1000);
  }
  assert.deepEqual(sent, ["if true\r", 'echo "a"\\t"b"\r', "end\r"]);
});

test("a script waits for a command whose start nothing announces, and leaves its question to the user", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const cases: [what: string, shell: string, isInTmux: boolean][] = [
    ["fish, which runs the user's hooks first", "fish", false],
    ["a tmux that always asks for marked pastes", "", true],
  ];
  for (const [what, shell, isInTmux] of cases) {
    const state = atPrompt("ada ~> ", isInTmux);
    const { typing, output, sent } = typeAtScreen(() => ({ ...state }), shell);
    typing.run("sudo make -s\nmake -s\nsudo id\nls");
    await pass(t, 50);
    Object.assign(state, { line: "", above: "ada~>sudomake-s" });
    output.emit("sudo make -s\r\n");
    await pass(t, 120);
    state.line = "[sudo] password for ada: ";
    // The screen may be read just before the question is told.
    output.emit("\r");
    await pass(t, 600);
    output.emit(state.line);
    await pass(t, 20_000);
    assert.deepEqual(sent, ["sudo make -s\r"], what);
    state.line = "";
    output.emit("\r\n");
    await pass(t, 5000);
    state.line = "Building 5%";
    output.emit(state.line);
    await pass(t, 5000);
    assert.deepEqual(sent, ["sudo make -s\r"], what);
    state.line = "ada ~> ";
    output.emit("\r\nada ~> ");
    await pass(t, 1000);
    assert.deepEqual(sent.splice(0), ["sudo make -s\r", "make -s\r"], what);
    Object.assign(state, { line: "", above: "ada~>make-s" });
    output.emit("make -s\r\n");
    await pass(t, 12_500);
    output.emit("sudo id\r\n");
    await pass(t, 60_000, 100);
    // What a silent command leaves to its shell may ask for a password.
    assert.deepEqual(sent, ["sudo id\r"], what);
    typing.stop();
  }
});

test("a script leaves an editor to the user over Mosh, too", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const host = await saveHost("distant", {
    mosh_server_command: "mosh-server new -l LC_ALL=C.UTF-8 -- bash --norc",
  });
  await page.evaluate(
    (payload) => storeForUi.store.dispatch({ type: "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", payload } as never),
    { windowId: 3, connections: [{ connection: { protocol: "mosh", host }, connectionOrigin: "Test" }] },
  );
  await untilTerminalSays(page, /[$#] *$/);
  await untilTerminalHasFocus(page);
  await page.evaluate(() => {
    const [mediator] = singletonsForUi.mediatorPool.values();
    mediator!.execSnippet("vim --clean notes\necho $((6*7))");
  });
  await untilTerminalSays(page, /notes.*\[New/);
  // A line that the script has typed here would have begun a text.
  await page.keyboard.type(":q\n");
  await untilTerminalSays(page, /^42$/m);
});

test("a script answers a question, unless it is for something that only the user knows", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const questions: [question: string, isForUser: boolean][] = [
    ["Which folder: ", false],
    ["Shipping address: ", false],
    ["Enter the name of the token file: ", false],
    ["[sudo] Passwort für anna: ", true],
    ["[sudo] password for anna: ***", true],
    ["Mot de passe\xa0: ", true],
    ["[sudo] anna 的密码：", true],
    ["Пароль: ", true],
    ["anna@web's password: ", true],
    ["Enter PIN for ED25519-SK key /home/anna/.ssh/id: ", true],
    ["Verification code: ", true],
    ["Your OTP: ", true],
    ["Enter MFA code for arn:aws:iam::1234:mfa/anna: ", true],
    // What a pager shows below a page.
    ["commit 1\r\n:\x1b[K", true],
    ["\x1b[7mlines 1-42/361 10%\x1b[27m\x1b[K", true],
    ["--More-- ", true],
    ["Name\r\n: ", false],
  ];
  for (const [question, isForUser] of questions) {
    const reader = new LineReader({ takesMarks: true, isFish: false, isBusyBox: false, line: "" });
    reader.expectNext(["line"]);
    let isReady = false;
    const ready = reader.untilReady({ isForTabs: false }).then(() => {
      isReady = true;
    });
    reader.takeOutput(`\x1b[?2004l\r\n${question}`);
    t.mock.timers.tick(3_600_000);
    if (isForUser) reader.takeOutput("12");
    t.mock.timers.tick(3_600_000);
    await Promise.resolve();
    assert.equal(isReady, !isForUser, question);
    reader.takeOutput("\r\n\x1b[?2004h$ ");
    await ready;
  }
});

test("a line that is typed during a silent command is read before the next one follows", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const HOUR = 3_600_000;
  const [on, off] = ["\x1b[?2004h", "\x1b[?2004l\r"];
  /** What is printed, how long it stays like that, and whether the next line of the script is typed then. */
  type Step = [printed: string, rest: number, isTyped: boolean];
  const sessions: Record<string, Step[]> = {
    "bash, whose next command asks for a password": [
      [`make -s\r\n${off}`, HOUR, true],
      ["sudo make install\r\n", HOUR, false],
      ["warning\r\n", HOUR, false],
      [`${on}$ sudo make install\r\n${off}Password: `, HOUR, false],
      [`\r\n${on}$ `, 0, true],
    ],
    "a shell that announces nothing": [
      ["make -s\r\n", HOUR, true],
      ["sudo make install\r\n", HOUR, false],
      ["$ ", 100, false],
      ["sudo make install\r\nPassword: ", HOUR, false],
      ["\r\n$ ", 600, true],
      ["uptime\r\n", 100, false],
      ["up 3 days\r\n$ ", 0, true],
    ],
    "a shell that does not repeat what it reads": [
      ["sleep 60\r\n", HOUR, true],
      ["sleep 60\r\n", HOUR, false],
      ["$ ", 5000, false],
      ["", HOUR, true],
      ["sudo id\r\n", HOUR, false],
      ["$ Password: ", HOUR, false],
    ],
    "a silent command, and then a program without a prompt": [
      [`make -s\r\n${off}`, HOUR, true],
      ["cat > notes\r\n", HOUR, false],
      [`${on}$ cat > notes\r\n${off}`, HOUR, true],
    ],
    "a program that shows its progress": [
      [`./build\r\n${off}Building`, 5000, false],
      ["\rBuilding", HOUR, true],
      ["sudo make install\r\n", HOUR, false],
      ["\rBuilding 50%", 5000, false],
      [`${on}$ sudo make install\r\n${off}Password: `, HOUR, false],
    ],
    "progress in a shell that announces nothing": [
      ["curl -O web/file\r\n 1 100M 0:00:01 4000k", 1000, false],
      ["\r 2 100M 0:00:02 4000k", HOUR, true],
      ["sudo make install\r\n", 1000, false],
      ["\r 3 100M 0:00:03 4000k", HOUR, false],
      ["\r\n$ sudo make install\r\nPassword: ", HOUR, false],
    ],
    "a prompt that ends as progress does": [
      ["cd /srv\r\n[srv]", HOUR, true],
      ["ls\r\n[srv]", 0, true],
      ["ls\r\n[srv]", 0, true],
    ],
    "such a prompt, and slow commands": [
      ["cd /srv\r\n[srv]", HOUR, true],
      ["make\r\n", 5000, false],
      ["cc -o a a.c\r\n[srv]", 5000, false],
      ["", HOUR, true],
    ],
    "questions that end as progress does": [
      [`./install\r\n${off}Continue? [Y/n] `, 2000, true],
      ["y\r\nOverwrite the settings (y/n) ", 2000, true],
      ["y\r\nPress [ENTER] to continue...", 2000, true],
      ["\r\nname: (app) ", HOUR, true],
      ["web\r\nversion: (1.0.0) ", HOUR, true],
    ],
    "the clock of tmux during a silent command": [
      [`make -s\x1b[2;1H${off}`, 1000, false],
      ["\x1b[24;1H[0] 0:make* 12:00 28-Dec-26\x1b[2;1H", 5000, false],
      ["\x1b[24;1H[0] 0:make* 12:01 28-Dec-26\x1b[2;1H", HOUR, true],
      // It scrolls for the line.
      ["sudo make install\r\n\n\x1b[22;1H", 0, false],
      ["", HOUR, false],
      ["\x1b[24;1H[0] 0:make* 12:02 28-Dec-26\x1b[3;1H", HOUR, false],
    ],
    "an editor that starts slowly": [
      [`git commit\r\n${off}hint: Waiting for your editor to close the file... `, 5000, false],
      [`\r\x1b[K${on}$ `, 0, true],
    ],
    "a calculator without a prompt": [
      [`bc -q\r\n${off}`, HOUR, true],
      ["6*7\r\n42\r\n", 0, true],
      ["x=5\r\n", 0, true],
    ],
    "a slow line, on which the last prompt comes in late": [
      ["$ ", 5000, false],
      [`sudo id\r\n${off}Password: `, HOUR, false],
    ],
  };
  for (const [name, steps] of Object.entries(sessions)) {
    const takesMarks = steps.some(([printed]) => printed.includes(off));
    const reader = new LineReader({ takesMarks, isFish: false, isBusyBox: false, line: "$ " });
    const ready = reader.untilReady({ isForTabs: false });
    t.mock.timers.tick(1000);
    await ready;
    let isTyped = true;
    for (const [printed, rest, isNextTyped] of steps) {
      if (isTyped) {
        isTyped = false;
        reader.expectNext(["line"]);
        void reader.untilReady({ isForTabs: false }).then(() => {
          isTyped = true;
        });
      }
      reader.takeOutput(printed);
      t.mock.timers.tick(rest);
      await Promise.resolve();
      assert.equal(isTyped, isNextTyped, `${name}: ${JSON.stringify(printed)}`);
    }
  }
});

test("lines follow each other in tmux and over Mosh, which send few line feeds and announcements", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const prompt = "ada@web:~$ ";
  const steps: [what: string, isFish: boolean, printed: string, rest: number, isRead?: false][] = [
    ["a shell that announces itself", true, `true\x1b[?2004l\x1b[3;1H\x1b[?2004h${prompt}`, 0],
    ["fish within a command", true, "for i in 1 2 3\x1b[4;16H", 50],
    ["fish within a command, started in another shell", false, "for i in 1 2 3\x1b[4;16H", 500],
    ["zsh within a command", false, "for i in 1 2 3\x1b[1;23r\x1b[21S\x1b[2;1H\x1b[Kfor> \x1b[2;6H", 500],
    ["a prompt that is there again", false, `true\r\n${prompt}`, 50],
    ["a clock, before a slow line shows what was typed", true, "\x1b[9;1H12:00\x1b[2;17H", 5000, false],
  ];
  for (const [what, isFish, printed, rest, isRead = true] of steps) {
    const reader = new LineReader({ takesMarks: true, isFish, isBusyBox: false, line: prompt });
    reader.expectNext([printed.startsWith("true") ? "true" : "for i in 1 2 3"]);
    let isReady = false;
    void reader.untilReady({ isForTabs: false }).then(() => {
      isReady = true;
    });
    reader.takeOutput(printed);
    t.mock.timers.tick(rest);
    await Promise.resolve();
    assert.equal(isReady, isRead, what);
  }
});
