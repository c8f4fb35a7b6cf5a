import type { Page } from "playwright-core";
import { card } from "./lists.ts";
import { nextFrames, pointAt } from "./tab-bar.ts";

export const hostSearch = (page: Page) => page.getByRole("searchbox", { name: "Find a host or connect" });

/** A new profile's first screen comes late and takes the focus. A test that moves the focus itself waits for that. */
export const untilFirstScreen = (page: Page) =>
  page.waitForFunction(() => document.activeElement?.matches('[placeholder="Type IP or Hostname"]'));

export async function showHosts(page: Page): Promise<void> {
  await page.evaluate(() => storeForUi.store.dispatch({ type: "OPEN_TAB", payload: "/hosts" } as never));
  await hostSearch(page).and(page.locator(":not([inert] *)")).waitFor();
}

/** Opens the menu of a card, and follows the names down through its sub-menus. */
export async function chooseInCardMenu(page: Page, label: string, ...names: string[]): Promise<void> {
  await card(page, label).click({ button: "right" });
  for (const name of names) await page.getByRole("menuitem").getByText(name, { exact: true }).click();
}

/** The entries of a card's menu; a disabled one is in brackets. */
export async function cardMenuEntries(page: Page, label: string): Promise<string[]> {
  await card(page, label).click({ button: "right" });
  await page.getByRole("menu").waitFor();
  const entries = await page.getByRole("menuitem").evaluateAll((items) =>
    items.map((item) => {
      const name = document.createTreeWalker(item, NodeFilter.SHOW_TEXT).nextNode()?.textContent;
      return item.ariaDisabled === "true" ? `(${name})` : name!;
    }),
  );
  await page.keyboard.press("Escape");
  return entries;
}

/** Presses a card and moves it over another one; the button stays down. Resolves to whether a drag has begun. */
export async function dragCard(page: Page, label: string, targetLabel: string): Promise<boolean> {
  const { x, y } = (await card(page, label).boundingBox())!;
  await page.mouse.move(x + 80, y + 30);
  await page.mouse.down();
  await page.mouse.move(x + 100, y + 30, { steps: 3 });
  await nextFrames(page);
  await pointAt(card(page, targetLabel));
  await nextFrames(page);
  return (await page.locator("[data-dragged]").count()) > 0;
}

export async function dropCard(page: Page): Promise<void> {
  await page.mouse.up();
  await page.locator("[data-dragged]").waitFor({ state: "detached" });
  // The drag library swallows clicks for 50 ms after a drag; a timer set later fires after its own.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 50)));
}
