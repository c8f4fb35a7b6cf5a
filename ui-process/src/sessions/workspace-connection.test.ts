import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import { answer, startOverAtPassword } from "#testing/connection-flow.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { dropSessions, makeTestUser, startSshd } from "#testing/sshd.ts";
import { panesOf, untilEqual } from "#testing/tab-bar.ts";
import {
  pauseTyping,
  runInTerminal,
  untilConnected,
  untilDropped,
  untilTerminalHasFocus,
  untilUserIsKnown,
} from "#testing/terminal-tabs.ts";

/** Makes a workspace of two local shells, in the focus view, which shows a connection's questions at once. */
async function openWorkspace(page: Page): Promise<void> {
  await untilUserIsKnown(page);
  for (const count of [1, 2]) {
    await page.keyboard.press("Control+L");
    await page.waitForFunction((count) => storeForUi.store.getState().terminals.tabs.length === count, count);
  }
  await untilConnected(page);
  await page.evaluate(() => {
    const [targetTerminalId, terminalId] = Object.keys(storeForUi.store.getState().terminals.all);
    const payload = { terminalId, targetTerminalId, layout: "horizontal", position: "end", windowId: 3 };
    storeForUi.store.dispatch({ type: "SPLIT_TERMINAL", payload, meta: { scope: "local" } } as never);
  });
  await panesOf(page).first().waitFor();
  await page.keyboard.press("Control+Alt+M");
  await page.getByRole("list", { name: "Terminals" }).waitFor();
}

const untilAllSay = (page: Page, text: string) =>
  page.waitForFunction(
    (text) =>
      [...singletonsForUi.mediatorPool.values()].every(({ terminalApi }) =>
        terminalApi.serialize().includes(text),
      ),
    text,
  );

/** Opens one more connection in the workspace, as its screen for new connections does. */
const openInWorkspace = (page: Page, host: Init<HostFields>): Promise<void> =>
  page.evaluate((host) => {
    const [known] = singletonsForUi.controllerMap.values();
    const Connection = known!.connection.constructor as new (fields: object) => object;
    const [tab] = storeForUi.store.getState().terminals.tabs;
    const connection = new Connection({ host });
    const payload = { workspaceTabId: tab!.id, connection };
    storeForUi.store.dispatch({
      type: "OPEN_WORKSPACE_CONNECTION",
      payload,
      meta: { scope: "local" },
    } as never);
  }, host);

/** A connection flow gives the keyboard back when it closes. */
const untilFlowsAreGone = (page: Page) =>
  page.waitForFunction(() =>
    Object.values(storeForUi.store.getState().terminals.all).every((each) => !each.connectionFlow),
  );

test(
  "terminals of a workspace ask for what is missing, and everything again after a refusal",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t, ["MaxAuthTries 1", "KbdInteractiveAuthentication no"]);
    const program = await startProgram(t);
    const page = await program.window(3);
    await openWorkspace(page);

    await openInWorkspace(page, { address: "127.0.0.1", ssh_config: { port: sshd.port } as never });
    await answer(page, "Who do you want to log in as?", "somebody");
    await answer(page, /can not be established/);
    await startOverAtPassword(page);
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, "Password", "wrong");
    await page.getByRole("button", { name: "Start over" }).click();
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, "Password", user.password);
    await untilConnected(page);
    assert.equal(await runInTerminal(page, "whoami"), user.name);

    // A host without settings has to ask for the protocol.
    await openInWorkspace(page, { address: "127.0.0.1" });
    for (const password of ["wrong", user.password]) {
      const port = page.getByLabel("Port").filter({ visible: true }).first();
      await port.fill(String(sshd.port));
      await page.keyboard.press("Enter");
      await answer(page, "Who do you want to log in as?", user.name);
      await answer(page, "Password", password);
      if (password === "wrong") await page.getByRole("button", { name: "Start over" }).click();
    }
    await untilConnected(page);
    await untilFlowsAreGone(page);
    const protocols = await page.evaluate(() =>
      Object.values(storeForUi.store.getState().terminals.all).map(
        ({ connectionProtocol }) => connectionProtocol,
      ),
    );
    assert.deepEqual(protocols, ["local", "local", "ssh", "ssh"], "a chosen protocol is recorded");

    await page.evaluate(() => storeForUi.store.dispatch({ type: "DISABLE_AUTORECONNECT" }));
    await dropSessions(sshd);
    await untilDropped(page);
    await pauseTyping(page);
    await page.keyboard.press("Space");
    await pauseTyping(page);
    await page.waitForFunction(() => {
      const terminals = Object.values(storeForUi.store.getState().terminals.all);
      const others = terminals.filter(({ connectionProcess }) => connectionProcess !== "succeeded");
      return others.length === 1 && others[0]!.connectionProcess === "error";
    });
    await untilFlowsAreGone(page);
    assert.equal(await runInTerminal(page, "whoami"), user.name);
  },
);

