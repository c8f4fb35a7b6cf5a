import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { panel } from "#testing/forms.ts";
import { showHosts } from "#testing/hosts-screen.ts";
import { card } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import { openSettings } from "#testing/settings.ts";
import { openShells } from "#testing/tab-bar.ts";
import { untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";

test("the keys that every desktop program has", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await saveRecord(page, "SAVE_HOST", { host: new Host({ label: "web", address: "192.0.2.1" }) });
  const focused = page.locator("input:focus");

  await t.test("Ctrl+F goes to the search of each list, and is the shell's in a terminal", async () => {
    for (const name of ["Keychain", "Port Forwarding", "Snippets", "Known Hosts", "Hosts"]) {
      await page.getByRole("navigation").getByRole("button", { name, exact: true }).click();
      await page.locator("input[type=search]:not([inert] *)").waitFor({ state: "attached" });
      for (const chord of ["Control+f", "Control+Shift+F"]) {
        await page.evaluate(() => (document.activeElement as HTMLElement).blur());
        await page.keyboard.press(chord);
        await page.keyboard.type("e");
        assert.equal(await focused.getAttribute("type"), "search", `${chord} in ${name}`);
        assert.equal(await focused.inputValue(), "e");
        await focused.fill("");
      }
    }
    await page.getByRole("button", { name: "SFTP" }).click();
    // The filter takes no text while a folder is being read.
    await page.locator("input[placeholder=Filter]:enabled").first().waitFor();
    await page.keyboard.press("Control+f");
    await page.locator("input[placeholder=Filter]:focus").waitFor();

    await openShells(page, "shell");
    await untilTerminalHasFocus(page);
    // The shell would still read a key that comes before the program runs.
    await page.keyboard.type("echo $((6*7)); cat -v\n");
    await untilTerminalSays(page, /^42$/m);
    await page.keyboard.press("Control+f");
    await page.keyboard.press("Enter");
    await untilTerminalSays(page, /^\^F$/m);
  });

  await t.test("Enter saves a new group and closes its panel", async () => {
    await showHosts(page);
    await page.evaluate(() =>
      storeForUi.store.dispatch({
        type: "OPEN_CREATE_NEW_GROUP_FORM",
        payload: {},
        meta: { scope: "local" },
      }),
    );
    await panel(page).locator("input:focus").waitFor();
    await page.keyboard.press("Enter");
    await page.keyboard.type("lab");
    await page.keyboard.press("Enter");
    await panel(page).waitFor({ state: "detached" });
    await card(page, "lab").waitFor();
  });

  await t.test("Escape closes the wizards of a team", async () => {
    for (const dialog of [
      "InviteMembersOnboardingStep",
      "InvitePeopleDialog",
      "ShareEntities",
      "ShareAndInvite",
    ]) {
      const props = { entitiesToShare: {} };
      const answer = requestInPage(page, "SHOW_DIALOG", { dialog, target: 3, props });
      await page.getByRole("dialog").waitFor();
      await page.waitForFunction(() => document.activeElement?.closest("[role=presentation]"));
      await page.keyboard.press("Escape");
      assert.deepEqual(await answer, { error: "UserCancelDialogueError" });
      // The answer can come before the dialog has gone, which would take the next Escape.
      await page.getByRole("dialog").waitFor({ state: "detached" });
    }
  });

  await t.test("Escape and Ctrl+W close the settings, unless something in them takes the key", async () => {
    for (const key of ["Escape", "Control+w"]) {
      const settings = await openSettings(program, "/terminal");
      const closed = settings.waitForEvent("close");
      if (key === "Escape") {
        const menu = settings.getByRole("menu");
        await settings.getByRole("button", { name: "Theme" }).click();
        await menu.waitFor();
        await settings.keyboard.press("Escape");
        await menu.waitFor({ state: "detached" });
        await settings.getByLabel("Text Size").focus();
        await settings.keyboard.press("Escape");
        await settings.waitForFunction(() => document.activeElement === document.body);
      }
      // The window may be gone before the key is up.
      await settings.keyboard.press(key).catch(() => {});
      await closed;
    }
  });
});
