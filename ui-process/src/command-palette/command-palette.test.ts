import assert from "node:assert/strict";
import { test } from "node:test";
import type { Locator, Page } from "playwright-core";
import { answer } from "#testing/connection-flow.ts";
import { startWithManyHosts } from "#testing/lists.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { makeTestUser } from "#testing/sshd.ts";
import { openShells, serializedTerminal, untilEqual, untilFocused, untilTabsAre } from "#testing/tab-bar.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";
import type {} from "../app/dialogs/expose-dialogs.ts";

const paletteOf = (page: Page) => page.getByRole("dialog", { name: "Command Palette" });
const isOpen = (page: Page) => page.evaluate(() => storeForUi.store.getState().commandPalette.isOpen);

test(
  "the palette finds hosts and tabs by keyboard, and loses no key while it opens",
  needsRoot("to make a user"),
  async (t) => {
    const program = await startProgram(t);
    const page = await program.window(3);
    const user = makeTestUser(t);
    const { sshd, saveHost } = await startServerWithKey(t, page, ["KbdInteractiveAuthentication no"]);
    await trustServer(page, sshd);
    await saveHost("web");
    await saveHost("");
    const options = () => paletteOf(page).getByRole("option").allInnerTexts();
    const selected = () => paletteOf(page).getByRole("option", { selected: true }).innerText();
    await openShells(page, "before");

    await t.test("what is typed right after the new-tab shortcut connects in that tab's place", async () => {
      await untilFocused(page, "before");
      // Neither the new-tab screen nor the palette can be there before the last key.
      const allowLoading = Promise.withResolvers<void>();
      await page.route(/new-tab-screen|command-palette/, async (route) => {
        await allowLoading.promise;
        await route.continue();
      });
      await page.keyboard.press("Control+T");
      await page.keyboard.type(`ssh ${user.name}@127.0.0.1 -px`);
      await page.keyboard.press("Backspace");
      await page.keyboard.type(` ${sshd.port}\n`);
      allowLoading.resolve();
      await answer(page, "Password", user.password);
      await untilConnected(page);
      await untilTabsAre(page, ["before", "127.0.0.1"]);
      assert.equal(await runInTerminal(page, "whoami"), user.name);
      assert.doesNotMatch(await serializedTerminal(page, "before"), /ssh |@127/);
    });

    await t.test("arrows wrap around, and the modes change by shortcut and Backspace", async () => {
      await page.keyboard.press("Control+K");
      await untilEqual(options, [
        "127.0.0.1",
        "web",
        "Vaults",
        "SFTP",
        "before",
        "127.0.0.1",
        "Local Terminal",
        "Serial",
      ]);
      await page.keyboard.press("ArrowUp");
      await untilEqual(selected, "Serial");
      await page.keyboard.press("ArrowDown");
      await untilEqual(selected, "127.0.0.1");
      await page.keyboard.press("Control+J");
      await page.keyboard.type("e");
      await untilEqual(options, ["web", "before", "e", "Local Terminal", "Serial"]);
      await page.keyboard.press("Backspace");
      await page.keyboard.press("Backspace");
      await paletteOf(page).getByPlaceholder("Search hosts or tabs").waitFor();
      await page.keyboard.press("Escape");
      await untilFocused(page, "127.0.0.1");
    });

    await t.test("a host opens in a tab, and a tab comes with the keyboard in it", async () => {
      await page.keyboard.press("Control+K");
      await page.keyboard.type("web\n");
      await untilTabsAre(page, ["before", "127.0.0.1", "web"]);
      await untilFocused(page, "web");
      await page.keyboard.press("Control+J");
      await page.keyboard.type("bef\n");
      await untilFocused(page, "before");
    });

    await t.test("it opens neither in another window nor over a dialog", async () => {
      await program.startAgain(["--new-window"]);
      const other = await program.window(4);
      await page.keyboard.press("Control+K");
      await paletteOf(page).waitFor();
      // Once the other window has this action, it has all that were sent before it.
      await page.evaluate(() => storeForUi.store.dispatch({ type: "HIDE_BROADCAST_PROMPT" }));
      await other.waitForFunction(() => storeForUi.store.getState().ui.wasBroadcastUsed);
      assert.equal(await isOpen(other), false);
      await page.mouse.click(5, 400);
      await paletteOf(page).waitFor({ state: "detached" });

      for (let time = 0; time < 2; time++) await page.getByRole("button", { name: "Personal" }).click();
      await page.getByRole("dialog").waitFor();
      await page.keyboard.press("Control+K");
      assert.equal(await isOpen(page), false);
    });
  },
);

test("the open tabs are in view below many hosts, and the one of the typed name comes first", async (t) => {
  const { page } = await startWithManyHosts(t, 50);
  await openShells(page, "web2", "web", "open");
  await page.keyboard.press("Control+J");
  const tab = paletteOf(page).getByRole("option", { name: "open" });
  const endOf = async (element: Locator) => {
    const { y, height } = (await element.boundingBox())!;
    return y + height;
  };
  await tab.waitFor();
  assert.ok((await endOf(tab)) <= (await endOf(paletteOf(page).getByRole("listbox"))));
  await page.keyboard.type("web\n");
  await untilFocused(page, "web");
});
