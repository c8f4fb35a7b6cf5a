import assert from "node:assert/strict";
import { setTimeout } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import type { Locator, Page } from "playwright-core";
import { untilConnected, untilTerminalSays, untilUserIsKnown } from "./terminal-tabs.ts";

/** The window's own tabs in the strip, in their order. */
export const tabsOf = (page: Page): Locator => page.getByRole("list", { name: "Tabs" }).getByRole("listitem");

export const tabOf = (page: Page, title: string): Locator =>
  page.getByRole("list", { name: "Tabs" }).getByRole("listitem", { name: title, exact: true });

/** The panes of the split view on screen. */
export const panesOf = (page: Page): Locator => page.locator("[data-pane]").filter({ visible: true });

export const paneOf = (page: Page, title: string): Locator =>
  page.getByRole("region", { name: title, exact: true }).filter({ visible: true });

export const closeTabByButton = (tab: Locator) => tab.getByRole("button", { name: "close-tab" }).click();

/** Waits until the strip shows exactly these tabs. */
export const untilTabsAre = (page: Page, titles: string[]) => untilLabelsAre(tabsOf(page), titles);

/** Waits until the elements have exactly these accessible names. */
export const untilLabelsAre = (elements: Locator, labels: string[]) =>
  untilEqual(
    () => elements.evaluateAll((all) => all.filter((each) => each.ariaLabel).map((each) => each.ariaLabel)),
    labels,
  );

/** Waits for something that sends no event, and reports the difference if it never comes. */
export async function untilEqual<Value>(read: () => Value | Promise<Value>, wanted: Value): Promise<void> {
  const end = Date.now() + 60_000;
  while (Date.now() < end) {
    if (isDeepStrictEqual(await read(), wanted)) return;
    await setTimeout(30);
  }
  assert.deepEqual(await read(), wanted);
}

export async function chooseInTabMenu(tab: Locator, name: string): Promise<void> {
  await tab.click({ button: "right" });
  await tab.page().getByRole("menuitem", { name, exact: true }).click();
}

export async function renameTab(tab: Locator, title: string): Promise<void> {
  await chooseInTabMenu(tab, "Rename");
  const editor = tab.page().getByRole("textbox", { name: "Title" });
  await editor.fill(title);
  await editor.press("Enter");
  await editor.waitFor({ state: "detached" });
}

/** Opens a local shell for each title, in tabs of these titles. */
export async function openShells(page: Page, ...titles: string[]): Promise<void> {
  await untilUserIsKnown(page);
  for (const title of titles) {
    await page.keyboard.press("Control+L");
    await tabOf(page, "Local Terminal").locator("[aria-current]").waitFor();
    await untilConnected(page);
    await renameTab(tabOf(page, "Local Terminal"), title);
  }
}

/** Where in an element the pointer aims, as shares of its width and height. */
const aims = {
  left: [0.03, 0.5],
  right: [0.97, 0.5],
  top: [0.5, 0.03],
  bottom: [0.5, 0.97],
  middle: [0.5, 0.5],
} as const;
export type Aim = keyof typeof aims;

export async function pointAt(element: Locator, aim: Aim = "middle"): Promise<void> {
  const { x, y, width, height } = (await element.boundingBox())!;
  const [across, down] = aims[aim];
  await element.page().mouse.move(x + width * across, y + height * down, { steps: 3 });
}

/** Presses a tab, a listed terminal or a pane's title, and moves until the drag has begun. */
export async function pickUp(handle: Locator): Promise<void> {
  const page = handle.page();
  await handle.scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await handle.boundingBox())!;
  const start = { x: x + Math.min(width - 4, 40), y: y + height / 2 };
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  await page.mouse.move(start.x + 8, start.y, { steps: 2 });
  await page.locator("[data-drag-preview]").waitFor();
}

export const activeDropArea = (page: Page): Locator => page.locator("[data-drop-indicator=active]");

/** Lets the page draw what the last pointer move has changed. */
export const nextFrames = (page: Page) =>
  page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));

