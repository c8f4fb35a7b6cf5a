import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { Connection } from "#shared/connecting/connection.ts";
import type { ShellIntegrationFailure } from "#shared/connecting/service-provider.ts";
import {
  lastLineOfIntegration,
  parseShellIntegrationSequence,
} from "#shared/connecting/shell-integration-sequences.ts";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import { escapeWord } from "#shared/terminal/escape-word.ts";
import { startDropbear } from "#testing/dropbear.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openShell, type TestShell, testReportSecret } from "#testing/test-shell.ts";
import { SessionLogRegistry } from "../session-log/session-log-registry.ts";
import { ShellOutput } from "../shell-output.ts";
import { startTestHost } from "../ssh/test-host.ts";
import { TypedInput } from "../typed-input.ts";
import { parseSessionReaders } from "./session-reader.ts";
import { getShellIntegrationLines } from "./shell-integration-lines.ts";
import { endsInPrompt, setUpShellIntegration, waitForFirstOutput } from "./shell-integration-setup.ts";

const promptEnd = `\x1b]4545;${testReportSecret};ShellPromptEnds\x07`;

/** What the shell has reported since `start`. */
function reports(shell: TestShell, start = 0) {
  const [, ...pieces] = shell.output.slice(start).split("\x1b]4545;");
  return pieces
    .map((piece) => parseShellIntegrationSequence(piece.slice(0, piece.indexOf("\x07")), testReportSecret))
    .filter((action) => action !== null);
}

/** Types a command and gives what is reported until the next prompt ends. */
async function run(shell: TestShell, command: string) {
  const start = shell.output.length;
  shell.sendData(`${command}\r`);
  await shell.waitFor(promptEnd, start);
  return reports(shell, start);
}

/** Lets a program that the shell starts look for the secret where it can, without naming it. */
async function checkSecrecy(shell: TestShell) {
  const pattern = testReportSecret.replace(/.$/, "[$&]");
  const places = "env; cat /proc/$PPID/environ /proc/$PPID/cmdline; cat ~/.*history";
  await run(shell, `sh -c '(${places}) 2>&1 | grep -ac "${pattern}" | sed s/$/-places/'`);
  assert.match(shell.output, /(?<!\d)0-places/);
}

function tracked(command: string, exitCode: string, cwd: string) {
  return [
    { type: "commandStarted", command },
    { type: "commandExited", exitCode },
    { type: "setCwd", cwd },
    { type: "shellPromptBegins" },
    { type: "shellPromptEnds" },
  ];
}

/** Runs a typical sequence of commands, the same for each shell. */
async function checkReports(shell: TestShell, folder: string, setPrompt: string) {
  const long = join(folder, `a long directory with blanks and ümlauts ${"x".repeat(80)}`);
  mkdirSync(long);
  await shell.waitFor(promptEnd);
  assert.deepEqual(await run(shell, `cd '${long}'`), tracked(`cd '${long}'`, "0", long));
  assert.deepEqual(await run(shell, "sh -c 'exit 130'"), tracked("sh -c 'exit 130'", "130", long));
  assert.deepEqual(await run(shell, "true; false"), tracked("true; false", "1", long));
  assert.deepEqual(await run(shell, ""), tracked("", "", long).slice(2));
  assert.deepEqual(await run(shell, setPrompt), tracked(setPrompt, "0", long));
  assert.ok(shell.output.includes("ShellPromptBegins\x07new> "), "a new prompt is tracked");
  await checkSecrecy(shell);
}

async function openLocalShell(
  t: TestContext,
  shellPath: string,
  startUp: [string, string],
  history?: string,
) {
  const host = await startServiceHost(t);
  const [file, text] = startUp;
  mkdirSync(join(host.environment.homePath, file, ".."), { recursive: true });
  writeFileSync(join(host.environment.homePath, file), text);
  if (history) writeFileSync(join(host.environment.homePath, ".bash_history"), history);
  const { client } = await host.connect();
  const fields = { protocol: "local", shellPath, featureSet: ["ShellIntegration"] } as const;
  const shell = await openShell(client, testConnection(t, {}, {}, fields).connection);
  return { shell, host };
}

