import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { test } from "node:test";
import { openHosts } from "#testing/connection-flow.ts";
import { freePort } from "#testing/free-port.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, trustServer } from "#testing/saved-host.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { tabOf } from "#testing/tab-bar.ts";
import { untilConnected, untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";

const shells = { bash: "/bin/bash", zsh: "/usr/bin/zsh", fish: "/usr/bin/fish", dash: "/usr/bin/dash" };

/** Prints the words with a hyphen between them, by which the output differs from the command in any shell. */
const say = (...words: string[]) => `printf "%s-%s\\n" ${words.join(" ")}`;

test(
  "a snippet of several lines is read by the shells for which it is meant",
  needsRoot("to make users"),
  async (t) => {
    const page = await (await startProgram(t)).window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    const sshd = await startSshd(t, ["PrintMotd no"]);
    await trustServer(page, sshd);
    const other = makeTestUser(t);
    const open = async (name: keyof typeof shells) => {
      const user = makeTestUser(t, shells[name]);
      // Without it, zsh asks questions.
      writeFileSync(`/home/${user.name}/.zshrc`, "");
      execFileSync("chown", [user.name, `/home/${user.name}/.zshrc`]);
      await openHosts(
        page,
        await saveHostAt(page, name, sshd.port, { username: user.name, password: user.password }),
      );
      await tabOf(page, name).waitFor();
      await untilConnected(page);
      await untilTerminalHasFocus(page);
      await page.evaluate(async (isBash) => {
        const mediator = [...singletonsForUi.mediatorPool.values()].at(-1)!;
        await mediator.untilSetUp();
        // On a busy machine, the shell may not have answered in time.
        while (isBash && !mediator.isShellIntegrationSucceeded()) await mediator.setupShellIntegration();
      }, name === "bash");
      return user;
    };
    const run = (...lines: string[]) =>
      page.evaluate(async (script) => {
        const mediator = [...singletonsForUi.mediatorPool.values()].at(-1)!;
        const shell = mediator.terminalApi.shellIntegrationBridgeAddon;
        await mediator.prompt.untilFree();
        while (mediator.isShellIntegrationSucceeded() && !shell.isAtEmptyPrompt)
          await new Promise((resolve) => setTimeout(resolve, 20));
        mediator.execSnippet(script);
      }, lines.join("\n"));

    for (const name of ["bash", "zsh", "fish", "dash"] as const) {
      await t.test(name, async () => {
        const user = await open(name);
        if (name !== "dash") {
          await run("cd /usr", `su ${user.name} -c '${say("was", "asked")}'`, say("then", "$PWD"));
          await untilTerminalSays(page, /Password:\s*$/);
          await page.keyboard.type(`${user.password}\n`);
          await untilTerminalSays(page, /\nwas-asked\nthen-\/usr\n/);
        }

        await run(say("has", "begun"), "sleep 60", say("went", "on"));
        await untilTerminalSays(page, "has-begun");
        await page.keyboard.press("Control+C");
        await page.keyboard.type(`${say("still", "there")}\n`);
        assert.doesNotMatch(await untilTerminalSays(page, "still-there"), /went-on/);

        if (name === "bash") {
          await run(`alias greet='${say("hello", "again")}'`, "greet");
          await untilTerminalSays(page, "hello-again");
          const lines = ["cd /", "echo 'kept'"];
          await run(...lines);
          await page.waitForFunction(
            (script) =>
              storeForUi.store.getState().entities.historyCommands.some((entry) => entry.script === script),
            lines.join("\n"),
          );
          // A saved workspace runs it behind a `cd`, which may fail.
          const state = await page.evaluate(() => storeForUi.store.getState().terminals.all);
          assert.match(Object.values(state).at(-1)!.activeCommand!.command, /^: && eval '/);
        }

        await run("cd /", `su - ${other.name}`, say("now", "$USER"));
        await untilTerminalSays(page, /Password:\s*$/);
        await page.keyboard.type(`${other.password}\n`);
        await untilTerminalSays(page, `now-${other.name}`);
      });
    }

    await t.test("lines for another host do not run here if there is no way to it", async () => {
      await open("bash");
      await run(`ssh -p ${await freePort()} 127.0.0.1`, say("ran", "there"));
      await page.getByText('The snippet in "bash (1)" was stopped').waitFor();
      await page.keyboard.type(`${say("still", "here")}\n`);
      assert.doesNotMatch(await untilTerminalSays(page, "still-here"), /ran-there/);
    });
  },
);
