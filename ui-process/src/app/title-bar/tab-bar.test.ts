/*
 * Drives the tab bar of the running program: renaming, dragging, closing, duplicating, unread
 * dots, overflow with forty tabs, and the update button. The subtests of the first test share one
 * window and build on each other's tabs, so each begins with the titles and the order that the one
 * before it left. Most steps use the mouse and keyboard; state is dispatched in the page where a
 * click would disturb what is being tested or no control offers it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Locator, Page } from "playwright-core";
import { OUTPUT_NOTICE_INTERVAL_MS } from "#shared/connecting/constants.ts";
import { openHostForm, openTab } from "#shared/state/navigation.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { field, panel } from "#testing/forms.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { dropSessions } from "#testing/sshd.ts";
import {
  chooseInTabMenu,
  closeTabByButton,
  dropInPlaceOf,
  nextFrames,
  openShells,
  pickUp,
  renameTab,
  tabOf,
  tabsOf,
  untilEqual,
  untilFocused,
  untilTabsAre,
} from "#testing/tab-bar.ts";
import { runInTerminal, untilConnected, untilTerminalSays } from "#testing/terminal-tabs.ts";

/**
 * The marker sits on an element inside the tab, and only the selected tab has it.
 */
const untilSelected = (page: Page, title: string) => tabOf(page, title).locator("[aria-current]").waitFor();

