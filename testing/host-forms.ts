import type { Locator, Page } from "playwright-core";
import { panel } from "./forms.ts";
import { card } from "./lists.ts";

/** The pencil on the card of a host or group. */
export const pencil = (page: Page, label: string): Locator =>
  card(page, label).locator("button[aria-label=Edit]");

/** Opens the panel of a host or group by its pencil. */
export async function editRecord(page: Page, label: string): Promise<void> {
  // Without the pointer: while the last panel slides away, the cards move out from under it and hide their pencils.
  await pencil(page, label).dispatchEvent("click");
  await panel(page).locator(`input[name=label][value="${label}"]`).waitFor();
}

export const sshSection = (page: Page): Locator => panel(page).getByRole("form", { name: "Ssh config form" });

/** The editor, picker or sub-form with this title. */
export const slidForm = (page: Page, title: string): Locator =>
  page.locator(`[data-right-slider] :is(form, [role=group])[aria-label="${title}"]`);

export async function saveSlidForm(page: Page, title: string): Promise<void> {
  await slidForm(page, title).getByRole("button", { name: "Save" }).click();
  await slidForm(page, title).waitFor({ state: "detached" });
}
