import type { TestContext } from "node:test";
import { fileURLToPath } from "node:url";
import { chromium, type Page } from "playwright-core";
import { serveKitPage } from "../page/serve-kit-page.ts";

export interface KitPage {
  /** Shows a section, or the whole page, in a theme; fails the test on the first error or warning. */
  open(theme: "light" | "dark", section?: string): Promise<Page>;
}

/** The kit page in a real browser, for one test file. */
export async function startKitPage(test: TestContext): Promise<KitPage> {
  const { address, server } = await serveKitPage();
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--disable-quic"] });
  const complaints: string[] = [];
  test.after(async () => {
    await browser.close();
    await server.close();
    if (complaints.length > 0) throw new Error(complaints.join("\n"));
  });

  return {
    async open(theme, section) {
      const page = await browser.newPage({ viewport: { width: 900, height: 900 } });
      page.on("pageerror", (error) => complaints.push(String(error)));
      page.on("console", (message) => {
        if (["error", "warning"].includes(message.type())) complaints.push(message.text());
      });
      await page.goto(`${address}?theme=${theme}${section ? `&section=${section}` : ""}`);
      await page.waitForSelector("section");
      return page;
    },
  };
}

/** Where the page has a module from, so that a test can import the very one that the page runs. */
export const addressOf = (module: string) => `/@fs${fileURLToPath(new URL(module, import.meta.url))}`;