test(
  'after "Start over" in a workspace, the shell reports its directory',
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t, ["KbdInteractiveAuthentication no"]);
    const program = await startProgram(t);
    const page = await program.window(3);
    await openWorkspace(page);

    await openInWorkspace(page, { address: "127.0.0.1", ssh_config: { port: sshd.port } as never });
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, /can not be established/);
    await startOverAtPassword(page);
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, "Password", user.password);
    await untilConnected(page);
    await untilFlowsAreGone(page);
    await runInTerminal(page, "cd /usr/share");
    const terminal = await page.waitForFunction(() =>
      Object.values(storeForUi.store.getState().terminals.all).find(({ cwd }) => cwd === "/usr/share"),
    );
    const { homeDirectory } = (await terminal.jsonValue())!;
    assert.notEqual(homeDirectory, "/usr/share", "a workspace would be saved without it");
  },
);

test("what is typed in a broadcasting workspace reaches all its terminals, and nothing else does", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await openWorkspace(page);
  await page.evaluate(() => {
    const [tab] = storeForUi.store.getState().terminals.tabs;
    storeForUi.store.dispatch({ type: "TOGGLE_SPLIT_VIEW_BROADCAST_MODE", payload: tab!.id } as never);
  });
  await page.waitForFunction(() => storeForUi.store.getState().terminals.splitViewBroadcastTabs.length === 1);
  await page.evaluate(() => {
    for (const { terminalApi } of singletonsForUi.mediatorPool.values())
      terminalApi.setBackspaceMode("legacy");
  });
  await untilTerminalHasFocus(page);
  await page.keyboard.type("x");
  await page.keyboard.press("Backspace");
  // The shell asks the terminal where its cursor is; the other one must not get the answer.
  await runInTerminal(page, "read -srd R -p $'\\e[6n' place; echo $((6*7))");
  const readTexts = () =>
    page.evaluate(() =>
      [...singletonsForUi.mediatorPool.values()].map(({ terminalApi }) => {
        const { active } = terminalApi.terminal.buffer;
        return Array.from({ length: active.length }, (_, row) =>
          active.getLine(row)!.translateToString(true),
        );
      }),
    );
  // The other shell may still be at work when the active one has finished.
  const haveFinished = async () =>
    (await readTexts()).map((lines) => lines.some((line) => /^\d+>$/.test(line)));
  await untilEqual(haveFinished, [true, true]);
  const texts = await readTexts();
  assert.deepEqual(
    texts.map((lines) => lines.filter((line) => line === "42").length),
    [1, 1],
  );
  assert.doesNotMatch(texts.flat().join("\n"), /\d+;\d+R|not found/);

  // Only the program in the active terminal has bracketed paste on, and asks for clicks.
  await page.keyboard.type("clear; echo reading-$((6*9)); cat -v\n");
  await untilAllSay(page, "reading-54");
  const otherId = await page.evaluate(async () => {
    const { all } = storeForUi.store.getState().terminals;
    const terminals = [...singletonsForUi.mediatorPool.values()].map(({ terminalApi }) => terminalApi);
    const active = terminals.find(({ id }) => all[id]!.isActive)!;
    await active.write("\x1b[?2004h\x1b[?1000h\x1b[?1006h");
    // Simulate a slow clipboard.
    active.clipboard.readText = () => new Promise((resolve) => setTimeout(resolve, 300, "some text"));
    const other = terminals.find((each) => each !== active)!;
    other.setBackspaceMode("default");
    return other.id;
  });
  // The keys come while the clipboard is still being read.
  await page.keyboard.press("Control+Shift+V");
  await page.keyboard.type(" first\nlast-line\n");
  await untilAllSay(page, "last-line");
  await page.locator(".xterm-screen").filter({ visible: true }).click();
  await page.keyboard.type("ab");
  await page.keyboard.press("Backspace");
  await page.keyboard.type("c-end\n");
  await untilAllSay(page, "c-end");
  const textOfOther = () =>
    page.evaluate((id) => singletonsForUi.mediatorPool.find(id)!.terminalApi.serialize(), otherId);
  const other = await textOfOther();
  assert.match(other, /some text first/);
  assert.match(other, /ac-end/, "Backspace erases in each terminal as its own host wants it");
  assert.doesNotMatch(other, /200~|\[<0;/);

  // On the full screen, the emulator turns the wheel into arrow keys. At a prompt they would recall an earlier command.
  const turnWheelOnFullScreen = async (isInOther: boolean) => {
    await page.evaluate(
      async ({ isInOther, otherId }) => {
        for (const { id, terminalApi } of singletonsForUi.mediatorPool.values())
          if ((id === otherId) === isInOther) await terminalApi.write("\x1b[?1000l\x1b[?1049h");
      },
      { isInOther, otherId },
    );
    await page.mouse.wheel(0, -100);
    await page.waitForFunction(
      ({ isInOther, otherId }) =>
        [...singletonsForUi.mediatorPool.values()].some(
          ({ id, terminalApi }) =>
            (id === otherId) === isInOther && /\^\[[[O]A/.test(terminalApi.serialize()),
        ),
      { isInOther, otherId },
    );
  };
  await turnWheelOnFullScreen(false);
  await page.keyboard.type("after-wheel\n");
  await untilAllSay(page, "after-wheel");
  assert.doesNotMatch(await textOfOther(), /\^\[/);
  await turnWheelOnFullScreen(true);
});

test("a snippet that runs in all terminals of a broadcasting workspace runs once in each", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await openWorkspace(page);
  await page.evaluate(() => {
    const [tab] = storeForUi.store.getState().terminals.tabs;
    storeForUi.store.dispatch({ type: "TOGGLE_SPLIT_VIEW_BROADCAST_MODE", payload: tab!.id } as never);
  });
  await page.waitForFunction(() => storeForUi.store.getState().terminals.splitViewBroadcastTabs.length === 1);
  // Activate the terminal that comes last: what it types would reach those that already run the snippet.
  const activeId = await page.evaluate(() => {
    const [workspace] = Object.values(storeForUi.store.getState().workspaces.all);
    const id = workspace!.orderedTerminalIds.at(-1)!;
    storeForUi.store.dispatch({ type: "ACTIVATE_TERMINAL", payload: id } as never);
    return id;
  });
  await page.waitForFunction((id) => storeForUi.store.getState().terminals.all[id]!.isActive, activeId);
  await page.evaluate(async () => {
    await Promise.all([...singletonsForUi.mediatorPool.values()].map(({ prompt }) => prompt.untilFree()));
    const payload = { script: "echo asking-$((6*7)); read -r answer; echo got-$answer." };
    storeForUi.store.dispatch({
      type: "RUN_SNIPPET_IN_ACTIVE_TERMINALS",
      payload,
      meta: { scope: "local" },
    } as never);
  });
  await untilAllSay(page, "asking-42");
  // An extra Enter would already have answered the snippet's question.
  await page.evaluate((id) => singletonsForUi.mediatorPool.find(id)!.terminalApi.type("here\r"), activeId);
  await untilAllSay(page, "got-here.");
});
