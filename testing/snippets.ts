import type { Locator, Page } from "playwright-core";

export const sidePanel = (page: Page): Locator => page.getByRole("complementary", { name: "Terminal tools" });

/** Opens the panel beside the terminal on screen, if it is closed, and chooses one of its screens. */
export async function openSidePanel(
  page: Page,
  screen: "Productivity" | "Snippets" | "History" | "Themes",
): Promise<void> {
  const isOpen = await page.evaluate(() => storeForUi.store.getState().sidepanel.visible);
  if (!isOpen) await page.keyboard.press("Control+.");
  await sidePanel(page).getByRole("tab", { name: screen }).click();
  await sidePanel(page).getByRole("tab", { name: screen, selected: true }).waitFor();
}

/** The row of a list of snippets or commands that shows this text. */
export const rowOf = (list: Locator, text: string | RegExp): Locator =>
  list.getByRole("listitem").filter({ hasText: text });

/** A row shows its buttons while it is pointed at. */
export async function pressInRow(row: Locator, name: string): Promise<void> {
  await row.hover();
  await row.getByRole("button", { name, exact: true }).click();
}

export async function showSnippets(page: Page): Promise<void> {
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await page.evaluate(() => storeForUi.store.dispatch({ type: "OPEN_TAB", payload: "/snippets" } as never));
  await page.getByRole("button", { name: "Shell History" }).and(page.locator(":not([inert] *)")).waitFor();
}

/** The stored snippets as "package/label: script → targets", sorted. */
export const storedSnippets = (page: Page): Promise<string[]> =>
  page.evaluate(() =>
    storeForUi.store
      .getState()
      .entities.snippets.map((snippet) => {
        const targets = snippet.targetHosts
          ?.map(({ label }) => label)
          .sort()
          .join(" ");
        const folder = snippet.package ? `${snippet.package.label}/` : "";
        return `${folder}${snippet.label}: ${snippet.script}${targets ? ` → ${targets}` : ""}`;
      })
      .sort(),
  );