test("tabs are renamed, reordered, closed and duplicated from the bar and their menu", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  await openShells(page, "a", "b");

  await t.test("a double click opens one new tab, and leaves it open", async () => {
    await page.getByRole("button", { name: "New tab", exact: true }).click();
    await tabOf(page, "New Tab").waitFor();
    // The second press of a double click, sent only after the first has changed the bar under the
    // pointer. Together with Control+T there must be exactly two new tabs: a third would mean that
    // this press opened one, a single one that it closed one.
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    await page.keyboard.press("Control+T");
    await untilTabsAre(page, ["a", "b", "New Tab", "New Tab"]);
    for (const tab of ["first", "last"] as const) await closeTabByButton(tabOf(page, "New Tab")[tab]());
    await untilTabsAre(page, ["a", "b"]);
  });

  await t.test("Escape and a blank text keep a title; leaving the editor takes it", async () => {
    // A locator looks its element up anew at each use, so this one serves each editor that opens.
    const editor = page.getByRole("textbox", { name: "Title" });
    await renameTab(tabOf(page, "a"), "  ");
    await chooseInTabMenu(tabOf(page, "a"), "Rename");
    await editor.fill("dropped");
    await editor.press("Escape");
    // Only the menu of "a" was used, so after Escape the keyboard goes back to "b", the tab that
    // is still selected.
    await untilFocused(page, "b");
    await chooseInTabMenu(tabOf(page, "b"), "Rename");
    await editor.fill("second");
    // The click takes the focus from the editor, which saves "second", and selects "a" as well.
    await tabOf(page, "a").click();
    await untilTabsAre(page, ["a", "second"]);
    await untilFocused(page, "a");
  });

  await t.test(
    "a shell that comes up meanwhile, and its startup snippet, leave the keyboard in the editor",
    async () => {
      await chooseInTabMenu(tabOf(page, "a"), "Rename");
      // The editor must have the focus before the shell starts, or the test couldn't tell whether
      // the shell took it away.
      await page.getByRole("textbox", { name: "Title" }).and(page.locator(":focus")).waitFor();
      // Dispatched in the page, because opening the terminal with a click would itself take the
      // focus from the editor.
      await page.evaluate(() => {
        const connection = { protocol: "local", startupSnippetOverwrite: { script: "true" } };
        const payload = { windowId: 3, connections: [{ connection, connectionOrigin: "Test" }] };
        storeForUi.store.dispatch({ type: "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", payload } as never);
      });
      await untilSelected(page, "Local Terminal");
      await untilConnected(page);
      // Leaves time for a late change of focus to happen before the typing.
      await nextFrames(page);
      // The text goes to whatever has the focus, so the new title proves that the editor kept it.
      // Enter then hands the keyboard to the terminal that came up meanwhile.
      await page.keyboard.type("first\n");
      await untilTabsAre(page, ["first", "second", "Local Terminal"]);
      await untilFocused(page, "Local Terminal");
    },
  );

  await t.test("only the tab under the pointer shows its shortcut", async () => {
    // Begins an opening that no leaving of the pointer will end.
    await tabOf(page, "first").getByText("first").dispatchEvent("mouseover");
    await tabOf(page, "second").hover();
    // First wait for the tooltip of "second", then require that it is the only one, so that the
    // opening begun on "first" must have come to nothing.
    await page.getByRole("tooltip").filter({ hasText: "4" }).waitFor();
    await untilEqual(() => page.getByRole("tooltip").allTextContents(), ["Ctrl4"]);
  });

  await t.test("dragging reorders, and the middle button closes without selecting", async () => {
    await pickUp(tabOf(page, "Local Terminal"));
    await dropInPlaceOf(tabOf(page, "first"));
    await untilTabsAre(page, ["Local Terminal", "first", "second"]);
    // The word before the cursor. In a text, the middle button pastes what is selected.
    await page.keyboard.type("selected");
    await untilTerminalSays(page, "selected");
    const cursor = page.locator(".xterm-cursor").filter({ visible: true });
    // The point lies 12px left of the cursor, on the word just typed, and a double click there
    // selects it. `force` is needed since the cursor element itself isn't what gets this click.
    await cursor.dblclick({ position: { x: -12, y: 5 }, force: true });
    await tabOf(page, "first").click({ button: "middle" });
    await untilTabsAre(page, ["Local Terminal", "second"]);
    await untilFocused(page, "Local Terminal");
    await page.keyboard.type("!");
    // A paste by the middle button would give "selectedselected!", which fails here because white
    // space must come right before the one word.
    assert.match(await untilTerminalSays(page, "!"), /\sselected!$/);
    // Clears the shell's input line, so the leftover text doesn't run with a later command.
    await page.keyboard.press("Control+U");
  });

  await t.test("the hint on splitting is offered until it shows", async () => {
    await chooseInTabMenu(tabOf(page, "second"), "Split horizontally");
    await page.getByText("Drag & Drop a terminal tab here").waitFor();
    await tabOf(page, "second").click({ button: "right" });
    // The list is compared as a whole: while the hint is on screen, the menu must have no entry
    // for splitting.
    assert.deepEqual(await page.getByRole("menuitem").allInnerTexts(), [
      "Duplicate",
      "Duplicate in a new window",
      "Start multiplayer",
      "Rename",
      "Close",
    ]);
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Dismiss" }).click();
    await page.getByText("Drag & Drop a terminal tab here").waitFor({ state: "detached" });
  });

  await t.test("a tab gets its dot for what it prints out of sight, not for what the user saw", async () => {
    const dot = tabOf(page, "second").locator("[data-badge=primary]");
    await tabOf(page, "second").click();
    await untilFocused(page, "second");
    // Prints "42=", then waits silently for Enter, after which `echo` prints a line. Waiting for
    // the result and not the command matters, because the shell also echoes what is typed, and
    // that holds no 42.
    await page.keyboard.type("printf $((6*7))=; read -s; echo\n");
    await untilTerminalSays(page, "42=");
    // Runs as one call in the page, so that no round trip to the test falls between switching the
    // tab, waiting and reading the flag.
    const hasDot = await page.evaluate(
      async ({ open, interval }) => {
        const { store } = storeForUi;
        // In the order of the bar: "Local Terminal" first, then "second", which is the one that
        // printed.
        const [other, tab] = store.getState().terminals.tabs as unknown as {
          id: string;
          terminalId: string;
        }[];
        store.dispatch({ ...open, payload: other!.id });
        // A notice that was held back is due before this timer.
        await new Promise((resolve) => setTimeout(resolve, 2 * interval));
        // Read before Enter is typed, so it covers only the output that the user saw. The Enter
        // then lets `echo` print while the tab is out of sight, which has to bring the dot.
        const { hasUnreadOutput } = store.getState().terminals.all[tab!.terminalId]!;
        singletonsForUi.mediatorPool.find(tab!.terminalId)!.terminalApi.type("\r");
        return Boolean(hasUnreadOutput);
      },
      { open: openTab(""), interval: OUTPUT_NOTICE_INTERVAL_MS },
    );
    assert.equal(hasDot, false);
    await dot.waitFor();
    await tabOf(page, "second").click();
    await dot.waitFor({ state: "detached" });
  });

  await t.test("a host form that is asked for over a terminal comes on screen", async () => {
    await page.evaluate((action) => storeForUi.store.dispatch(action), openHostForm({}));
    await field(page, "Label").waitFor();
    await panel(page).getByRole("button", { name: "close-form" }).click();
    await panel(page).waitFor({ state: "detached" });
  });

  await t.test("copies of an SSH tab outlive the original", async () => {
    await openHosts(page, await saveHost("web"));
    await untilSelected(page, "web");
    await untilConnected(page);
    await chooseInTabMenu(tabOf(page, "web"), "Duplicate");
    await untilSelected(page, "web (1)");
    await chooseInTabMenu(tabOf(page, "web"), "Duplicate in a new window");
    const other = await program.window(4);
    await untilTabsAre(other, ["web"]);
    await untilConnected(page);
    await chooseInTabMenu(tabOf(page, "web"), "Close");
    // The server's log shows that the original's connection is really gone. Only then do commands
    // in the copies prove that they don't depend on it.
    await sshd.logs((line) => /Disconnected from|Connection closed|Received disconnect/.test(line));
    for (const each of [page, other]) {
      await each.bringToFront();
      assert.equal(await runInTerminal(each, "echo $((6*7))"), "42");
    }
  });
});

