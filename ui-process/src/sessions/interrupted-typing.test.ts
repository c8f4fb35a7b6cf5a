import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import type { Page } from "playwright-core";
import { answer, connectionFlow, openHosts } from "#testing/connection-flow.ts";
import { hostSearch, showHosts } from "#testing/hosts-screen.ts";
import { card } from "#testing/lists.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { openSavedWorkspace, saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { makeTestUser, type Sshd, startSshd, type TestUser } from "#testing/sshd.ts";
import { openShells, paneOf, untilEqual } from "#testing/tab-bar.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  pauseTyping,
  runInTerminal,
  terminalText,
  untilConnected,
  untilDropped,
  untilTerminalHasFocus,
  untilTerminalSays,
} from "#testing/terminal-tabs.ts";

/**
 * Types a line again and again, as fast as a quick typist, until `isOver`, and once more after that. Each key carries the
 * time at which it was pressed, which is never long after the one before: a machine that stands still for a second must
 * not make a pause of the user's.
 */
async function typeUntil(page: Page, line: string, isOver: () => Promise<unknown>): Promise<number> {
  const keyboard = await page.context().newCDPSession(page);
  let hasEnded = false;
  const ended = untilEqual(async () => Boolean(await isOver()), true).finally(() => {
    hasEnded = true;
  });
  let pressedAt = Date.now();
  let count = 0;
  for (let isLast = false; !isLast; count++) {
    isLast = hasEnded;
    for (const text of `${line}\r`) {
      pressedAt = Math.min(Date.now(), pressedAt + 500);
      const key = text === "\r" ? { key: "Enter", windowsVirtualKeyCode: 13 } : { key: text };
      const press = { ...key, timestamp: pressedAt / 1000 };
      void keyboard.send("Input.dispatchKeyEvent", { type: "keyDown", text, ...press });
      void keyboard.send("Input.dispatchKeyEvent", { type: "keyUp", ...press });
      await delay(60);
    }
  }
  await ended;
  return count;
}

/** Whether each terminal has a session. */
const areConnected = (page: Page) =>
  page.evaluate(() =>
    Object.values(storeForUi.store.getState().terminals.all).every(
      ({ connectionProcess }) => connectionProcess === "succeeded",
    ),
  );

/** Logs in over a line that can be cut. */
async function startRemoteSession(...[t, config]: Parameters<typeof startSshd>) {
  const user = makeTestUser(t);
  const sshd = await startSshd(t, config);
  const relay = await startTcpRelay(t, sshd.port);
  const program = await startProgram(t, { args: [`ssh://${user.name}@127.0.0.1:${relay.port}`] });
  const page = await program.window(3);
  await answer(page, /can not be established/);
  await answer(page, "Password", user.password);
  await untilConnected(page);
  return { relay, program, page, user, sshd };
}

test(
  "what is typed into a cut line reaches no new shell, and accepts no changed host key",
  needsRoot("to make a user"),
  async (t) => {
    const { relay, page } = await startRemoteSession(t);
    await runInTerminal(page, "cd /tmp");

    relay.cut();
    await untilDropped(page);
    await typeUntil(page, "touch rest", () => areConnected(page));
    // The way of input methods, whose text needs no keys.
    await page.keyboard.insertText("touch composed;");
    await pauseTyping(page);
    assert.equal(await runInTerminal(page, "ls; pwd"), await runInTerminal(page, "echo ~"));

    const stranger = await startSshd(t);
    relay.redirect(stranger.port);
    relay.cut();
    const warning = connectionFlow(page).getByText(/The fingerprint .* has changed/);
    await typeUntil(page, "cd x && ls", () => warning.isVisible());
    await pauseTyping(page);
    await page.keyboard.press("Enter");
    await page.waitForTimeout(300);
    assert.ok(await warning.isVisible());

    const button = (name: string) => connectionFlow(page).getByRole("button", { name });
    const { x, y, width, height } = (await button("Replace").boundingBox())!;
    await page.mouse.move(x + width / 2, y + height / 2);
    await button("Show logs").press("Enter");
    const former = await warning.elementHandle();
    await button("Start over").press("Enter");
    // The next warning may be there within a moment.
    await page.waitForFunction((element) => !element!.isConnected, former);
    await warning.waitFor();
    await page.mouse.down();
    await page.mouse.up();
    await page.keyboard.press("Enter");
    await page.waitForTimeout(300);
    assert.ok(await warning.isVisible(), "The page has come up under a mouse that rests");
    assert.doesNotMatch(stranger.log.join("\n"), /Accepted|Failed/);

    while (!(await button("Replace").evaluate((element) => element === document.activeElement))) {
      await page.keyboard.press("Tab");
    }
    await page.keyboard.press("Enter");
    await untilConnected(page);
  },
);