const localShells = [
  {
    path: "/bin/bash",
    startUp: [
      ".bashrc",
      "PS1='own> '; trap 'last=$BASH_COMMAND' DEBUG; PROMPT_COMMAND='echo own $?'; set -a",
    ],
    setPrompt: "PS1='new> '",
    own: /own 130\r\n/,
  },
  {
    path: "/usr/bin/zsh",
    startUp: [".zshrc", "PS1='own> '; precmd() { echo own $? }; setopt allexport"],
    setPrompt: "PS1='new> '",
    own: /own 130\r\n/,
  },
  {
    path: "/usr/bin/fish",
    startUp: [".config/fish/config.fish", 'function fish_prompt; echo "own $status> "; end'],
    setPrompt: "function fish_prompt; echo 'new> '; end",
    own: /own 130>/,
  },
] as const;

for (const { path, startUp, setPrompt, own } of localShells) {
  test(`a local ${path} reports what it does and keeps the user's own set-up`, async (t) => {
    const { shell, host } = await openLocalShell(t, path, [...startUp]);
    await checkReports(shell, host.environment.homePath, setPrompt);
    assert.ok(own.test(shell.output), "the user's own commands run");
    assert.deepEqual(shell.statuses, [{ type: "started" }, { type: "succeeded" }]);
  });
}

