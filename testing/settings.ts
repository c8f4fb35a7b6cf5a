import type { Page } from "playwright-core";
import { settingsWindowId } from "#shared/window-ids.ts";
import type { Program } from "./program.ts";

/** Opens the settings window on a page, as a link from the first window would. */
export async function openSettings(program: Program, path?: string): Promise<Page> {
  const first = await program.window(3);
  await first.waitForFunction(() => storeForUi.store.getState().authorized);
  await first.evaluate((payload) => storeForUi.store.dispatch({ type: "OPEN_SETTINGS", payload }), path);
  return program.window(settingsWindowId);
}

export const openSettingsTab = (settings: Page, name: string) =>
  settings.getByRole("navigation").getByRole("button", { name, exact: true }).click();

/** Opens a second primary window. */
export async function openSecondWindow(program: Program): Promise<Page> {
  await program.startAgain(["--new-window"]);
  return program.window(4);
}
