import { join } from "node:path";
import { after } from "node:test";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "#native/desktop-shell/browser/find-browser.ts";
import { servePackedPage } from "../page/serve-kit-page.ts";
import type {} from "./kit-tests.tsx";
import type { SceneName } from "./scenes.tsx";

/** A crowded machine needs half a minute to draw every part at once. */
const PATIENCE_MS = 120_000;

/** The kit page in a real browser, for all tests of a file. They fail on any error or warning in it. */
export async function startKitPage() {
  const { address, close } = await servePackedPage(join(import.meta.dirname, "kit-tests.html"));
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ["--disable-quic"],
    timeout: PATIENCE_MS,
  });
  const complaints: string[] = [];
  after(async () => {
    await browser.close();
    await close();
    if (complaints.length > 0) throw new Error(complaints.join("\n"));
  });

  async function open(theme: "light" | "dark", section?: string): Promise<Page> {
    const page = await browser.newPage({ viewport: { width: 900, height: 900 } });
    page.setDefaultTimeout(PATIENCE_MS);
    page.on("pageerror", (error) => complaints.push(String(error)));
    page.on("console", (message) => {
      if (["error", "warning"].includes(message.type())) complaints.push(message.text());
    });
    await page.goto(`${address}?theme=${theme}${section ? `&section=${section}` : ""}`);
    await page.waitForSelector("section");
    return page;
  }

  let scenePage: Promise<Page> | undefined;

  /** Shows one scene alone; `takeEvents` returns what it has reported since the last call. */
  async function openScene(name: SceneName) {
    scenePage ??= open("light", "text");
    const page = await scenePage;
    await page.evaluate((scene) => kitTests.show(scene), name);
    return { page, takeEvents: () => page.evaluate(() => kitTests.takeEvents()) };
  }

  return { open, openScene };
}
