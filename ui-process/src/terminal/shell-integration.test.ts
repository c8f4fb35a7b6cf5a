/*
 * Runs the whole program against real SSH servers and checks what the shell integration reports
 * and where it has to stay out. One test follows typed text, commands, exit codes and folders in a
 * single bash. The next opens a table of logins together and then examines them one by one, and
 * the last runs a script in the middle of the set-up. The tests reach into the page through its
 * globals, because the state of the mediators cannot be read from the screen.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { Snippet } from "#shared/records/snippet.ts";
import { answer, openHosts, saveRecord } from "#testing/connection-flow.ts";
import { type FileTree, writeTree } from "#testing/file-trees.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { tabOf } from "#testing/tab-bar.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { untilConnected, untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";

declare global {
  // Exists in the page, where the subscriptions fill it; the test process reads it through the
  // page. `input` and `cwd` hold the latest value, the two lists everything since the start.
  var shellSays: { input?: string; cwd?: string; started: string[]; exited: string[] };
}

test(
  "a remote bash tells what is typed and run in it, and nothing of its set-up is seen",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t);
    const program = await startProgram(t, { args: [`ssh://${user.name}@127.0.0.1:${sshd.port}`] });
    const page = await program.window(3);
    await page.setViewportSize({ width: 620, height: 500 });
    await answer(page, /can not be established/);
    await answer(page, "Password", user.password);
    await untilConnected(page);
    // Subscribes before anything is typed, so no event of the commands below is missed. There is
    // one connection, hence the first mediator is the right one.
    await page.evaluate(() => {
      const { terminalApi } = [...singletonsForUi.mediatorPool.values()][0]!;
      const { onInput, onCwdChange, onCommandStarted, onCommandExited } = terminalApi;
      globalThis.shellSays = { started: [], exited: [] };
      onInput.subscribe((text) => Object.assign(shellSays, { input: text }));
      onCwdChange.subscribe((cwd) => Object.assign(shellSays, { cwd }));
      onCommandStarted.subscribe(({ cmd }) => shellSays.started.push(cmd));
      onCommandExited.subscribe(({ exitCode }) => shellSays.exited.push(exitCode));
    });
    // `flat().at(-1)` treats a text and a list alike: for a list, its last entry counts. If the
    // wait fails, the assertion shows what was there instead.
    const says = (what: keyof typeof shellSays, expected: string) =>
      page
        .waitForFunction(({ what, expected }) => [shellSays[what]].flat().at(-1) === expected, {
          what,
          expected,
        })
        .catch(async () =>
          assert.equal(String(await page.evaluate((what) => shellSays[what], what)), expected),
        );

    const prompt = `${user.name}@`;
    await untilTerminalSays(page, prompt);
    await page.waitForFunction(() =>
      [...singletonsForUi.mediatorPool.values()].every((each) => each.isShellIntegrationSucceeded()),
    );
    // The set-up's lines are removed a moment later.
    await page.waitForTimeout(1000);
    // Only white space may stand between the end of the login notice and the prompt, and nothing
    // on a line after it, so a line left by the set-up would fail here.
    await untilTerminalSays(page, new RegExp(`permitted by applicable law\\.\\s*${prompt}[^\\n]*$`));

    // These are 5 + 125 + 3 = 133 characters, too many for one line of this narrow window, so the
    // input has to be told correctly across a wrap.
    const long = `echo ${"long ".repeat(25)}end`;
    await page.keyboard.type(long);
    await says("input", long);
    await page.keyboard.press("Enter");
    await says("started", long);
    await says("exited", "0");

    await page.keyboard.type("sleep 50\n");
    // Without this wait, Control+C could reach the prompt before the command runs.
    await says("started", "sleep 50");
    await page.keyboard.press("Control+C");
    // A shell reports a command that a signal ended as 128 plus the signal's number, and Control+C
    // sends SIGINT, which is 2.
    await says("exited", "130");

    // Adds 6 × 19 = 114 characters to the home folder, and the path has to be reported whole.
    const folder = `/home/${user.name}${"/a-rather-long-name".repeat(6)}`;
    await page.keyboard.type(`mkdir -p ${folder} && cd ${folder}\n`);
    await says("cwd", folder);
    await page.keyboard.type("pwd");
    await says("input", "pwd");
    // Empties the line, as `clear` would otherwise be appended to "pwd".
    await page.keyboard.press("Control+U");
    await page.keyboard.type("clear\n");
    await says("started", "clear");
    // The prompt has moved to the top by now, and the input must still be recognised behind it.
    await page.keyboard.type("after clearing");
    await says("input", "after clearing");
  },
);

interface Login {
  shell?: string;
  /** The start-up files. */
  home: FileTree;
  /** It ends in "own>", and is only that if none is given. */
  prompt?: string;
  /** Runs in a session of root. */
  startupSnippet?: (userName: string) => string;
  /** Whether autocomplete is to work. */
  isBash?: boolean;
}

const bash: FileTree = { ".bash_profile": "PS1='own> '" };
/**
 * Each key serves as the host's label, the tab's title and the subtest's name. What counts is the
 * program that reads the input in the end, not the login shell: tcsh that gives way to bash is to
 * be integrated, bash that gives way to zsh is not.
 */