test("forty tabs scroll, close under a resting pointer, and the more button finds one that has failed", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.setViewportSize({ width: 1200, height: 700 });
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  await openHosts(page, await saveHost("web"));
  await untilConnected(page);
  // Opens only as many tabs as are missing from the total, then waits until the last one is
  // selected, so the next step starts from a settled bar.
  const openNewTabs = async (total: number) => {
    for (let count = await tabsOf(page).count(); count < total; count++)
      await page.keyboard.press("Control+T");
    await untilEqual(() => tabsOf(page).count(), total);
    await tabsOf(page).last().locator("[aria-current]").waitFor();
  };
  // Hovers once and then presses without moving, so each press hits the tab that has slid under
  // the pointer. It waits for the store and then for the bar, as pressing earlier could hit the
  // tab that is just closing.
  const closeWithoutMoving = async (first: Locator, times: number) => {
    const count = await tabsOf(page).count();
    await first.getByRole("button", { name: "close-tab" }).hover();
    for (let closed = 1; closed <= times; closed++) {
      await page.mouse.down();
      await page.mouse.up();
      await page.waitForFunction(
        (left) => storeForUi.store.getState().terminals.tabs.length === left,
        count - closed,
      );
      await untilEqual(() => tabsOf(page).count(), count - closed);
    }
  };

  // While tabs still share the room, each close would widen the others. A second is too short for a busy machine.
  await openNewTabs(10);
  await page.clock.install();
  // With the page's clock stopped, the tabs can't widen between the clicks. After resuming, that
  // clock is about a minute ahead of the test's, which is why the later pause has to aim two
  // minutes ahead.
  await page.clock.pauseAt(Date.now() + 60_000);
  const { width } = (await tabsOf(page).nth(1).boundingBox())!;
  // Measured once and reused: as long as the widths hold, the close button of the next tab moves
  // to this very point.
  const { x, y } = (await tabsOf(page).nth(5).getByRole("button", { name: "close-tab" }).boundingBox())!;
  for (const left of [9, 8, 7]) {
    await page.mouse.click(x + 10, y + 10);
    await untilEqual(() => tabsOf(page).count(), left);
  }
  // Three tabs have gone, but the others keep their width until the clock runs again; then they
  // grow into the free room.
  assert.equal((await tabsOf(page).nth(1).boundingBox())!.width, width);
  await page.clock.resume();
  await untilEqual(async () => (await tabsOf(page).nth(1).boundingBox())!.width > width, true);

  await openNewTabs(40);
  // With this many tabs, the plain "New tab" button is no longer there; the test goes on with
  // "More tabs".
  assert.equal(await page.getByRole("button", { name: "New tab", exact: true }).count(), 0);
  // The strip closes up after the same second, and would move the next button as it is pressed.
  await page.clock.pauseAt(Date.now() + 120_000);
  // Starts at the 32nd tab and closes it and the four that follow it into its place, which leaves
  // 35.
  await closeWithoutMoving(tabsOf(page).nth(31), 5);
  await page.clock.resume();

  // Otherwise the dropped session could connect again by itself, and the error would be gone
  // before the test sees it.
  await page.evaluate(() => storeForUi.store.dispatch({ type: "DISABLE_AUTORECONNECT" }));
  await dropSessions(sshd);
  const more = page.getByRole("button", { name: "More tabs" });
  // The badge is looked up from the parent of the button, since it stands beside the button and
  // not inside it.
  await more.locator("..").locator("[data-badge=error]").waitFor();
  // Compares left edges only, which is enough here: "web" is the first tab, so it leaves the strip
  // on the left when the last tabs are in view.
  const isInView = () =>
    tabOf(page, "web").evaluate(
      (tab) => tab.getBoundingClientRect().left >= tab.parentElement!.getBoundingClientRect().left,
    );
  assert.equal(await isInView(), false);
  // Playwright's idea of visible doesn't include being scrolled into view, so this passes while
  // the tab is still outside the strip.
  await tabOf(page, "web").getByRole("button", { name: "reconnect-tab" }).waitFor();
  await more.click();
  await page.getByRole("dialog", { name: "Command Palette" }).waitFor();
  // The host of this name comes first in the list, but is not what the user jumps to.
  await page.keyboard.type("web\n");
  await untilSelected(page, "web");
  await untilEqual(isInView, true);
  await tabOf(page, "web").getByRole("button", { name: "reconnect-tab" }).click();
  await untilConnected(page);
  assert.equal(await runInTerminal(page, "echo $((6*7))"), "42");
});

