import type { Locator, Page } from "playwright-core";
import { walkTo } from "./lists.ts";

export type Side = "left" | "right";

export async function openSftpScreen(page: Page): Promise<void> {
  await page.getByRole("button", { name: "SFTP", exact: true }).click();
  await page.locator("#two-panel-mode").waitFor();
  // Lists of copies and edited files unfold. A press on a button that moves away before the release would be no click.
  await page.evaluate(() =>
    document.addEventListener("animationstart", ({ target }) => {
      if (target instanceof HTMLUListElement)
        for (const unfolding of target.getAnimations()) unfolding.finish();
    }),
  );
}

/** The steps that a user takes in one panel of the SFTP screen. */
export function sftpPanel(page: Page, side: Side) {
  const root = page.locator(`#sftp-container-${side}`);
  const grid = root.getByRole("grid", { name: "Files" });
  const row = (name: string) => grid.getByRole("row", { name, exact: true });
  const button = (name: string) => root.getByRole("button", { name, exact: true });
  /** Waits until the table is there, uncovered and not loading. */
  const untilIdle = () => root.locator(":scope > :not([inert]) [role=grid][aria-busy=false]").waitFor();
  const select = async (first: string, ...others: string[]) => {
    await row(first).click();
    for (const name of others) await row(name).click({ modifiers: ["Control"] });
  };

  const typePath = async (path: string) => {
    await untilIdle();
    await button("path").press("Enter");
    await root.getByRole("textbox", { name: "path" }).fill(path);
    await page.keyboard.press("Enter");
  };

  return {
    typePath,
    root,
    grid,
    row,
    button,
    untilIdle,
    select,
    /** The names of the rendered rows, from the top. */
    names: () => grid.locator("[data-index]").evaluateAll((rows) => rows.map((row) => row.ariaLabel)),

    /** Opens the chooser and picks a host, without waiting for the connection. */
    async choose(label: string, { byKeyboard = false } = {}) {
      await button("Select host").or(root.locator("header button").first()).click();
      const chooser = root.getByRole("region", { name: "Select Host" });
      if (label === "Local") await chooser.getByRole("button", { name: "Local" }).click();
      else if (byKeyboard) {
        await chooser.getByPlaceholder("Search").and(page.locator(":focus")).waitFor();
        await page.keyboard.press("ArrowDown");
        await walkTo(chooser.getByRole("listbox"), label);
        await page.keyboard.press("Enter");
      } else await chooser.getByText(label, { exact: true }).dblclick();
      await chooser.waitFor({ state: "detached" });
    },

    async goTo(path: string) {
      await typePath(path);
      await untilIdle();
    },

    /** Runs an entry of a row's context menu. */
    async act(name: string, action: string) {
      await row(name).click({ button: "right" });
      await page.getByRole("menuitem", { name: action, exact: true }).click();
    },

    async dragTo(target: { root: Locator }, first: string, ...others: string[]) {
      if (others.length > 0) await select(first, ...others);
      await row(first).hover();
      await page.mouse.down();
      const { x, y } = await centreOf(target.root);
      await page.mouse.move(x, y, { steps: 3 });
      await target.root.getByText("Drop files here").waitFor();
      await page.mouse.move(x + 1, y + 1, { steps: 2 });
      await page.mouse.up();
      // The drag library swallows clicks until a timer of 50 ms, which is set before this one, has run.
      await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 50)));
    },

    async dropFromDesktop(...files: string[]) {
      const browser = await page.context().newCDPSession(page);
      const drag = { ...(await centreOf(root)), data: { items: [], files, dragOperationsMask: 1 } };
      await browser.send("Input.dispatchDragEvent", { type: "dragEnter", ...drag });
      await browser.send("Input.dispatchDragEvent", { type: "dragOver", ...drag });
      await root.getByText("Drop files here").waitFor();
      await browser.send("Input.dispatchDragEvent", { type: "drop", ...drag });
      await browser.detach();
    },
  };
}

export type SftpPanelSteps = ReturnType<typeof sftpPanel>;

export const transferList = (page: Page) => page.getByRole("list", { name: "Transfers" });

/** Call this once a copy has begun, or it may see the moment before. */
export const untilCopiesEnd = (page: Page) =>
  page.locator("[aria-label=Transfers]").waitFor({ state: "detached" });

async function centreOf(element: Locator) {
  const { x, y, width, height } = (await element.boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}