const logins: Record<string, Login> = {
  bash: { home: bash, isBash: true },
  "bash with a prompt of two lines": {
    home: { ".bash_profile": "PS1='top\\nown> '" },
    prompt: "top\nown>",
    isBash: true,
  },
  // Without a locale, bash takes each letter for three.
  "bash with a misjudged prompt": {
    home: { ".bash_profile": "LC_ALL=C PS1='漢字漢字漢字 own> '" },
    prompt: "漢字漢字漢字 own>",
    isBash: true,
  },
  "bash that has left a job behind": { home: { ".bash_profile": "PS1='own> '; sleep 600 &" }, isBash: true },
  "bash behind su": { home: bash, isBash: true, startupSnippet: (name) => `su - ${name}` },
  "bash in place of tcsh": { shell: "/bin/tcsh", home: { ".login": "exec bash -l", ...bash }, isBash: true },
  zsh: { shell: "/bin/zsh", home: { ".zshrc": "PS1='own> '" } },
  fish: {
    shell: "/usr/bin/fish",
    home: { ".config/fish/config.fish": "function fish_prompt; echo -n 'own> '; end; set fish_greeting" },
  },
  tcsh: { shell: "/bin/tcsh", home: { ".tcshrc": "set prompt = 'own> '" } },
  "zsh in place of bash": { home: { ".bash_profile": "exec zsh", ".zshrc": "PS1='own> '" } },
  "a switch behind bash": {
    home: {
      ".bash_profile": "bash ~/switch",
      switch: `while read -rp 'own> ' line; do echo "% Unknown command: $line"; done`,
    },
  },
  "tcsh in place of bash": { home: { ".bash_profile": "exec tcsh", ".tcshrc": "set prompt = 'own> '" } },
};

// All logins are opened before the first is examined, so their connections and set-ups run side by
// side.
test("a login gets no line that its shell would not understand", needsRoot("to make users"), async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  for (const [label, { shell, home, startupSnippet }] of Object.entries(logins)) {
    const user = makeTestUser(t, shell);
    writeTree(`/home/${user.name}`, home);
    // The files were written by root, and the user is to own them.
    execFileSync("chown", ["-R", user.name, `/home/${user.name}`]);
    // `su` needs a session of root, so a login with a snippet uses the host saved with the key,
    // and the others sign in as the new user with a password.
    const snippet = startupSnippet && new Snippet({ label, script: startupSnippet(user.name) });
    const host = snippet
      ? await saveHost(label, { startup_snippet: await saveRecord(page, "SET_SNIPPET", snippet) })
      : await saveHostAt(page, label, sshd.port, { username: user.name, password: user.password });
    await openHosts(page, host);
  }
  await untilConnected(page);
  // Failure is as good as success here: either way the set-up has come to an end.
  await page.waitForFunction(() =>
    [...singletonsForUi.mediatorPool.values()].every(({ shellIntegrationStatus: status }) =>
      ["succeeded", "failed"].includes(status?.type ?? ""),
    ),
  );
  for (const [label, { isBash = false, prompt = "own>" }] of Object.entries(logins)) {
    await t.test(label, async () => {
      await tabOf(page, label).click();
      await untilTerminalHasFocus(page);
      await page.keyboard.type("history\n");
      const text = await untilTerminalSays(page, /history\n[\s\S]*own>$/);
      // The command may print one line that ends in "history", or nothing. "own> history", "    1
      // history", "own>" passes; a second entry in the list, or another prompt before the command,
      // shows that something else was sent to the shell.
      const expected = new RegExp(`^${prompt} history\n(.*history\n)?${prompt}$`);
      assert.match(text.slice(text.indexOf(prompt)), expected);
      const isIntegrated = await page.evaluate(async (isBash) => {
        // The mediator of the open tab is the one whose text area has the focus, which is why the
        // test waited for that.
        const mediator = [...singletonsForUi.mediatorPool.values()].find(
          ({ terminalApi }) => terminalApi.textareaElement === document.activeElement,
        )!;
        // On a busy machine, a shell may not have been ready when it was asked.
        for (let more = 5; isBash && more > 0 && !mediator.isShellIntegrationSucceeded(); more--) {
          // Up to five more attempts, for bash alone; the others are expected to stay without
          // integration.
          await mediator.setupShellIntegration();
        }
        return mediator.isShellIntegrationSucceeded();
      }, isBash);
      assert.equal(isIntegrated, isBash);
    });
  }
});

// The script asks for an answer, so it would show if the rest of the set-up, or the script's own
// second line, were taken for that answer.
test("a script that is run during the set-up begins after it", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  const { port } = await startTcpRelay(t, sshd.port, 300);
  // The program connects to the relay, so the server has to be trusted under the relay's port.
  await trustServer(page, { ...sshd, port });
  await openHosts(page, await saveHost("far", { port }));
  // Waits for the mediator only, not for the connection, so that the subscription below is there
  // before the set-up's output.
  await page.waitForFunction(() => singletonsForUi.mediatorPool.values().next().value);
  await page.evaluate(() => {
    const mediator = [...singletonsForUi.mediatorPool.values()][0]!;
    // The text is split as "Pass%s" and the sum left open, so that the echo of the script contains
    // neither "Password:" nor a line "42"; only its execution prints them.
    const script = `printf "Pass%s: " word; read -s answer; echo "\${#answer} signs"\necho $((6*7))`;
    const stop = mediator.onShellOutput.subscribe((text) => {
      // The set-up begins with this, and most of its echo is still to come.
      if (!text.includes("?1049h")) return;
      // Unsubscribes first, so later output with the same text cannot run the script again.
      stop();
      mediator.execSnippet(script);
    });
  });
  await untilTerminalSays(page, "Password:");
  await untilTerminalHasFocus(page);
  await page.keyboard.type("secret\n");
  // "secret" has 6 signs. Had `read` taken the script's second line instead, it would be 13, and
  // 42 would be missing.
  assert.match(await untilTerminalSays(page, /signs[\s\S]*\n42\n/), /Password: 6 signs\n/);
});