test(
  "a question that comes up by itself is not answered by what is typed elsewhere",
  needsRoot("to make a user"),
  async (t) => {
    const { relay, page, user, sshd } = await startRemoteSession(t, ["KbdInteractiveAuthentication no"]);
    const { password } = user;
    const setPassword = (to: string) => execFileSync("chpasswd", { input: `${user.name}:${to}` });
    setPassword("another");
    relay.cut();
    await untilDropped(page);
    await pauseTyping(page);
    await page.keyboard.press("Control+Shift+F");
    await page.getByPlaceholder("Search terminal").and(page.locator(":focus")).waitFor();
    const field = connectionFlow(page).getByLabel("Password:");
    await typeUntil(page, "text", () => field.isVisible());

    setPassword(password);
    await pauseTyping(page);
    await page.keyboard.type(`${password}\n`);
    await untilConnected(page);
    const refused = sshd.log.filter((line) => line.startsWith("Failed password"));
    assert.equal(refused.length, 1, "only the remembered password");
  },
);

test(
  "what is typed while a link opens a connection answers none of its questions, and reaches no new shell",
  needsRoot("to make a user"),
  async (t) => {
    const { program, page } = await startRemoteSession(t);
    const stranger = await startSshd(t, ["KbdInteractiveAuthentication no"]);
    const link = (user: TestUser, { port }: Sshd) => [`ssh://${user.name}@127.0.0.1:${port}`];
    const question = connectionFlow(page).getByText(/can not be established/);
    const opened = program.startAgain(link(makeTestUser(t), stranger));
    await typeUntil(page, "cd x && ls", () => question.isVisible());
    assert.ok(await question.isVisible());
    await opened;
    // Otherwise somebody who goes on typing just as the question comes up would answer it.
    const areSurprises = await page.evaluate(() =>
      Array.from(
        singletonsForUi.controllerMap.values(),
        ({ attempt }) => attempt.state.get().surprisedAt !== undefined,
      ),
    );
    assert.deepEqual(areSurprises, [false, true]);
    await pauseTyping(page);
    await page.keyboard.press("Enter");
    await connectionFlow(page).getByLabel("Password:").waitFor();
    assert.doesNotMatch(stranger.log.join("\n"), /Failed/);

    const open = await startSshd(t, ["PermitEmptyPasswords yes"]);
    await trustServer(page, open);
    const guest = makeTestUser(t);
    execFileSync("passwd", ["-d", guest.name]);
    const logins = () => open.log.filter((line) => line.startsWith("Accepted none")).length;
    const isOpen = async () =>
      logins() === 1 && page.evaluate(() => document.activeElement?.matches(".xterm-helper-textarea"));
    const openedToo = program.startAgain(link(guest, open));
    await typeUntil(page, "touch rest", isOpen);
    await openedToo;
    await pauseTyping(page);
    assert.equal(await runInTerminal(page, "whoami; ls"), guest.name);
  },
);

test(
  "a question gets nothing of what was typed while its host connected, nor does the shell behind it",
  needsRoot("to make a user"),
  async (t) => {
    const page = await (await startProgram(t)).window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    const sshd = await startSshd(t, ["KbdInteractiveAuthentication no"]);
    const relay = await startTcpRelay(t, sshd.port);
    await trustServer(page, { port: relay.port, hostKey: sshd.hostKey });
    const { name, password } = makeTestUser(t);
    const isHeldBack = relay.holdAfter(100);
    await openHosts(page, await saveHostAt(page, "asks", relay.port, { username: name }));
    await isHeldBack;
    await untilTerminalHasFocus(page);
    await page.keyboard.type("touch one\n");
    relay.release();
    const field = connectionFlow(page).getByLabel("Password:");
    await typeUntil(page, "touch two", () => field.isVisible());
    assert.equal(await field.inputValue(), "");
    await pauseTyping(page);
    // On a busy machine the next frame can take longer than the next key.
    await page.evaluate(() => {
      const draw = requestAnimationFrame;
      window.requestAnimationFrame = (callback) => window.setTimeout(draw, 300, callback);
    });
    await page.keyboard.type(`${password}\necho "<$(ls)>"\n`);
    await untilTerminalSays(page, /\n<>\n/);
    assert.doesNotMatch(sshd.log.join("\n"), /Failed password/);
  },
);

