import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { answer, connectionFlow } from "#testing/connection-flow.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { processEnd } from "#testing/process-end.ts";
import { startProgram } from "#testing/program.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { closeTabByButton, tabOf, tabsOf, untilEqual } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { pauseTyping, runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";

/** Records the actions that a window receives from now on. */
async function recordActions(page: Page): Promise<() => Promise<string>> {
  const heard = await page.evaluateHandle(() => {
    const actions: string[] = [];
    const take = { "@@redux-saga/IO": true, combinator: false, type: "TAKE", payload: { pattern: "*" } };
    storeForUi.runner.run(function* () {
      while (true) actions.push(JSON.stringify((yield take) as unknown));
    });
    return actions;
  });
  return () => heard.evaluate((actions) => actions.join("\n"));
}

test(
  "a link opens a server, asking by keyboard for what is missing, and remembers the server's key",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t);
    const link = `ssh://127.0.0.1:${sshd.port}`;
    const userDataPath = temporaryFolder(t);

    const program = await startProgram(t, { userDataPath, args: [link] });
    const page = await program.window(3);
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, /can not be established/);
    await connectionFlow(page).getByLabel("Password:").waitFor();
    // The terminal's search shortcut must not steal the answer from the question in front of it.
    await page.keyboard.press("Control+Shift+F");
    await page.waitForTimeout(300);
    // To the keys, into the page for them, and back.
    for (const key of ["Up", "Right", "Down", "Up", "Left"]) await page.keyboard.press(`Arrow${key}`);
    await answer(page, "Password", "wrong");
    await page.waitForFunction(
      () => document.querySelector<HTMLInputElement>("input[type=password]")?.value === "",
    );
    await answer(page, "Password", user.password);
    await untilConnected(page);
    assert.equal(await runInTerminal(page, "whoami"), user.name);
    await program.quit();

    const again = await startProgram(t, { userDataPath, args: [link] });
    const secondPage = await again.window(3);
    await again.startAgain(["--new-window"]);
    const actions = await recordActions(await again.window(4));
    await answer(secondPage, "Who do you want to log in as?", user.name);
    await answer(secondPage, "Password", user.password);
    await untilConnected(secondPage);
    await secondPage.waitForFunction(() => storeForUi.store.getState().entities.histories.length === 2);
    const heard = await actions();
    assert.ok(heard.includes("PUSH_HISTORY"));
    assert.ok(!heard.includes(user.password), "What is typed must not leave its window");
  },
);

test(
  "a server with another key than before is let in only by a deliberate answer",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const trusted = await startSshd(t);
    const link = `ssh://${user.name}@127.0.0.1:${trusted.port}`;
    const program = await startProgram(t, { args: [link] });
    const page = await program.window(3);
    await answer(page, /can not be established/);
    await answer(page, "Password", user.password);
    await untilConnected(page);
    await closeTabByButton(tabOf(page, "127.0.0.1"));
    process.kill(trusted.pid);
    await processEnd(trusted.pid);
    const other = await startSshd(t, [], { port: trusted.port });

    await page.keyboard.down("Enter");
    await program.startAgain([link]);
    const warning = connectionFlow(page)
      .getByText(/has changed|changed/i)
      .first();
    for (let seen = 0; seen < 20; seen += (await warning.isVisible()) ? 1 : 0) {
      await page.keyboard.down("Enter");
      await page.waitForTimeout(50);
    }
    await page.keyboard.up("Enter");
    const field = await page.evaluateHandle(() => document.body.appendChild(document.createElement("input")));
    for (const key of ["Enter", "Escape"]) await field.press(key);
    await field.evaluate((element) => element.remove());
    await pauseTyping(page);
    assert.ok(await warning.isVisible(), "What is typed beside it answers nothing");
    await page.keyboard.press("Escape");
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);
    assert.doesNotMatch(other.log.join("\n"), /Accepted|Failed/);

    await program.startAgain([link]);
    await connectionFlow(page)
      .getByRole("button", { name: /Replace/ })
      .click();
    await answer(page, "Password", user.password);
    await untilConnected(page);
    await program.startAgain([link]);
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
    await answer(page, "Password", user.password);
    await untilConnected(page);
  },
);

test("of many tabs to one new server, one asks for all whether to record its key", async (t) => {
  const sshd = await startSshd(t);
  const page = await (await startProgram(t)).window(3);
  const ssh_config = { port: sshd.port, identity: { username: "nobody" } };
  const connection = { protocol: "ssh", host: { address: "127.0.0.1", ssh_config } };
  await page.evaluate(
    (payload) => storeForUi.store.dispatch({ type: "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", payload } as never),
    { windowId: 3, connections: Array.from({ length: 5 }, () => ({ connection, connectionOrigin: "Test" })) },
  );
  const untilQuestionsAre = (...questions: (string | null)[]) =>
    untilEqual(
      () =>
        page.evaluate(() =>
          Object.values(storeForUi.store.getState().terminals.all).map(
            ({ connectionFlow }) => connectionFlow?.question ?? null,
          ),
        ),
      questions,
    );
  const key = "fingerprint";
  const password = "authInteractive";
  await untilQuestionsAre(key, key, key, key, key);
  const press = (name: string) => connectionFlow(page).getByRole("button", { name, exact: true }).click();
  await press("Continue");
  await untilQuestionsAre(key, key, key, key, password);
  await tabsOf(page).nth(3).click();
  await press("Close");
  await untilQuestionsAre(key, key, key, password);
  await tabsOf(page).nth(0).click();
  await press("Add and continue");
  await untilQuestionsAre(password, password, password, password);
});
