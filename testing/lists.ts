import type { TestContext } from "node:test";
import type { Locator, Page } from "playwright-core";
import { Host } from "#shared/records/host.ts";
import { saveRecord } from "./connection-flow.ts";
import { startProgram } from "./program.ts";

/** The grid of the screen that is shown. */
export const grid = (page: Page): Locator => page.locator("main [role=listbox]:not([inert] *)");

/** The card or row with this label. */
export const card = (page: Page, label: string): Locator =>
  grid(page)
    .getByRole("option")
    .filter({ has: page.getByTitle(label, { exact: true }) });

/** The labels of the entries that are drawn, in their order. */
export const drawnLabels = (page: Page, which = "[role=option]"): Promise<string[]> =>
  grid(page)
    .locator(which)
    .evaluateAll((cards) => cards.map((drawn) => drawn.querySelector("[title]")!.textContent));

export const selectedLabels = (page: Page) => drawnLabels(page, "[aria-selected=true]");

/** Walks through a list with the arrow keys, from its first entry to the one with this label. */
export async function walkTo(list: Locator, label: string): Promise<void> {
  const entry = list.getByRole("option").filter({ has: list.page().getByTitle(label, { exact: true }) });
  await entry.waitFor();
  while ((await entry.getAttribute("aria-selected")) !== "true") await list.press("ArrowDown");
}

export async function chooseInHeader(page: Page, menu: "Sort options" | "Change layout", choice: string) {
  await page.getByRole("button", { name: menu }).click();
  await page.getByRole("menuitemradio", { name: choice }).click();
  await page.getByRole("menu").waitFor({ state: "detached" });
}

/** The program with "Host 0" and so on, in groups of ten, stored for real. */
export async function startWithManyHosts(test: TestContext, count: number) {
  const preload = new URL("many-hosts.preload.ts", import.meta.url);
  const loader = `if (process.argv[1]?.endsWith("start-background.ts")) await import("${preload}")`;
  const program = await startProgram(test, {
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(loader)}` },
  });
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await saveRecord(page, "SAVE_HOST", { host: new Host({ address: `many:${count}` }) });
  await grid(page).waitFor();
  return { program, page };
}
