/*
 * Tests local shells at two levels. The first tests go through a service host and a client, with
 * real bash processes, and look at the output and at how the connection ended. The later ones call
 * `prepareShell` and `validateShell` of a provider directly and compare what would be launched, so
 * they need neither macOS nor a Flatpak. Several tests change `process.env`, which the providers
 * read when they prepare a shell.
 */
import assert from "node:assert/strict";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { CollectedEnvironment } from "#shared/environment/environment.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openShell } from "#testing/test-shell.ts";
import { SessionLogRegistry } from "../session-log/session-log-registry.ts";
import { FlatpakLocalShellProvider } from "./flatpak-local-shell-provider.ts";
import { NativeLocalShellProvider } from "./native-local-shell-provider.ts";

test("a local shell starts at home, as if the user had started it", async (t) => {
  // Traces of npm, of the start script and of a surrounding tmux or screen, none of which the
  // user's shell may inherit.
  Object.assign(process.env, {
    npm_execpath: "npm",
    EDITOR: "vi",
    NODE_COMPILE_CACHE: join(import.meta.dirname, "../../../dist/compile-cache"),
    VELLMAR_BUNDLES: "1",
    TMUX: "/tmp/tmux-0/default,1,0",
    TMUX_PANE: "%0",
    STY: "1.pts-0",
  });
  process.env.PATH = `/project/node_modules/.bin:${process.env.PATH}`;
  const { client, environment } = await startClient(t);
  const { connection, ends } = testConnection(t, {}, {}, { protocol: "local", shellPath: "/bin/bash" });
  // An unusual width, so that `$COLUMNS` shows that the requested size has reached the shell.
  const shell = await openShell(client, connection, { columns: 91 });
  // The unwanted variables are joined without spaces right before ">", so "91 >" appears only if
  // all of them are empty. The terminal's echo of this line cannot match, because it holds the
  // names and not the values.
  shell.sendData(
    'echo "<$PWD $TERM $TERM_PROGRAM $COLUMNS $npm_execpath$EDITOR$NODE_COMPILE_CACHE$VELLMAR_BUNDLES$TMUX$TMUX_PANE$STY>" $PATH; exit\r',
  );
  await shell.done;
  const { homePath } = environment;
  assert.ok(shell.output.includes(`<${homePath} xterm-256color Vellmar 91 >`), shell.output);
  assert.ok(!shell.output.includes("node_modules/.bin"));
  // The typed `exit` makes this a normal end and not an error.
  assert.deepEqual(ends, ["disconnected"]);
});

test("a shell that ends by itself leaves its last words on the screen", async (t) => {
  const { client, environment } = await startClient(t);
  // Bash reads this file while it starts and ends before anything is typed, so the end counts as
  // unasked.
  writeFileSync(join(environment.homePath, ".bashrc"), "echo 'No such project'; exit 1");
  const { connection, ends } = testConnection(t, {}, {}, { protocol: "local", shellPath: "/bin/bash" });
  const shell = await openShell(client, connection);
  await shell.done;
  assert.match(shell.output, /No such project/);
  assert.deepEqual(ends, ["error: The shell has ended"]);
});

test("a shell that cannot be used reports why", async (t) => {
  const { client, environment } = await startClient(t);
  const plainFile = join(environment.homePath, "file");
  writeFileSync(plainFile, "");
  // One path does not exist; the other exists but may not be executed. Both must give the same
  // message.
  for (const shellPath of ["/no/such/shell", plainFile]) {
    const { connection, ends } = testConnection(t, {}, {}, { protocol: "local", shellPath });
    const message = `Can't read ${shellPath} file, please set the correct path to the shell on the Settings screen`;
    await assert.rejects(openShell(client, connection));
    assert.deepEqual(ends, [`error: ${message}`]);
    // A command has no `onError` to report through, so the same message arrives as a rejection.
    await assert.rejects(client.exec(connection, "true"), { message });
  }
});

test("a command gives its output and its exit status, within five seconds", async (t) => {
  const { client } = await startClient(t);
  const { connection } = testConnection(t, {}, {}, { protocol: "local", shellPath: "/bin/bash" });
  // Error output is left out on success and follows the normal output on failure, and one final
  // line break is cut off. In the last case `true` keeps bash from replacing itself with `sleep`.
  // So `sleep` is a child that holds the pipe, and the command ends in time, with status 124, only
  // if the whole process group is killed.
  const cases = [
    ["echo one; echo two", { exitCode: 0, data: "one\ntwo" }],
    ["echo out; echo err >&2; exit 3", { exitCode: 3, data: "out\nerr" }],
    ["no-such-program", { exitCode: 127, data: "/bin/bash: line 1: no-such-program: command not found" }],
    ["echo started; sleep 60; true", { exitCode: 124, data: "started" }],
  ] as const;
  // Run side by side, so the case that waits for the limit does not add to the others.
  const results = await Promise.all(cases.map(([command]) => client.exec(connection, command)));
  assert.deepEqual(
    results,
    cases.map(([, result]) => result),
  );
});

