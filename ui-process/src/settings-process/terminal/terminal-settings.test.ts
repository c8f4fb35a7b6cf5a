import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";
import { openSavedWorkspace, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { openSettings, openSettingsTab } from "#testing/settings.ts";
import { button } from "#testing/sign-in.ts";
import { runOnce, untilEqual } from "#testing/tab-bar.ts";
import { untilConnected, untilTerminalHasFocus } from "#testing/terminal-tabs.ts";

const lookOf = (page: Page) =>
  page.evaluate(() => {
    const [mediator] = singletonsForUi.mediatorPool.values();
    const { fontFamily, fontSize, theme } = mediator?.terminalApi.terminal.options ?? {};
    return [fontFamily?.split('"')[1], fontSize, theme?.background?.toLowerCase()];
  });

async function openShell(page: Page): Promise<void> {
  await page.bringToFront();
  await page.keyboard.press("Control+L");
  await untilConnected(page);
  await untilTerminalHasFocus(page);
}

test("the terminal page changes open terminals and the next connections, also after a restart", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page, ["LogLevel DEBUG1"]);
  await openShell(page);
  const settings = await openSettings(program, "/terminal");
  const look = ["Fira Mono", 21, "#282a36"];

  await t.test("font, size and theme follow at once", async () => {
    const font = settings.getByRole("combobox", { name: "Font" });
    await font.fill("no such font");
    await settings.getByText("No results").waitFor();
    await font.fill("fira mono");
    // The second press wraps around to the first match.
    for (const key of ["ArrowDown", "ArrowDown", "Escape"]) await font.press(key);

    const size = settings.getByLabel("Text Size");
    for (const [typed, shown] of [
      ["99", "40"],
      ["2", "2"],
      ["20a", "20"],
    ] as const) {
      await size.fill(typed);
      assert.equal(await size.inputValue(), shown);
      await untilEqual(async () => (await lookOf(page))[1], typed === "20a" ? 20 : 40);
    }
    await button(settings, "Larger text").click();
    await settings.getByRole("option", { name: /dracula/i }).click();
    await untilEqual(() => lookOf(page), look);
  });

  await t.test("a shell of the user's own can be added, and removing it restores the default", async () => {
    const shell = settings.getByRole("combobox", { name: "Local Terminal Path" });
    const chosen = () => settings.evaluate(() => storeForUi.store.getState().localTerminalPath);
    await shell.fill("/opt/odd-shell");
    await shell.press("Enter");
    await untilEqual(chosen, { path: "/opt/odd-shell", customPaths: ["/opt/odd-shell"] });
    await shell.press("ArrowDown");
    await button(settings, "Remove /opt/odd-shell").click();
    await untilEqual(chosen, { path: null, customPaths: [] });
    await shell.fill("/zsh");
    await settings.getByRole("option", { name: /bin\/zsh$/ }).click();
  });

  await t.test("the number fields keep to their ranges", async () => {
    const rows = settings.getByLabel("Number of rows");
    await rows.fill("999999");
    await rows.blur();
    assert.equal(await rows.inputValue(), "0");
    await page.waitForFunction(
      () => storeForUi.store.getState().globalTerminalSettings.scrollbackSize === 50_000,
    );
    const interval = settings.getByLabel("Interval");
    await interval.fill("9x999999");
    assert.equal(await interval.inputValue(), "86400");
    await interval.fill("1");
    await settings.getByText("second", { exact: true }).waitFor();
  });

  await button(settings, "xterm-256color").click();
  await settings.getByRole("menuitemradio", { name: "vt100" }).click();
  await openSettingsTab(settings, "Theme");
  await settings.getByRole("menuitemradio", { name: "Dark" }).click();
  await page.locator("body.vellmar-dark-theme").waitFor();

  await t.test("a scrollback size holds when the page is left with the focus in its field", async () => {
    await settings.getByLabel("Number of rows").fill("777");
    await openSettings(program, "/shortcuts");
    await page.waitForFunction(
      () => storeForUi.store.getState().globalTerminalSettings.scrollbackSize === 777,
    );
  });

  await t.test("a server gets keepalives", async () => {
    await trustServer(page, sshd);
    await page.bringToFront();
    await openSavedWorkspace(page, "one", { server: await saveHost("server") });
    await sshd.logs(
      () => sshd.log.filter((line) => line.includes("rtype keepalive@openssh.com")).length >= 3,
    );
  });

  await program.quit();
  const again = await (await startProgram(t, { userDataPath: program.userDataPath })).window(3);
  await again.waitForFunction(() => storeForUi.store.getState().authorized);
  await again.keyboard.press("Control+L");
  await untilTerminalHasFocus(again);
  assert.equal(await runOnce(again, "echo $TERM $ZSH_NAME"), "vt100 zsh");
  await untilEqual(() => lookOf(again), look);
  await again.locator("body.vellmar-dark-theme").waitFor();
});
