/*
 * Runs the whole program and edits shortcuts through the settings window, checking the results in
 * the main window's store. The subtests share one program and depend on their order: the first
 * leaves the built-in scheme untouched, the second makes the change that creates an editable copy,
 * the third renames that copy to "Mine", and the last removes it. Between them the program is
 * restarted to check that the scheme was saved.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";
import { openSettings } from "#testing/settings.ts";
import { button } from "#testing/sign-in.ts";
import { untilEqual } from "#testing/tab-bar.ts";

/**
 * Null means that the action's shortcut was removed. Undefined means that there is no scheme or no
 * entry for the action.
 */
const keysOf = (page: Page, type: string) =>
  page.evaluate(
    (type) => storeForUi.store.getState().shortcuts?.shortcuts.find((entry) => entry.type === type)?.shortcut,
    type,
  );

test("shortcuts are captured, taken from other actions, and kept in a scheme of the user's own", async (t) => {
  let program = await startProgram(t);
  let page = await program.window(3);
  const settings = await openSettings(program, "/shortcuts");
  const name = settings.getByLabel("Scheme name");
  // The edit stays open unless the last key is Enter or Escape, so a test can look at the captured
  // keys first.
  const edit = async (action: string, ...keys: string[]) => {
    await button(settings, `Change ${action}`).click();
    for (const key of keys) await settings.keyboard.press(key);
  };
  const paletteKeys = (await keysOf(page, "commandPalette"))!;
  const builtIn = await name.inputValue();

  await t.test("captured keys do nothing else, and an edit without whole keys changes nothing", async () => {
    // Each combination replaces the one before it, and Tab must not move the focus away. Ctrl+N is
    // left, and Escape then drops it.
    await edit("New Tab", "Control+w", "Tab", "Control+n");
    await settings.getByText("Ctrl+N", { exact: true }).waitFor();
    await settings.keyboard.press("Escape");
    // A plain "x" is ignored, and Control alone is shown but never counts as complete, so Enter
    // submits the old keys.
    await edit("New Tab", "x", "Control", "Enter");
    // Backspace clears the keys, but the list refuses to leave a modifier row empty.
    await edit("Switch to specific Tab [1…9]", "Backspace", "Enter");
    // Had Ctrl+W or Ctrl+N still acted as a command, the number of windows could differ.
    assert.equal(program.pages().length, 2);
    assert.equal(await name.inputValue(), builtIn);
    assert.equal(await name.isDisabled(), true);
  });

  await t.test("taking the keys of another action warns first", async () => {
    // The store writes "Ctrl" where Playwright expects the key name "Control".
    await edit("Jump To", paletteKeys.replace("Ctrl", "Control"));
    await settings.getByText('This will disable "Open Command Palette" shortcut').waitFor();
    await settings.keyboard.press("Enter");
    await settings.getByRole("group", { name: "Open Command Palette" }).getByText("Disabled").waitFor();
    await edit("Move focus between Workspace terminals", "Alt+Shift", "Enter");
    await page.waitForFunction(() => storeForUi.store.getState().shortcuts?.paneMod === "Alt+Shift");
    // A click elsewhere also applies an edit.
    await edit("Open Local Terminal", "Control+Alt+9");
    await settings.getByText("Action", { exact: true }).click();
    await untilEqual(() => keysOf(page, "localTerminal"), "Ctrl+Alt+9");
    // Pressed in the main window, to show that it has bound the scheme edited in the other one.
    await page.keyboard.press("Control+Alt+9");
    await page.locator(".xterm").waitFor();
  });

  await t.test("the copy takes any name that is free", async () => {
    // Each line starts from the name the previous one left. The empty name and the built-in one
    // are refused, "Mine" is accepted, and Escape discards "Other".
    for (const [typed, key, kept] of [
      ["", "Enter", `${builtIn} copy`],
      [builtIn, "Enter", `${builtIn} copy`],
      ["Mine", "Enter", "Mine"],
      ["Other", "Escape", "Mine"],
    ] as const) {
      await name.fill(typed);
      await name.press(key);
      await untilEqual(() => name.inputValue(), kept);
    }
  });

  // The second round also catches a scheme that loads once but is damaged by being loaded.
  for (let restart = 0; restart < 2; restart++) {
    await program.quit();
    program = await startProgram(t, { userDataPath: program.userDataPath });
    page = await program.window(3);
    await untilEqual(() => keysOf(page, "jumpTo"), paletteKeys);
    assert.equal(await keysOf(page, "commandPalette"), null);
  }

  await t.test("removing the scheme restores the built-in one, and all can be switched off", async () => {
    // A new window is needed, as the earlier `settings` belonged to a program that has quit.
    const settings = await openSettings(program, "/shortcuts");
    await button(settings, "Shortcut schemes").click();
    await button(settings, "Remove Mine").click();
    // This one is the confirmation dialog's button.
    await button(settings, "Remove").click();
    await untilEqual(() => keysOf(page, "commandPalette"), paletteKeys);
    await button(settings, "Shortcut schemes").click();
    await settings.getByRole("menuitem", { name: "Disabled" }).click();
    await page.waitForFunction(() => storeForUi.store.getState().shortcuts === null);
    assert.equal(await settings.getByRole("group").count(), 0);
  });
});
