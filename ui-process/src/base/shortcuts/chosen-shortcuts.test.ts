/*
 * Changes a shortcut scheme in the test process, sends it to a freshly started program as a Redux
 * action, and presses the chord there to see a terminal connect. The second half starts the
 * program twice on the first one's data folder, where the scheme has to come from the stored
 * settings instead.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { deviceSettings } from "#shared/device-settings/device-settings.ts";
import { SettingsFile } from "#shared/node/settings-file.ts";
import { ShortcutSchemesManager } from "#shared/shortcuts/shortcut-schemes-manager.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { startProgram } from "#testing/program.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";

const schemeOf = (page: Page) => page.evaluate(() => storeForUi.store.getState().shortcuts);

async function openTerminalWith(page: Page, chord: string): Promise<void> {
  await page.keyboard.press(chord);
  await untilConnected(page);
}

test("a shortcut that is reassigned to another action works at once and is stored", async (t) => {
  useTestEnvironment(t);
  const program = await startProgram(t);
  const { userDataPath } = program;
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().shortcuts);
  // The program has to be gone before the test changes its settings, so that the two do not work
  // on the same file at once.
  await program.quit();

  // Write as the settings screen does, through the file that the whole program shares.
  const file = new SettingsFile(userDataPath, deviceSettings);
  const manager = new ShortcutSchemesManager();
  manager.changeShortcutByType({ shortcut: "Ctrl+K", type: "localTerminal" });
  const scheme = manager.currentScheme!.value;
  const shortcutOf = (type: string) => scheme.shortcuts.find((entry) => entry.type === type)?.shortcut;
  // Giving Ctrl+K to the terminal takes it from the command palette, whose entry stays in the
  // scheme with null for its keys.
  assert.deepEqual([shortcutOf("commandPalette"), shortcutOf("localTerminal")], [null, "Ctrl+K"]);

  const fresh = await startProgram(t);
  const open = await fresh.window(3);
  await open.waitForFunction(() => storeForUi.store.getState().shortcuts);
  await open.evaluate(
    (payload) => void storeForUi.store.dispatch({ type: "shortcuts/updateShortcutsScheme", payload }),
    scheme,
  );
  // The keys may only be pressed once the dispatched scheme is in this window's state.
  await open.waitForFunction(() => storeForUi.store.getState().shortcuts?.editable);
  await openTerminalWith(open, "Control+K");
  await fresh.quit();

  // The programs below read the file, so the write must be finished first.
  await file.saved();
  // The second round shows that a start and a quit leave the stored scheme as it was.
  for (let restart = 0; restart < 2; restart++) {
    const again = await startProgram(t, { userDataPath });
    const window = await again.window(3);
    await window.waitForFunction(() => storeForUi.store.getState().shortcuts);
    assert.deepEqual(await schemeOf(window), scheme);
    await openTerminalWith(window, "Control+K");
    await again.quit();
  }
});