/** Moves what was picked up onto a target, and lets go. */
export async function dropOn(target: Locator, aim: Aim = "middle"): Promise<void> {
  const page = target.page();
  // Twice: panes move when the dragged one collapses, and tabs when a draft comes.
  for (let round = 0; round < 2; round++) {
    await pointAt(target, aim);
    await nextFrames(page);
  }
  await release(page);
}

/** Lets go over an item of the same list once it has stepped aside: on a busy machine the drag lags behind the pointer. */
export async function dropInPlaceOf(item: Locator): Promise<void> {
  await pointAt(item);
  await untilEqual(() => item.evaluate(({ style }) => /[1-9]/.test(style.transform)), true);
  await release(item.page());
}

export async function release(page: Page): Promise<void> {
  await page.mouse.up();
  await page.locator("[data-drag-preview]").waitFor({ state: "detached" });
  // The drag library swallows clicks for 50 ms after a drag; a timer set later fires after its own.
  await page.evaluate(() => new Promise((resolve) => window.setTimeout(resolve, 50)));
}

/** Drags a tab onto a side of a pane, or of the lone terminal on screen. */
export async function splitWith(
  page: Page,
  title: string,
  side: Aim,
  target = page.getByRole("main"),
): Promise<void> {
  await pickUp(tabOf(page, title));
  await dropOn(target, side);
  await paneOf(page, title).waitFor();
}

/** Waits until the terminal of this title has the keyboard, and is the active one. */
export const untilFocused = (page: Page, title: string) =>
  page.waitForFunction((title) => {
    const terminal = Object.values(storeForUi.store.getState().terminals.all).find(
      (each) => each.title === title,
    );
    const textarea = terminal && singletonsForUi.mediatorPool.find(terminal.id)?.terminalApi.textareaElement;
    return terminal?.isActive && textarea === document.activeElement;
  }, title);

/** Clicks into a pane, and gives what a command prints there. */
export async function runInPane(page: Page, title: string, command: string): Promise<string> {
  await paneOf(page, title).click();
  await untilFocused(page, title);
  return runOnce(page, command);
}

let runCount = 0;

/** Like `runInTerminal`, for a terminal that may still show the answer to an earlier command. */
export async function runOnce(page: Page, command: string): Promise<string> {
  const mark = `run${++runCount}`;
  await page.keyboard.type(`echo ${mark}=$(${command})=end\n`);
  const answer = new RegExp(`${mark}=([^$\\n]*)=end`);
  return answer.exec(await untilTerminalSays(page, answer))![1]!;
}

/** The scrollback and screen of the terminal of this title, as text with colours. */
export const serializedTerminal = (page: Page, title: string): Promise<string> =>
  page.evaluate((title) => {
    const terminal = Object.values(storeForUi.store.getState().terminals.all).find(
      (each) => each.title === title,
    );
    return singletonsForUi.mediatorPool.find(terminal!.id)!.terminalApi.serialize();
  }, title);

/** The panes of the only workspace, as in "h(a v(b c))" for a beside b above c. */
export const layoutOf = (page: Page): Promise<string> =>
  page.evaluate(() => {
    const { terminals, workspaces } = storeForUi.store.getState();
    const [workspace] = Object.values(workspaces.all);
    const describe = (node: NonNullable<typeof workspace>["layout"]): string =>
      node.children.length > 0
        ? `${node.layout[0]}(${node.children.map(describe).join(" ")})`
        : `${terminals.all[node.id]?.title}`;
    return workspace ? describe(workspace.layout) : "";
  });

export const untilLayoutIs = (page: Page, layout: string) => untilEqual(() => layoutOf(page), layout);

/** Presses a gutter and moves it sideways; the button stays down. */
export async function moveGutter(gutter: Locator, distance: number): Promise<void> {
  const { mouse } = gutter.page();
  const { x, y, width, height } = (await gutter.boundingBox())!;
  await mouse.move(x + width / 2, y + height / 4);
  await mouse.down();
  await mouse.move(x + width / 2 + distance, y + height / 4, { steps: 4 });
  await nextFrames(gutter.page());
}
