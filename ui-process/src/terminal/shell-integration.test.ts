import assert from "node:assert/strict";
import { test } from "node:test";
import { answer } from "#testing/connection-flow.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { terminalText, untilConnected, untilTerminalSays } from "#testing/terminal-tabs.ts";

declare global {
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
    await page.evaluate(() => {
      const { terminalApi } = [...singletonsForUi.mediatorPool.values()][0]!;
      const { onInput, onCwdChange, onCommandStarted, onCommandExited } = terminalApi;
      globalThis.shellSays = { started: [], exited: [] };
      onInput.subscribe((text) => Object.assign(shellSays, { input: text }));
      onCwdChange.subscribe((cwd) => Object.assign(shellSays, { cwd }));
      onCommandStarted.subscribe(({ cmd }) => shellSays.started.push(cmd));
      onCommandExited.subscribe(({ exitCode }) => shellSays.exited.push(exitCode));
    });
    const says = (what: keyof typeof shellSays, expected: string) =>
      page
        .waitForFunction(
          ({ what, expected }) => [shellSays[what]].flat().at(-1) === expected,
          { what, expected },
          { timeout: 30_000 },
        )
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
    const [, ...afterMotd] = (await terminalText(page)).split("permitted by applicable law.");
    assert.match(afterMotd.join(), new RegExp(`^\\s*${prompt}[^\\n]*$`));

    const long = `echo ${"long ".repeat(25)}end`;
    await page.keyboard.type(long);
    await says("input", long);
    await page.keyboard.press("Enter");
    await says("started", long);
    await says("exited", "0");

    await page.keyboard.type("sleep 50\n");
    await says("started", "sleep 50");
    await page.keyboard.press("Control+C");
    await says("exited", "130");

    const folder = `/home/${user.name}${"/a-rather-long-name".repeat(6)}`;
    await page.keyboard.type(`mkdir -p ${folder} && cd ${folder}\n`);
    await says("cwd", folder);
    await page.keyboard.type("pwd");
    await says("input", "pwd");
    await page.keyboard.press("Control+U");
    await page.keyboard.type("clear\n");
    await says("started", "clear");
    await page.keyboard.type("after clearing");
    await says("input", "after clearing");
  },
);