test("each shell and platform has its own way to start", async (t) => {
  const D = "/app/out/shell-integration";
  const mac = { platform: "mac", osUsername: "ada", homePath: "/home/ada", isMacosSandbox: false } as const;
  const linux = { homePath: "/home/ada" };
  const login = { file: "/usr/bin/login" };
  // Each case holds the environment, the shell, whether integration is wanted, the expected launch
  // and the expected variables.
  const cases: [Partial<CollectedEnvironment>, string, boolean, object, Record<string, string>?][] = [
    [linux, "/bin/bash", false, { file: "/bin/bash", args: [] }],
    [linux, "/bin/bash", true, { file: "/bin/bash", args: ["--rcfile", `${D}/bashrc.sh`] }],
    [linux, "/bin/zsh", true, { args: [] }, { ZDOTDIR: `${D}/zdotdir`, ORIGINAL_ZDOTDIR: "/home/ada" }],
    [linux, "/bin/fish", true, {}, { XDG_DATA_DIRS: `/usr/share:/usr/local/share:${D}/xdg_data` }],
    [linux, "/bin/dash", true, { file: "/bin/dash", args: [] }],
    [mac, "/bin/zsh", false, { ...login, args: ["-pf", "ada", "/bin/zsh"] }],
    [mac, "/bin/zsh", true, { ...login, args: ["-pf", "ada", "/bin/zsh"] }, { ZDOTDIR: `${D}/zdotdir` }],
    [
      mac,
      "/bin/bash",
      true,
      { file: "/bin/bash", args: ["--rcfile", `${D}/bashrc.sh`] },
      { VELLMAR_SIMULATE_SHELL_LOGIN: "yes" },
    ],
  ];
  // Values from the machine that runs the tests would otherwise take the place of the defaults
  // expected above, such as "/home/ada" for `ORIGINAL_ZDOTDIR`.
  delete process.env.XDG_DATA_DIRS;
  delete process.env.ZDOTDIR;
  for (const [environment, path, hasIntegration, expected, variables] of cases) {
    // Must come before the provider is created, because the provider keeps the environment it
    // finds then.
    useTestEnvironment(t, { appPath: "/app", shellPath: "/bin/own", ...environment });
    const provider = new NativeLocalShellProvider(new SessionLogRegistry());
    const { env, ...prepared } = await provider.prepareShell(path, hasIntegration);
    assert.partialDeepStrictEqual(prepared, expected);
    // `SHELL` names the user's own shell in every case, not the one being started.
    assert.partialDeepStrictEqual(env, { TERM_PROGRAM: "Vellmar", SHELL: "/bin/own", ...variables });
  }
});

test("inside the official Flatpak, shells run on the host system", async (t) => {
  const homePath = temporaryFolder(t);
  useTestEnvironment(t, { isOfficialFlatpak: true, homePath, locale: "pt-BR" });
  delete process.env.LANG;
  // Stand in for the command that reaches out of the sandbox, and for a host system that speaks Portuguese.
  const bin = temporaryFolder(t);
  // Drops the first argument, `--host`, and runs the rest right here.
  writeFileSync(join(bin, "flatpak-spawn"), '#!/bin/sh\nshift\nexec "$@"\n', { mode: 0o755 });
  // The list says "pt_BR.utf8" while the provider looks for "pt_BR.UTF-8"; the two must count as
  // the same.
  writeFileSync(join(bin, "locale"), "#!/bin/sh\necho C; echo pt_BR.utf8\n", { mode: 0o755 });
  // Has to happen before the first shell is prepared, since the host's locales are asked for only
  // once per process.
  process.env.PATH = `${bin}:${process.env.PATH}`;
  const provider = new FlatpakLocalShellProvider(new SessionLogRegistry());
  const start = ["--pty", "--cwd", homePath, "--env"];

  const plain = await provider.prepareShell("/bin/zsh", false);
  assert.equal(plain.file, "host-spawn");
  // Without arguments of its own, the shell is started as a login shell through `-l`.
  assert.deepEqual(plain.args, [...start, "TERM,TERM_PROGRAM,COLORTERM,LANG", "--", "/bin/zsh", "-l"]);
  assert.equal(plain.env.LANG, "pt_BR.UTF-8");

  const { args } = await provider.prepareShell("/bin/bash", true);
  const scripts = join(homePath, ".local/share/vellmar/shell-integration");
  // Bash has `--rcfile` instead of `-l`, so the additional variable must be among the names that
  // are passed on.
  const names = "TERM,TERM_PROGRAM,COLORTERM,LANG,VELLMAR_SIMULATE_SHELL_LOGIN";
  assert.deepEqual(args, [...start, names, "--", "/bin/bash", "--rcfile", join(scripts, "bashrc.sh")]);
  assert.ok(existsSync(join(scripts, "integration.bash")));

  // Mode 1 is `X_OK`. "/etc/passwd" exists but cannot be executed, so a mere check for existence
  // would fail this test.
  assert.equal(await provider.validateShell("/bin/bash", 1), "/bin/bash");
  assert.equal(await provider.validateShell("/etc/passwd", 1), null);
});

async function startClient(t: TestContext) {
  const { connect, environment } = await startServiceHost(t);
  return { ...(await connect()), environment };
}