test("the update button follows the state of an update", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const button = page.getByRole("button", { name: "Update" });
  // Writes the state straight into the store, so the test needs no real update to download.
  const setUpdate = (payload: object) =>
    page.evaluate(
      (payload) => storeForUi.store.dispatch({ type: "UPDATE_APP_UPDATE_STATE", payload } as never),
      payload,
    );

  await setUpdate({ phase: "downloadProgress", pendingVersion: "2.0.0", downloadProgress: 40 });
  // The button is disabled during the download and gets no pointer events itself, so the pointer
  // rests on its parent to open the tooltip.
  await button.locator("..").hover();
  await page.getByRole("tooltip").getByText("the new version 2.0.0 is downloaded.").waitFor();
  assert.equal(await page.getByRole("progressbar").getAttribute("aria-valuenow"), "40");
  assert.ok(await button.isDisabled());

  await setUpdate({ phase: "updateDownloaded", downloadedVersion: "2.0.0" });
  // The pointer hasn't moved since, so the open tooltip has to change its text in place.
  await page.getByRole("tooltip").getByText("Restart and update to version 2.0.0").waitFor();
  // Without an update manager, main does nothing.
  await button.click();
  // A failed update takes the button away altogether.
  await setUpdate({ phase: "error" });
  await button.waitFor({ state: "detached" });
});
