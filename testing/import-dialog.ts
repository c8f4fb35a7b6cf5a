import type { Locator, Page } from "playwright-core";

export const importDialog = (page: Page): Locator =>
  page.getByRole("dialog", { name: "Import", exact: true });

/** The face of the dialog that has this name, unless it is fading out. */
export const importFace = (page: Page, name: string): Locator =>
  importDialog(page).getByRole("form", { name, exact: true }).and(page.locator(":not([inert] *)"));

export const pressInFace = (page: Page, face: string, name: string): Promise<void> =>
  importFace(page, face).getByRole("button", { name, exact: true }).click();

/** Chooses an entry of the menu beside "New host". */
export async function chooseNewOnHostsScreen(page: Page, name: string): Promise<void> {
  await page.locator("main [data-testid=menu-button]:not([inert] *)").click();
  await page.getByRole("menuitem", { name, exact: true }).click();
}

export async function startImportFrom(page: Page, source: string): Promise<void> {
  await chooseNewOnHostsScreen(page, "Import");
  await pressInFace(page, "Import sources", source);
}
