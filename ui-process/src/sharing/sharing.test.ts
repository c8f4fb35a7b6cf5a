import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { SESSION_ENDED } from "#shared/sharing/multiplayer-error.ts";
import { openPage } from "#testing/browser-page.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import {
  agreeToJoin,
  browserProcessesOf,
  closeSharingMenu,
  followLink,
  joinByLink,
  openSharingMenu,
  overlayOf,
  peopleIn,
  pressInSharingMenu,
  shareTerminal,
  sharingMenuOf,
  signalAll,
  startGuest,
  startRestartableCloud,
  startSharer,
  untilJoined,
  untilPeopleAre,
  untilScreensAreEqual,
} from "#testing/sharing.ts";
import {
  chooseInTabMenu,
  openShells,
  runOnce,
  serializedTerminal,
  splitWith,
  tabOf,
  untilEqual,
  untilFocused,
  untilTabsAre,
} from "#testing/tab-bar.ts";
import {
  pauseTyping,
  terminalText,
  untilConnected,
  untilTerminalHasFocus,
  untilTerminalSays,
} from "#testing/terminal-tabs.ts";
import type { MultiplayerShellBridge } from "./session/multiplayer-shell-bridge.ts";

const ADA = "ada@example.com";
const TITLE = "<b>web</b> & db";

const choice = (page: Page, name: string) => overlayOf(page).getByRole("button", { name, exact: true });
const untilOverlaySays = (page: Page, text: string) => overlayOf(page).getByText(text).waitFor();

/** Opens a viewer's panel by a click on the pointer, which no timer folds back. */
async function askByOverlay(page: Page, owner: string): Promise<void> {
  await choice(page, `${owner} has control`).click();
  await choice(page, "Request remote control").click();
  await choice(page, "Cancel request").waitFor();
}

async function run(page: Page, word: string): Promise<void> {
  await untilTerminalHasFocus(page);
  assert.equal(await runOnce(page, `echo ${word}`), word);
}

