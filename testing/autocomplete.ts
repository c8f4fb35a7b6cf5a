import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { TestContext } from "node:test";
import type { Locator, Page } from "playwright-core";
import { closeTabByButton, tabOf, untilEqual } from "./tab-bar.ts";
import { temporaryFolder } from "./temporary-folder.ts";
import { untilConnected, untilTerminalHasFocus } from "./terminal-tabs.ts";

export const popupOf = (page: Page): Locator =>
  page.getByRole("listbox", { name: "Terminal autocompletion popup" });

export const descriptionOf = (page: Page): Locator => page.getByRole("note", { name: "Description" });

/** The texts of the rows that are in view. */
export const shownRows = (page: Page): Promise<string[]> =>
  popupOf(page).getByRole("option").allTextContents();

/** Waits until the list begins with these rows. */
export const untilRowsBegin = (page: Page, ...rows: string[]) =>
  untilEqual(async () => (await shownRows(page)).slice(0, rows.length), rows);

/**
 * Waits until the first row marks these letters. The same row may stand first a few keys earlier, and choosing it
 * then would race with the echo of the last keys.
 */
export const untilMarked = (page: Page, letters: string) =>
  untilEqual(() => popupOf(page).getByRole("option").first().locator("mark").allTextContents(), [letters]);

export const untilPopupIsClosed = (page: Page) => popupOf(page).waitFor({ state: "detached" });

/** Enters the list, walks down to a row, and chooses it. */
export async function chooseRow(page: Page, index: number): Promise<void> {
  for (let step = 0; step <= index; step++) await page.keyboard.press("ArrowDown");
  await popupOf(page)
    .locator(`[aria-posinset="${index + 1}"][aria-selected=true]`)
    .waitFor();
  await page.keyboard.press("Enter");
}

/** What stands between the prompt and the cursor of the terminal that has the focus; null while a command runs. */
export const typedLine = (page: Page): Promise<string | null> =>
  page.evaluate(() => {
    const terminal = [...singletonsForUi.mediatorPool.values()]
      .map(({ terminalApi }) => terminalApi)
      .find(({ textareaElement }) => textareaElement === document.activeElement);
    if (!terminal?.shellIntegrationBridgeAddon.isAtPrompt) return null;
    let line = "";
    terminal.onInput.subscribe((text) => {
      line = text;
    })();
    return line;
  });

export const untilLineIs = (page: Page, line: string) => untilEqual(() => typedLine(page), line);

/** The popup's code is loaded on first use, and keys that are pressed before that open nothing. */
export const untilAutocompleteIsReady = (page: Page) =>
  page.waitForFunction(() => {
    const { all, shellIntegrationActivatedConnections: activated } = storeForUi.store.getState().terminals;
    return Object.values(all).every(({ connectionId }) => activated.includes(connectionId!));
  });

/** A home folder in which every shell starts quietly, with these files. */
export function makeHome(test: TestContext, files: Record<string, string> = {}): string {
  const home = temporaryFolder(test);
  const startUp = { ".zshrc": "bindkey -e", ".config/fish/config.fish": "set fish_greeting" };
  for (const [name, content] of Object.entries({ ...startUp, ...files })) {
    mkdirSync(dirname(join(home, name)), { recursive: true });
    writeFileSync(join(home, name), content);
  }
  // With this folder, fish starts no process that reads all manual pages and outlives the test.
  mkdirSync(join(home, ".local/share/fish/generated_completions"), { recursive: true });
  mkdirSync(join(home, ".cache/fish/generated_completions"), { recursive: true });
  return home;
}

/** Erases the line that is being typed. */
export async function abandonLine(page: Page): Promise<void> {
  await page.keyboard.press("Control+E");
  await page.keyboard.press("Control+U");
  await untilLineIs(page, "");
  await untilPopupIsClosed(page);
}

/** Opens a local shell in a tab of its own, and gives a function that closes it. */
export async function openLocalShell(page: Page, path: string): Promise<() => Promise<void>> {
  await page.evaluate(
    (path) => storeForUi.store.dispatch({ type: "SET_LOCAL_TERMINAL_PATH", payload: { path } }),
    path,
  );
  await page.waitForFunction((path) => storeForUi.store.getState().localTerminalPath.path === path, path);
  await page.keyboard.press("Control+L");
  await untilConnected(page);
  await untilTerminalHasFocus(page);
  return async () => {
    await closeTabByButton(tabOf(page, "Local Terminal"));
    await page.waitForFunction(() => Object.keys(storeForUi.store.getState().terminals.all).length === 0);
  };
}
