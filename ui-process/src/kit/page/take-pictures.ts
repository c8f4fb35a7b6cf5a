/*
 * Opens the page in a headless browser and saves a PNG of each section it finds, once for every
 * pairing of scale and theme. A scale gets a browser page of its own, while a theme is a new
 * navigation in that page. Loading drops the forced states together with the elements that had
 * them, so they are set again after every navigation and before the first picture.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { type CDPSession, chromium, type Page } from "playwright-core";
import { findBrowser } from "#native/desktop-shell/browser/find-browser.ts";

/** The pseudo-classes that the browser's debugging protocol can force on an element. */
const forcedStates = { hover: ["hover"], focus: ["focus", "focus-visible"], active: ["hover", "active"] };

interface Wanted {
  folder: string;
  /** Limits the pictures to this section. */
  section?: string;
}

/** Writes a picture of each section in light and dark, as seen at 100 and at 150 per cent. */
export async function takePictures(address: string, { folder, section }: Wanted): Promise<void> {
  await mkdir(folder, { recursive: true });
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ["--disable-quic"],
    ignoreDefaultArgs: ["--hide-scrollbars"],
  });
  try {
    // The scale is fixed when a page is created, so it is the outer loop. A section with the id
    // `menus` gives `menus-light.png` at 1 and `menus-light-150.png` at 1.5.
    for (const [scale, suffix] of [
      [1, ""],
      [1.5, "-150"],
    ] as const) {
      const page = await browser.newPage({ viewport: { width: 900, height: 800 }, deviceScaleFactor: scale });
      page.on("pageerror", (error) => console.error(error));
      page.on("console", (message) => {
        if (["error", "warning"].includes(message.type())) console.error(message.text());
      });
      for (const theme of ["light", "dark"]) {
        await page.goto(`${address}?theme=${theme}${section ? `&section=${section}` : ""}`);
        await page.waitForSelector("section");
        // Without this wait, a picture could show a fallback font.
        await page.evaluate(() => document.fonts.ready);
        await forceStates(page);
        for (const element of await page.locator("section").all()) {
          const { height } = (await element.boundingBox())!;
          // The viewport grows with the section but never falls below 800: a height of 1203.4
          // gives 1204, and one of 300 gives 800.
          await page.setViewportSize({ width: 900, height: Math.ceil(Math.max(height, 800)) });
          const id = await element.getAttribute("id");
          await element.screenshot({ path: join(folder, `${id}-${theme}${suffix}.png`) });
        }
      }
      await page.close();
    }
  } finally {
    await browser.close();
  }
}

async function forceStates(page: Page): Promise<void> {
  await page.evaluate(() => {
    for (const example of document.querySelectorAll<HTMLElement>("[data-forced]")) {
      const { forced } = example.dataset;
      // What can be hovered is the whole control; the focus is often on something inside it.
      const target =
        forced === "focus" ? example.querySelector("button, input, [tabindex]") : example.firstElementChild;
      target?.setAttribute("data-forced-state", forced!);
    }
  });
  // The session is left attached, because forced states last only as long as it does. The CSS
  // domain needs the DOM domain enabled first, and the node ids below are found from the root
  // requested here.
  const session = await page.context().newCDPSession(page);
  await session.send("DOM.enable");
  await session.send("CSS.enable");
  const { root } = await session.send("DOM.getDocument");
  for (const [state, forcedPseudoClasses] of Object.entries(forcedStates)) {
    const nodeIds = await findNodes(session, root.nodeId, `[data-forced-state="${state}"]`);
    for (const nodeId of nodeIds) await session.send("CSS.forcePseudoState", { nodeId, forcedPseudoClasses });
  }
}

async function findNodes(session: CDPSession, nodeId: number, selector: string): Promise<number[]> {
  return (await session.send("DOM.querySelectorAll", { nodeId, selector })).nodeIds;
}
