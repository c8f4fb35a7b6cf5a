import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { answer, connectionFlow, startOverAtPassword } from "#testing/connection-flow.ts";
import { startLinkedSession } from "#testing/linked-session.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { type Program, startProgram } from "#testing/program.ts";
import { dropSessions, makeTestUser, startSshd } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  pauseTyping,
  runInTerminal,
  terminalText,
  untilConnected,
  untilDropped,
} from "#testing/terminal-tabs.ts";

const histories = (page: Page) =>
  page.evaluate(() => storeForUi.store.getState().entities.histories.map(({ active }) => active));

function killPageAndBackground({ process: { pid } }: Program): void {
  const found = execFileSync("pgrep", ["-P", String(pid), "-f", "start-background"], { encoding: "utf8" });
  process.kill(Number(found), "SIGKILL");
  process.kill(pid!, "SIGKILL");
}

test(
  "a dropped session keeps its output, comes back by key or by itself, and is one entry of the history",
  needsRoot("to make a user"),
  async (t) => {
    const userDataPath = temporaryFolder(t);
    const { user, sshd, program, page } = await startLinkedSession(t, { userDataPath });
    await page.evaluate(() => storeForUi.store.dispatch({ type: "DISABLE_AUTORECONNECT" }));
    await runInTerminal(page, "echo $((40+2))");

    await dropSessions(sshd);
    await untilDropped(page);
    assert.match(await terminalText(page), /\n42\n/);
    await pauseTyping(page);
    await page.keyboard.press("Space");
    await pauseTyping(page);
    await untilConnected(page);
    assert.equal(await runInTerminal(page, "whoami"), user.name);

    await page.evaluate(() => storeForUi.store.dispatch({ type: "ENABLE_AUTORECONNECT" }));
    await dropSessions(sshd);
    await untilDropped(page);
    await page.getByText("1 session is disconnected").waitFor();
    await untilConnected(page);
    assert.equal(await runInTerminal(page, "whoami"), user.name);
    assert.deepEqual(await histories(page), [true]);

    killPageAndBackground(program);
    const again = await startProgram(t, { userDataPath });
    const nextPage = await again.window(3);
    await nextPage.waitForFunction(() => storeForUi.store.getState().authorized);
    assert.deepEqual(await histories(nextPage), [false]);
  },
);

test(
  "a refused login reaches the server once, and starts over with all its questions",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t, ["MaxAuthTries 1", "KbdInteractiveAuthentication no"]);
    const program = await startProgram(t, { args: [`ssh://127.0.0.1:${sshd.port}`] });
    const page = await program.window(3);
    await answer(page, "Who do you want to log in as?", "somebody");
    await answer(page, /can not be established/);
    await startOverAtPassword(page);
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, "Password", "wrong");
    await connectionFlow(page).getByText("Connection failed with connection log:").waitFor();
    await page.waitForTimeout(7000);
    assert.equal(sshd.log.filter((line) => line.startsWith("Failed password")).length, 1);
    assert.deepEqual(await histories(page), []);

    await page.getByRole("button", { name: "Start over" }).click();
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, "Password", user.password);
    await untilConnected(page);
  },
);

test(
  "while a server is away the waits grow, and its terminal can be closed from the notice",
  needsRoot("to make a user"),
  async (t) => {
    const { sshd, page } = await startLinkedSession(t);
    await runInTerminal(page, "echo $((40+2))");
    const until = (timer: number, waiting: number) =>
      page.waitForFunction(
        ([timer, waiting]) => {
          const { reconnect } = storeForUi.store.getState();
          return reconnect.timer === timer && reconnect.terminalReconnectQueue.length === waiting;
        },
        [timer, waiting] as const,
      );

    await dropSessions(sshd);
    process.kill(sshd.pid);
    await until(0, 1);
    await until(30_000, 1);
    await page.waitForFunction(() =>
      Object.values(storeForUi.store.getState().terminals.all).every(
        ({ connectionProcess }) => connectionProcess === "error",
      ),
    );
    assert.match(await terminalText(page), /\n42\n/);
    assert.equal(await connectionFlow(page).count(), 0, "nothing covers the text of the last session");
    await page.getByRole("button", { name: "Close all disconnected terminals" }).last().click();
    await until(0, 0);
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);
  },
);