test("a line that is typed while its terminal opens reaches the shell whole or not at all", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const host = await saveHost("box");
  const type = (line: string) => page.keyboard.type(`${line}\n`, { delay: 40 });
  // On a busy machine, nobody types as soon after the key as a test.
  const isOpening = (count: number) =>
    page.waitForFunction((count) => storeForUi.store.getState().terminals.tabs.length === count, count);

  const openedAt = Date.now();
  await page.keyboard.press("Control+L");
  await isOpening(1);
  // Many layouts have signs such as "|" only with this key.
  await page.keyboard.press("AltGraph");
  await type("echo $((40+2)); echo $((50+3))");
  await untilTerminalHasFocus(page);
  // The program gives up waiting for a terminal after five seconds, which a very busy machine can take.
  if (Date.now() - openedAt < 5000) await untilTerminalSays(page, /\n42\n53\n/);

  // An arrow key cannot be kept for later. This one changes nothing in a shell that is there already.
  await page.keyboard.press("Control+L");
  await isOpening(2);
  await page.keyboard.press("ArrowLeft");
  await type("echo $((40+2)); echo $((50+3))");
  await untilConnected(page);
  await pauseTyping(page);
  await page.keyboard.type("echo $((60+4))\n");
  assert.doesNotMatch(await untilTerminalSays(page, /\n64\n/), /not found|syntax error|(?<!\n42\n)53\n/);

  await showHosts(page);
  await card(page, host.label).click();
  await page.keyboard.press("Enter");
  await isOpening(3);
  await type("echo $((40+2)); echo $((50+3)); echo $((60+4))");
  await untilConnected(page);
  await pauseTyping(page);
  assert.equal(await runInTerminal(page, "whoami"), ownUserName);
  assert.doesNotMatch(await terminalText(page), /not found|syntax error|(?<!\n42\n)53\n64/);

  // Whoever clicks elsewhere meanwhile types there.
  await showHosts(page);
  await page.keyboard.press("Control+L");
  await isOpening(4);
  await showHosts(page);
  await hostSearch(page).click();
  await page.keyboard.type("box");
  assert.equal(await hostSearch(page).inputValue(), "box");
});

test(
  "a password that is typed into a pane which asks for it reaches no shell",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t, ["KbdInteractiveAuthentication no"]);
    const page = await (await startProgram(t)).window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    await trustServer(page, sshd);
    await openSavedWorkspace(page, "alone", {
      server: await saveHostAt(page, "server", sshd.port, { username: user.name }),
    });
    const button = paneOf(page, "server").getByRole("button", { name: "Enter password" });
    await button.waitFor();
    await untilTerminalHasFocus(page);
    await page.keyboard.type(`${user.password}\n`);
    await button.click();
    await answer(page, "Password", user.password);
    await untilConnected(page);
    await runInTerminal(page, "echo $((6*7))");
    assert.ok(!(await terminalText(page)).includes(user.password));
  },
);

test(
  "typing goes on while another pane drops, and a broadcast reaches that pane only from a new line on",
  needsRoot("to make a user"),
  async (t) => {
    const { relay, page } = await startRemoteSession(t);
    const file = join(temporaryFolder(t), "lines");
    await openShells(page, "healthy");
    await page.evaluate(() => {
      const [targetTerminalId, terminalId] = Object.keys(storeForUi.store.getState().terminals.all);
      const payload = { terminalId, targetTerminalId, layout: "horizontal", position: "end", windowId: 3 };
      storeForUi.store.dispatch({ type: "SPLIT_TERMINAL", payload, meta: { scope: "local" } } as never);
    });
    await paneOf(page, "healthy").locator(".xterm-screen").click();
    await runInTerminal(page, "true");
    await page.keyboard.type(`cat > ${file}\n`);
    await page.keyboard.press("Control+Alt+B");
    await page.waitForFunction(
      () => storeForUi.store.getState().terminals.splitViewBroadcastTabs.length === 1,
    );

    relay.cut();
    await untilDropped(page);
    const typed = await typeUntil(page, "touch rest", () => areConnected(page));
    await page.keyboard.press("Control+D");
    await page.keyboard.press("Control+Alt+B");
    await untilEqual(() => readFileSync(file, "utf8"), "touch rest\n".repeat(typed));

    await page.locator("[data-pane]").filter({ hasText: "127.0.0.1" }).locator(".xterm-screen").click();
    await pauseTyping(page);
    assert.equal(await runInTerminal(page, "ls"), "");
  },
);