test("a terminal is shared by a link, and control moves among three people", {
  timeout: 600_000,
}, async (t) => {
  const cloud = await startRestartableCloud(t);
  const [ada, bob, eve] = await Promise.all([
    startSharer(t, cloud),
    startGuest(t, cloud),
    startGuest(t, cloud),
  ]);
  const [host, first, second] = [ada.page, bob.page, eve.page];
  const { sshd, saveHost } = await startServerWithKey(t, host);
  await trustServer(host, sshd);
  await openHosts(host, await saveHost(TITLE));
  await untilConnected(host);
  await run(host, "before");
  let link = await shareTerminal(host);

  await t.test("the link's page leads a guest without an account to the host's screen", async (t) => {
    await untilEqual(() => host.evaluate(() => navigator.clipboard.readText()), link);
    const browser = await openPage(t);
    await browser.goto(link);
    await browser.getByRole("heading", { name: TITLE }).waitFor();
    await browser.getByText(`BACKEND_URL=${cloud.address}`, { exact: true }).waitFor();
    const deepLink = await browser.getByRole("link", { name: "Open in Vellmar" }).getAttribute("href");
    const question = first.getByRole("dialog", { name: "Join a shared terminal?" });
    await bob.program.startAgain([deepLink!]);
    await question.getByText(`“${TITLE}”`).waitFor();
    await question.getByRole("button", { name: "Cancel" }).click();
    await question.waitFor({ state: "detached" });
    await bob.program.startAgain([deepLink!]);
    await question.waitFor();
    // A key that was meant for a terminal is no answer.
    await first.keyboard.press("Enter");
    await agreeToJoin(first);
    await untilJoined(first);
    await untilTabsAre(first, [TITLE]);
    await untilPeopleAre([host, first], `${ADA}*`, "Guest 1");
    await untilTerminalSays(first, "=before=");
    await untilScreensAreEqual(host, first);
  });

  await t.test("a guest never gets what proves the reports of the host's shell", async () => {
    const secret = await host.evaluate(async () => {
      const mediator = [...singletonsForUi.mediatorPool.values()][0]!;
      await mediator.untilSetUp();
      // On a busy machine, the shell may not have answered in time.
      while (!mediator.isShellIntegrationSucceeded()) await mediator.setupShellIntegration();
      return mediator.terminalApi.shellIntegrationBridgeAddon.reportSecret;
    });
    const received = await first.evaluateHandle(() => {
      const texts: string[] = [];
      const [mediator] = singletonsForUi.mediatorPool.values();
      mediator!.terminalApi.flowControl.onWritten.subscribe((text) => texts.push(text));
      return texts;
    });
    await untilTerminalHasFocus(host);
    assert.equal(await runOnce(host, "echo $_vellmar_secret"), secret);
    await host.keyboard.type("clear\n");
    await run(host, "after");
    await untilScreensAreEqual(host, first);
    const output = await received.evaluate((texts) => texts.join(""));
    assert.match(output, /\]4545;\w{4};CommandStarted/);
    assert.ok(!output.includes(secret));
  });

  await t.test("only the control owner types, and the service carries none of it", async () => {
    await first.keyboard.type("refused");
    await pressInSharingMenu(first, "Request remote control");
    await untilPeopleAre([host, first], `${ADA}*`, "Guest 1?");
    await pressInSharingMenu(host, "Accept");
    await untilOverlaySays(first, "You've got remote control. Start typing.");
    await closeSharingMenu(host);
    await untilTerminalHasFocus(host);
    await host.keyboard.type("refused");
    await run(first, "guest");
    await overlayOf(first).waitFor({ state: "detached" });

    // In a window that is narrower than the host's terminal, the guest still sees what they type.
    await first.setViewportSize({ width: 700, height: 450 });
    const isAtStart = () =>
      first.locator(".xterm").evaluate(({ parentElement }) => parentElement!.scrollLeft === 0);
    await first.keyboard.type(" ".repeat(100));
    await untilEqual(isAtStart, false);
    await first.keyboard.press("Enter");
    await untilEqual(isAtStart, true);
    await first.setViewportSize({ width: 1000, height: 700 });

    const carried = cloud.countBytes();
    await first.keyboard.type("seq 200000; echo end$?\n");
    await untilTerminalSays(first, "end0");
    assert.ok(cloud.countBytes() - carried < 100_000, "1.4 MB of output must not pass the service");

    await pressInSharingMenu(host, "Take back remote control");
    await untilPeopleAre([host, first], `${ADA}*`, "Guest 1");
    await untilOverlaySays(host, "You've got remote control. Start typing.");
    await run(host, "host");
    await untilScreensAreEqual(host, first);
  });

  await t.test("a guest's terminal has the host's size, and scrolls where that does not fit", async () => {
    await first.setViewportSize({ width: 700, height: 450 });
    const columns = await runOnce(host, "tput cols");
    await host.setViewportSize({ width: 900, height: 600 });
    await untilEqual(async () => (await runOnce(host, "tput cols")) !== columns, true);
    await untilScreensAreEqual(host, first);
    const scrolled = await first.locator(".xterm").evaluate(({ parentElement }) => {
      parentElement!.scrollTo(50, 50);
      return [parentElement!.scrollLeft, parentElement!.scrollTop];
    });
    assert.deepEqual(scrolled, [50, 50]);

    // The cursor's row is brought into view whenever it changes: first to the top, then to the bottom.
    const hiddenEnds = () =>
      first.locator(".xterm").evaluate(({ parentElement }) => {
        const { scrollTop, scrollHeight, clientHeight } = parentElement!;
        return { top: scrollTop > 40, bottom: scrollHeight - clientHeight - scrollTop > 40 };
      });
    await host.keyboard.type("clear\n");
    await untilEqual(hiddenEnds, { top: false, bottom: true });
    await host.keyboard.type("seq 100\n");
    await untilEqual(hiddenEnds, { top: true, bottom: false });
    await untilEqual(async () => {
      const pointer = await choice(first, `${ADA} has control`).boundingBox();
      return pointer !== null && pointer.y > 300 && pointer.y < 450;
    }, true);
    await first.setViewportSize({ width: 1000, height: 700 });
  });

  await t.test(
    "stopping ends the guest's session and kills the link; sharing again gives a new one",
    async () => {
      await pressInSharingMenu(host, "Stop multiplayer");
      await untilTabsAre(first, []);
      await followLink(bob, link);
      await first.getByRole("main").getByText(SESSION_ENDED).first().waitFor();

      const deadLink = link;
      await chooseInTabMenu(tabOf(host, TITLE), "Start multiplayer");
      await untilPeopleAre([host], `${ADA}*`);
      link = await host.evaluate(
        () => Object.values(storeForUi.store.getState().multiplayer.connections)[0]!.inviteLink,
      );
      assert.notEqual(link, deadLink);
      await joinByLink(bob, link);
      await untilTabsAre(first, [TITLE]);
      await joinByLink(eve, link);
      await untilPeopleAre([host, first, second], `${ADA}*`, "Guest 1", "Guest 2");
    },
  );

  await t.test("the overlay asks, withdraws, rejects, accepts and takes back by keyboard alone", async () => {
    const ask = async (page: Page) => {
      await page.keyboard.press("Shift+Enter");
      await choice(page, "Cancel request").waitFor();
    };
    for (const page of [first, second]) {
      await choice(page, `${ADA} has control`).waitFor();
      await page.keyboard.press("Escape");
      await overlayOf(page).waitFor({ state: "detached" });
      await page.keyboard.press("Escape");
      await choice(page, "Request remote control").waitFor();
    }
    await ask(first);
    await choice(host, "Guest 1").waitFor();
    await first.keyboard.press("Shift+Enter");
    await overlayOf(host).waitFor({ state: "detached" });

    await askByOverlay(first, ADA);
    await choice(host, "Guest 1").waitFor();
    await ask(second);
    await choice(host, "Guest 2").waitFor();
    await untilTerminalHasFocus(host);
    for (let step = 0; step < 3; step++) await host.keyboard.press("ArrowDown");
    await choice(host, "Reject all").and(host.locator("[aria-current=true]")).waitFor();
    await host.keyboard.press("Shift+Enter");
    await untilPeopleAre([host, first, second], `${ADA}*`, "Guest 1", "Guest 2");

    await askByOverlay(second, ADA);
    await choice(host, "Guest 2").waitFor();
    // The end of a line that is being typed is no answer.
    await host.keyboard.type("echo typed$((1 + 1)");
    await Promise.all([host.keyboard.type(")"), host.keyboard.press("Shift+Enter")]);
    await untilTerminalSays(host, "typed2");
    await untilPeopleAre([host], `${ADA}*`, "Guest 1", "Guest 2?");
    await pauseTyping(host);
    await host.keyboard.press("Shift+Enter");
    await untilPeopleAre([host, first, second], ADA, "Guest 1", "Guest 2*");
    await choice(host, "Guest 2 has control").waitFor();
    // Typing opens the panel, and it folds back by itself.
    await host.evaluate(() => {
      const types: string[] = [];
      storeForUi.store.subscribe(() => {
        const [session] = Object.values(storeForUi.store.getState().multiplayer.connections);
        if (session && types.at(-1) !== session.multiplayerTerminalMenuType)
          types.push(session.multiplayerTerminalMenuType);
        document.body.dataset.overlayTypes = types.join();
      });
    });
    await host.keyboard.type("x");
    await host.locator('body[data-overlay-types$="host-viewing-expanded,viewing-collapsed"]').waitFor();
    await host.keyboard.press("Escape");
    await overlayOf(host).waitFor({ state: "detached" });
    await host.keyboard.press("Escape");
    await choice(host, "Take back remote control").waitFor();
    await host.keyboard.press("Shift+Enter");
    await untilPeopleAre([host, first, second], `${ADA}*`, "Guest 1", "Guest 2");
    await run(host, "unharmed");
    assert.doesNotMatch(await terminalText(host), /not found/);
  });

  await t.test("the overlay makes way for a full-screen program", async () => {
    await host.keyboard.type("tput smcup; read; tput rmcup\n");
    await overlayOf(first).waitFor({ state: "detached" });
    await host.keyboard.press("Enter");
    await choice(first, `${ADA} has control`).waitFor();
  });

  await t.test("control is given and given up in the widget", async () => {
    await (await openSharingMenu(host)).getByRole("listitem", { name: "Guest 1" }).click();
    await untilPeopleAre([host, first, second], ADA, "Guest 1*", "Guest 2");
    await untilOverlaySays(first, "You've got remote control. Start typing.");
    await pressInSharingMenu(first, "Give up remote control");
    await untilPeopleAre([host, first, second], `${ADA}*`, "Guest 1", "Guest 2");
    await sharingMenuOf(host).waitFor({ state: "detached" });
    await closeSharingMenu(first);
  });

  await t.test("whoever gets control in the middle of a line runs nothing of its rest", async () => {
    await untilTerminalHasFocus(first);
    const typed = first.evaluate(() => {
      const { terminalApi, multiplayerShellBridge } = [...singletonsForUi.mediatorPool.values()][0]!;
      const { onControlGained } = (multiplayerShellBridge as MultiplayerShellBridge).multiplayerApi;
      const typing = setInterval(() => terminalApi.type("x"), 20);
      return new Promise<void>((resolve) => {
        const stop = onControlGained.subscribe(() => {
          stop();
          clearInterval(typing);
          terminalApi.type("echo $((6*11))\n");
          resolve();
        });
      });
    });
    await (await openSharingMenu(host)).getByRole("listitem", { name: "Guest 1" }).click();
    await typed;
    await pauseTyping(first);
    await run(first, "fresh");
    assert.doesNotMatch(await terminalText(first), /66\n/);
    await pressInSharingMenu(first, "Give up remote control");
    await sharingMenuOf(host).waitFor({ state: "detached" });
    await closeSharingMenu(first);
  });

  await t.test("a guest's snippet leaves a password to the guest", async () => {
    await (await openSharingMenu(host)).getByRole("listitem", { name: "Guest 1" }).click();
    await untilPeopleAre([host, first, second], ADA, "Guest 1*", "Guest 2");
    await untilTerminalHasFocus(first);
    await run(first, "next");
    await first.evaluate(async () => {
      const mediator = [...singletonsForUi.mediatorPool.values()][0]!;
      await mediator.prompt.untilFree();
      mediator.execSnippet(`printf "Pass%s: " word; read -s word; echo "\${#word} signs"\necho $((6*9))`);
    });
    // The host has been asked for one, too.
    await untilTerminalSays(first, /\nPassword:$/);
    await first.keyboard.type("secret\n");
    assert.match(await untilTerminalSays(first, "54\n"), /6 signs/);
    await pressInSharingMenu(first, "Give up remote control");
    await sharingMenuOf(host).waitFor({ state: "detached" });
    await closeSharingMenu(first);
  });

  await t.test(
    "a guest hands control to another, and it returns to the host when that one is killed",
    async () => {
      await askByOverlay(first, ADA);
      await choice(host, "Guest 1").click();
      await untilOverlaySays(first, "You've got remote control. Start typing.");
      await askByOverlay(second, "Guest 1");
      await untilPeopleAre([host, first, second], ADA, "Guest 1*", "Guest 2?");
      await choice(first, "Guest 2").click();
      await untilPeopleAre([host, first, second], ADA, "Guest 1", "Guest 2*");
      await run(second, "second");

      signalAll([...browserProcessesOf(eve.program), eve.program.process.pid!], "SIGKILL");
      // Three pings must go unanswered.
      await host.waitForFunction(
        () =>
          Object.values(storeForUi.store.getState().multiplayer.connections)[0]!.participants.length === 2,
        undefined,
        { timeout: 120_000 },
      );
      await untilPeopleAre([host, first], `${ADA}*`, "Guest 1");
      await run(host, "back");
      await untilScreensAreEqual(host, first);
    },
  );

  await t.test("the end of the shell ends the session", async () => {
    await host.keyboard.type("exit\n");
    await untilTabsAre(first, []);
    await untilEqual(() => Promise.all([host, first].map(peopleIn)), [[], []]);
  });
});