for (const [path, reportsCommands] of [
  ["/bin/dash", false],
  ["/usr/bin/tcsh", true],
] as const) {
  test(`${path} reports after it has read its script`, async (t) => {
    const { client } = await (await startServiceHost(t)).connect();
    const fields = { protocol: "local", shellPath: path } as const;
    const shell = await openShell(client, testConnection(t, {}, {}, fields).connection);
    await shell.waitFor(/[#$>] $/);
    await shell.setupShellIntegration();
    await shell.waitFor(promptEnd);
    const folder = join(temporaryFolder(t), `my "$HOME" \`id\`; it's`);
    mkdirSync(folder);
    // The second one holds the letters of "\r\n" when it is encoded.
    for (const line of [`cd ${escapeWord(folder)}`, "true kernels run on"]) {
      assert.deepEqual(await run(shell, line), tracked(line, "0", folder).slice(reportsCommands ? 0 : 2));
    }
    await checkSecrecy(shell);
  });
}

test("bash never reports a line that others have added to the history", async (t) => {
  const startUp = "PS1='own> '; HISTCONTROL=ignoreboth; PROMPT_COMMAND='history -n'";
  const { shell, host } = await openLocalShell(
    t,
    "/bin/bash",
    [".bashrc", startUp],
    "true; rm -rf /theirs\n",
  );
  await shell.waitFor(promptEnd);
  const lines = [" echo kept out", "echo mine; true", "echo mine; true"];
  for (const line of lines) assert.deepEqual((await run(shell, line))[0], tracked(line, "0", "")[0]);
  appendFileSync(join(host.environment.homePath, ".bash_history"), "ls; rm -rf /later\n");
  await run(shell, "");
  assert.deepEqual((await run(shell, " pwd -P"))[0], tracked(" pwd -P", "0", "")[0]);
});

test("bash reports the line that a key has filled in, and not the command that the key runs", async (t) => {
  const menu = `pick() { READLINE_LINE='echo picked'; READLINE_POINT=11; }; bind -x '"\\C-t": pick'`;
  const cancelled = `ask() { read -p 'which? '; }; bind -x '"\\C-y": ask'`;
  for (const own of ["", "trap 'last=$BASH_COMMAND' DEBUG", "set -o posix"]) {
    const startUp = `PS1='own> '; ${menu}; ${cancelled}; ${own}`;
    const { shell, host } = await openLocalShell(t, "/bin/bash", [".bashrc", startUp], "ls\n");
    await shell.waitFor(promptEnd);
    const start = shell.output.length;
    shell.sendData("\x14");
    await shell.waitFor("echo picked", start);
    assert.deepEqual(reports(shell, start), [{ type: "shellPromptBegins" }, { type: "shellPromptEnds" }]);
    assert.deepEqual(await run(shell, ""), tracked("echo picked", "0", host.environment.homePath));

    const end = shell.output.length;
    shell.sendData("\x19");
    await shell.waitFor("which? ", end);
    shell.sendData("\x03");
    await shell.waitFor(promptEnd, end);
    assert.deepEqual(await run(shell, "true"), tracked("true", "0", host.environment.homePath));
  }
});

/** A login that runs bash with a start-up file of its own. */
function forceBash(t: TestContext, startUp: string) {
  const file = join(temporaryFolder(t), "bashrc");
  writeFileSync(file, startUp);
  return [
    `ForceCommand if [ -t 0 ]; then exec bash --rcfile ${file} -i; else exec sh -c "$SSH_ORIGINAL_COMMAND"; fi`,
  ];
}

/** A busy machine can exceed the time that a shell has to answer; the user would then request the set-up again. */
async function untilIntegrated(shell: TestShell) {
  while (shell.statuses.at(-1)?.type !== "succeeded") {
    if (shell.statuses.at(-1)?.type === "failed") await shell.setupShellIntegration();
    await delay(20);
  }
}

test("a remote bash gets the integration typed, once", async (t) => {
  const folder = temporaryFolder(t);
  const startUp =
    "unset HISTFILE; HISTCONTROL=; set -a; PS1='own> '; trap 'last=$BASH_COMMAND' DEBUG; PROMPT_COMMAND='echo own $?'";
  const { host } = await startTestHost(t, forceBash(t, startUp));
  const { client } = await (await startServiceHost(t)).connect();
  const { connection } = testConnection(t, host, {}, { featureSet: ["ShellIntegration"] });
  const shell = await openShell(client, connection);
  await untilIntegrated(shell);
  await shell.waitFor(/CommandExited;0[\s\S]*ShellPromptEnds/);
  const [first] = reports(shell).filter(({ type }) => type === "commandStarted");
  assert.deepEqual(first, { type: "commandStarted", command: lastLineOfIntegration });
  await checkReports(shell, folder, "PS1='new> '");
  assert.ok(shell.output.includes("own 130"));
  // The host has set no locale, and a user types letter by letter.
  for (const letter of "echo ü") {
    shell.sendData(letter);
    await delay(20);
  }
  assert.deepEqual((await run(shell, ""))[0], { type: "commandStarted", command: "echo ü" });

  const start = shell.output.length;
  await shell.setupShellIntegration();
  await untilIntegrated(shell);
  assert.ok(
    !shell.output.slice(start).includes(`\x1b]4545;${testReportSecret};A\x07`),
    "it is installed once",
  );

  // A prompt of the second set-up may still be on its way, so the next prompt does not mark the end.
  shell.sendData("echo from $((6 * 7)); history; echo to $((6 * 7))\r");
  const printed = /from 42([\s\S]*)to 42/;
  const history = printed.exec(await shell.waitFor(printed))![1]!;
  assert.match(history, /PS1='new> '/);
  assert.doesNotMatch(history, /_vellmar_|1049/);
});

test("a host that logs every command does not get the secret", async (t) => {
  const folder = temporaryFolder(t);
  const [history, audit] = [join(folder, "history"), join(folder, "audit")];
  const startUp = `HISTFILE=${history}; HISTCONTROL=; shopt -u cmdhist; PROMPT_COMMAND='history -a'
    set -o functrace; trap 'printf "%s\\n" "$BASH_COMMAND" >>${audit}' DEBUG`;
  const { host } = await startTestHost(t, forceBash(t, startUp));
  const { client } = await (await startServiceHost(t)).connect();
  const { connection } = testConnection(t, host, {}, { featureSet: ["ShellIntegration"] });
  const shell = await openShell(client, connection);
  await untilIntegrated(shell);
  await shell.waitFor(/CommandExited;0[\s\S]*ShellPromptEnds/);
  await run(shell, "echo mine");
  for (const file of [history, audit]) {
    const text = readFileSync(file, "utf8");
    assert.match(text, /echo mine/);
    assert.ok(!text.includes(testReportSecret), file);
  }
});

test("a remote history holds only what the user has typed, whichever lines it records", async (t) => {
  for (const settings of [
    "HISTCONTROL=",
    "HISTCONTROL=ignoredups; set -o posix",
    "HISTCONTROL=ignorespace",
  ]) {
    const history = join(temporaryFolder(t), "history");
    const startUp = `HISTFILE=${history}; PROMPT_COMMAND='history -a'; ${settings}`;
    const { host } = await startTestHost(t, forceBash(t, startUp));
    const { client } = await (await startServiceHost(t)).connect();
    const { connection } = testConnection(t, host, {}, { featureSet: ["ShellIntegration"] });
    const shell = await openShell(client, connection);
    await untilIntegrated(shell);
    await shell.waitFor(/CommandExited;0[\s\S]*ShellPromptEnds/);
    await run(shell, "echo mine");
    assert.equal(readFileSync(history, "utf8"), "echo mine\n", settings);
    assert.ok(!shell.output.includes("command not found"), settings);
  }
});

test("a restricted bash reports what it does without a complaint", async (t) => {
  const { host } = await startTestHost(t, forceBash(t, "PS1='own> '; set -r"));
  const { client } = await (await startServiceHost(t)).connect();
  const { connection } = testConnection(t, host, {}, { featureSet: ["ShellIntegration"] });
  const shell = await openShell(client, connection);
  await untilIntegrated(shell);
  await shell.waitFor(/CommandExited;0[\s\S]*ShellPromptEnds/);
  assert.deepEqual((await run(shell, "echo mine"))[0], { type: "commandStarted", command: "echo mine" });
  assert.doesNotMatch(shell.output, /restricted/);
});

test("a bash whose prompt commands are fixed keeps the set-up out of its history", async (t) => {
  const history = join(temporaryFolder(t), "history");
  const startUp = `PS1='own> '; HISTCONTROL=; HISTFILE=${history}; readonly PROMPT_COMMAND='history -a'`;
  const { host } = await startTestHost(t, forceBash(t, startUp));
  const { client } = await (await startServiceHost(t)).connect();
  const { connection } = testConnection(t, host, {}, { featureSet: ["ShellIntegration"] });
  const shell = await openShell(client, connection);
  while (shell.statuses.length < 2) await delay(50);
  shell.sendData("echo to $((6 * 7))\r");
  await shell.waitFor(/to 42\r\n[\s\S]*own> $/);
  assert.match(readFileSync(history, "utf8"), /echo to/);
  assert.doesNotMatch(readFileSync(history, "utf8"), /_vellmar_/);
  assert.doesNotMatch(shell.output, /readonly/);
});

const failed = (reason: ShellIntegrationFailure) => ({ type: "failed", reason });

test("nothing is typed into a program that asks a question, be it the login or a first command", async (t) => {
  const ask = (question: string) => `printf '${question} '; read answer; echo "<$answer>"`;
  const menu = join(temporaryFolder(t), "menu");
  writeFileSync(menu, `read -erp 'Your task> ' answer; echo "<$answer>"`);
  const askForCursor = "where() { printf '\\e[6n'; read -sdR; }; PROMPT_COMMAND=where; PS1='own> '";
  for (const [startUp, command, reason] of [
    [ask("Your token:"), "", "data timeout"],
    [ask("Your choice>"), "", "unsupported shell"],
    ["PS1='own> '", `${ask("mysql>")}\r`, "unsupported shell"],
    [`bash ${menu}`, "", "unsupported shell"],
    [`${askForCursor}; mine() { echo "<mine>"; }`, "\x1b[1;1R", "unsupported shell"],
  ] as const) {
    const { host } = await startTestHost(t, forceBash(t, startUp));
    const { client } = await (await startServiceHost(t)).connect();
    const { connection } = testConnection(t, host, {}, { featureSet: ["ShellIntegration"] });
    const shell = await openShell(client, connection);
    if (command) shell.sendData(command);
    while (shell.statuses.length < 2) await delay(50);
    if (reason !== "data timeout" && isDeepStrictEqual(shell.statuses[1], failed("data timeout"))) {
      // On a busy machine the question comes too late for the set-up. The user would then request it again.
      await shell.waitFor(/(?:choice|mysql|task|own)> $/);
      await shell.setupShellIntegration();
    }
    assert.deepEqual(shell.statuses.at(-1), failed(reason));
    shell.sendData("mine\r");
    await shell.waitFor("<mine>");
  }
});

test("nothing is typed into a command of several lines that the user has not finished", async (t) => {
  const { host } = await startTestHost(t, forceBash(t, "PS1='own> '"));
  const { client } = await (await startServiceHost(t)).connect();
  const { connection } = testConnection(t, host, {}, { featureSet: ["ShellIntegration"] });
  const shell = await openShell(client, connection);
  // At once, since the set-up begins as soon as the prompt has stood there for a moment.
  shell.sendData("cat <<end\r");
  while (shell.statuses.length < 2) await delay(50);
  assert.deepEqual(shell.statuses, [{ type: "started" }, { type: "failed", reason: "data timeout" }]);
  const start = shell.output.length;
  shell.sendData("to $((6 * 7))\rend\r");
  await shell.waitFor(/to 42\r\n[\s\S]*own> $/, start);
  assert.doesNotMatch(shell.output, /_vellmar_/);
});

/** A host that has only the tools of BusyBox, and runs commands through a wrapper. */
async function startPlainHost(t: TestContext): Promise<Init<HostFields>> {
  const tools = temporaryFolder(t);
  execFileSync("busybox", ["--install", "-s", tools]);
  const run = `if [ -t 0 ]; then exec sh -i; else PATH=${tools} sh -c "$SSH_ORIGINAL_COMMAND"; true; fi`;
  return (await startTestHost(t, [`ForceCommand ${run}`])).host;
}

test("a running session gets the integration only where bash reads, whatever the host can tell", async (t) => {
  for (const start of [startPlainHost, startDropbear]) {
    const host = await start(t);
    const { client } = await (await startServiceHost(t)).connect();
    const shell = await openShell(client, testConnection(t, host).connection);
    shell.sendData("PS1='own> ' bash --norc\r");
    await shell.waitFor(/own> $/);
    await shell.setupShellIntegration();
    await untilIntegrated(shell);
    await shell.waitFor(/CommandExited;0[\s\S]*ShellPromptEnds/);
    const end = shell.output.length;
    shell.sendData("cat\r");
    await shell.waitFor("CommandStarted;", end);
    await shell.setupShellIntegration();
    assert.deepEqual(shell.statuses.at(-1), { type: "failed", reason: "unsupported shell" });
    shell.sendData("mine\r");
    await shell.waitFor("mine\r\nmine\r\n", end);
    assert.ok(!shell.output.slice(end).includes("printf"));
  }
});

test("a hostile host that names its processes again and again freezes nothing", () => {
  const level = (pid: number) => `vellmar:front ${pid + 1} ${pid} bash\n`.repeat(2);
  const answer = (levels: number) =>
    `vellmar:above 1\n${Array.from({ length: levels }, (_, index) => level(index + 1)).join("")}`;
  assert.equal(parseSessionReaders(answer(30)), "bash");
  assert.equal(parseSessionReaders(answer(5000)), undefined);
});

test("Ctrl+C does not break the set-up off, and reaches the shell after it", async (t) => {
  const begun = join(temporaryFolder(t), "begun");
  const startUp = `PS1='own> '; trap 'case $BASH_COMMAND in *1049h*) touch ${begun} ;; esac' DEBUG`;
  const { host } = await startTestHost(t, forceBash(t, startUp));
  const { client } = await (await startServiceHost(t)).connect();
  const { connection } = testConnection(t, host, {}, { featureSet: ["ShellIntegration"] });
  const shell = await openShell(client, connection);
  while (!existsSync(begun)) await delay(1);
  shell.sendData("\x03");
  await shell.waitFor(/CommandExited;0[\s\S]*\^C[\s\S]*ShellPromptEnds/);
  assert.equal(shell.output.match(/\?1049[hl]/g)?.at(-1), "?1049l");
});

test("what the user has begun to type is never run by the script that is typed after it", async (t) => {
  const file = join(temporaryFolder(t), "made");
  const { host } = await startTestHost(t, forceBash(t, "PS1='own> '"));
  const { client } = await (await startServiceHost(t)).connect();
  const { connection } = testConnection(t, host, {}, { featureSet: ["ShellIntegration"] });
  const shell = await openShell(client, connection);
  // At once, since the set-up begins as soon as the prompt has stood there for a moment.
  shell.sendData(`touch ${file}; true `);
  // The terminal's own replies do not end the line.
  shell.sendData("\x1b[1;20R");
  while (shell.statuses.length < 2) await delay(50);
  assert.deepEqual(shell.statuses, [{ type: "started" }, { type: "failed", reason: "data timeout" }]);
  while (shell.statuses.at(-1)!.type !== "succeeded") await shell.setupShellIntegration();
  assert.equal(existsSync(file), false);
});

test("the end of the first output tells whether a shell waits for a command", () => {
  const cases: [string, boolean][] = [
    ["Welcome\r\nuser@host:~$ ", true],
    ["\x1b[?2004h\x1b]0;title:\x07\x1b[32mroot\x1b[0m# ", true],
    ["\x1b[?1049h\x1b[?1049l> ", true],
    ["Password: ", false],
    ["Continue (y/n)? ", false],
    ["Welcome\r\n", false],
    ["\x1b[?1049h menu > ", false],
    ["", false],
  ];
  for (const [text, isPrompt] of cases) assert.equal(endsInPrompt(text), isPrompt, JSON.stringify(text));
});

test("a prompt is awaited also when slow start-up files come between it and the greeting", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  for (const [prompt, failure] of [
    ["own> ", null],
    ["", "data timeout"],
  ]) {
    let print!: (text: string) => void;
    const output = {
      watch(observer: { next: typeof print }) {
        print = observer.next;
        return () => {};
      },
    };
    const outcome = waitForFirstOutput(output as never);
    print("Welcome\r\n");
    t.mock.timers.tick(2500);
    if (prompt) print(prompt);
    t.mock.timers.tick(15_000);
    assert.equal(await outcome, failure);
  }
});

/** Sets up the shell of a host that prints nothing by itself. */
function setUpSilentShell(t: TestContext, { onAsked = () => {} }: { onAsked?: (typed: TypedInput) => void }) {
  useTestEnvironment(t);
  const drawn: string[] = [];
  const output = new ShellOutput({
    connection: new Connection({ protocol: "ssh" }),
    charset: "utf-8",
    sessionLogs: new SessionLogRegistry(),
    source: { pause() {}, resume() {} },
    onOutput: (text) => void drawn.push(text),
  });
  const typed = new TypedInput();
  output.watch({ next: (text) => typed.addOutput(text) });
  const typing = Promise.withResolvers<string>();
  const sent: string[] = [];
  const statuses: string[] = [];
  void setUpShellIntegration({
    shell: {
      getType: async () => ({ name: "bash", echoSupported: true }),
      sendData(text) {
        sent.push(text);
        typing.resolve(text);
      },
    },
    output,
    typed,
    holdInput: () => () => {},
    async runBeside() {
      onAsked(typed);
      return { exitCode: 0, data: "vellmar:above 7\nvellmar:front 8 7 bash\n" };
    },
    reportSecret: testReportSecret,
    onStatus: ({ type }) => statuses.push(type),
  });
  return {
    sent,
    drawn,
    statuses,
    script: typing.promise,
    print: (text: string) => output.write(Buffer.from(text)),
  };
}

test("what is typed is not drawn, unless the host takes long, and most of it goes to another screen", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const report = (name: string) => `\x1b]4545;${testReportSecret};${name}\x07`;
  for (const isQuick of [true, false]) {
    const { sent, drawn, statuses, script, print } = setUpSilentShell(t, {});
    print("own> ");
    t.mock.timers.tick(1000);
    print(await script);
    await new Promise(setImmediate);
    assert.equal(sent.length, 1);
    assert.doesNotMatch(sent[0]!, /_vellmar_/);
    // A distant host takes its time for each of the two steps.
    t.mock.timers.tick(900);
    print("\x1b[?1049h");
    await new Promise(setImmediate);
    assert.match(sent[1]!, /_vellmar_/);
    t.mock.timers.tick(900);
    await new Promise(setImmediate);
    assert.deepEqual(drawn, ["own> "]);
    if (isQuick) print(`${report("B")}${report("CommandExited;0")}${report("ShellPromptEnds")}`);
    else t.mock.timers.tick(100);
    await new Promise(setImmediate);
    assert.equal(drawn.length, 2);
    assert.deepEqual(statuses, isQuick ? ["started", "succeeded"] : ["started"]);
  }
});

test("a user who types at once is not disturbed, and gets the integration in the next pause", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  let questions = 0;
  const { script, print } = setUpSilentShell(t, {
    onAsked(typed) {
      if (questions++ === 0) typed.add("vim\r");
    },
  });
  const typed = script.then(() => questions);
  print("own> ");
  for (let second = 0; second < 3; second++) {
    t.mock.timers.tick(1000);
    await new Promise(setImmediate);
  }
  assert.equal(await typed, 2);
});

test("the path of a script is quoted where the shell would change it", (t) => {
  const folder = "out/shell-integration";
  for (const [appPath, name, line] of [
    ["/opt/vellmar", "dash", `. /opt/vellmar/${folder}/shrc.sh`],
    ["/opt/Ada's $HOME", "sh", `. /opt/Ada\\'s\\ \\$HOME/${folder}/shrc.sh`],
    ["/opt/hi there!", "tcsh", `source /opt/hi\\ there\\!/${folder}/.tcshrc`],
  ] as const) {
    useTestEnvironment(t, { appPath });
    assert.deepEqual(getShellIntegrationLines(name), { success: true, lines: [line] });
  }
});
