import { after } from "node:test";
import { fileURLToPath } from "node:url";
import { chromium, type Page } from "playwright-core";
import { serveKitPage } from "../page/serve-kit-page.ts";

/** Where the page has a module from, so that a test can import the very one that the page runs. */
export const addressOf = (module: string) => `/@fs${fileURLToPath(new URL(module, import.meta.url))}`;

/** The kit page in a real browser, for all tests of a file. They fail on any error or warning in it. */
export async function startKitPage() {
  const { address, server } = await serveKitPage();
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--disable-quic"] });
  const complaints: string[] = [];
  after(async () => {
    await browser.close();
    await server.close();
    if (complaints.length > 0) throw new Error(complaints.join("\n"));
  });

  async function open(theme: "light" | "dark", section?: string): Promise<Page> {
    const page = await browser.newPage({ viewport: { width: 900, height: 900 } });
    page.on("pageerror", (error) => complaints.push(String(error)));
    page.on("console", (message) => {
      if (["error", "warning"].includes(message.type())) complaints.push(message.text());
    });
    await page.goto(`${address}?theme=${theme}${section ? `&section=${section}` : ""}`);
    await page.waitForSelector("section");
    return page;
  }

  let scenePage: Promise<Page> | undefined;

  /** Shows one of the scenes alone; `takeEvents` gives what it has reported since the last time. */
  async function openScene(name: string) {
    scenePage ??= open("light", "text");
    const page = await scenePage;
    const scenes = addressOf("./scenes.tsx");
    await page.evaluate(async ([module, scene]) => (await import(module)).show(scene), [
      scenes,
      name,
    ] as const);
    const takeEvents = () => page.evaluate(async (module) => (await import(module)).takeEvents(), scenes);
    return { page, takeEvents };
  }

  return { open, openScene };
}