test("a focus view shows which of its terminals is shared, and stops that", async (t) => {
  const { page } = await startSharer(t, await startRestartableCloud(t));
  await openShells(page, "one", "two");
  await splitWith(page, "one", "left");
  await page.keyboard.press("Control+Alt+M");
  const terminal = (name: string) =>
    page.getByRole("list", { name: "Terminals" }).getByRole("listitem", { name, exact: true });
  const widget = (name: string) => terminal(name).getByRole("button", { name: "Multiplayer", exact: true });
  const press = (name: string) => sharingMenuOf(page).getByRole("button", { name, exact: true }).click();

  await terminal("one").click();
  await widget("one").click();
  await press("Copy link");
  await sharingMenuOf(page).getByRole("button", { name: "Stop multiplayer" }).waitFor();
  await closeSharingMenu(page);
  await terminal("two").click();
  await widget("two").waitFor();

  // A line that is typed into both misses its beginning in the shared one, which must not run the rest.
  await untilFocused(page, "two");
  await page.keyboard.press("Control+Alt+B");
  await page.waitForFunction(() => storeForUi.store.getState().terminals.splitViewBroadcastTabs.length === 1);
  await page.evaluate(() => {
    const ids = Object.values(storeForUi.store.getState().terminals.all);
    const [one, two] = ["one", "two"].map((name) =>
      singletonsForUi.mediatorPool.find(ids.find(({ title }) => title === name)!.id),
    );
    const api = (one!.multiplayerShellBridge as MultiplayerShellBridge).multiplayerApi;
    const ownId = api.controlOwnerId;
    api.controlOwnerId = "somebody else";
    two!.terminalApi.type("echo ");
    api.controlOwnerId = ownId;
    two!.terminalApi.type("; echo $((6*11))\n");
  });
  await untilTerminalSays(page, /^66$/m);
  await pauseTyping(page);
  assert.equal(await runOnce(page, "echo both"), "both");
  await untilEqual(async () => /=both=/.test(await serializedTerminal(page, "one")), true);
  assert.doesNotMatch(await serializedTerminal(page, "one"), /syntax error|^66\r?$/m);

  await widget("one").click();
  await press("Stop multiplayer");
  await widget("one").waitFor({ state: "detached" });
  assert.deepEqual(await peopleIn(page), []);
});
