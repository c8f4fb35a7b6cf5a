import type { TestContext } from "node:test";
import { type Browser, chromium, type Page } from "playwright-core";
import { SHELL_MODULE } from "#native/desktop-shell/page-contract.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import type { CollectedEnvironment } from "#shared/environment/environment.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { type ServedTerminalPage, serveTerminalPage } from "./serve-terminal-page.ts";

/** Generous, for a busy machine. */
const PATIENCE_MS = 60_000;

interface TestTerminals extends Pick<ServedTerminalPage, "received"> {
  page: Page;
  /** Links that the page has opened outside the program. */
  openedLinks: string[];
  /** Reports of the page's failures. */
  reports: string[];
}

interface Options {
  environment?: Partial<CollectedEnvironment>;
  /** Makes the page treat the browser's software renderer as a graphics card. */
  pretendGpu?: boolean;
  /** Returns the path of a file that is dropped on the page. */
  pathOfFile?: () => string;
}

/** Opens a page with terminals in a real browser; both end with the test. */
export async function openTerminalPage(test: TestContext, options: Options = {}): Promise<TestTerminals> {
  const { environment, pretendGpu = false, pathOfFile = () => "" } = options;
  const served = await serveTerminalPage(useTestEnvironment(test, environment));
  test.after(() => served.close());
  const openedLinks: string[] = [];
  served.modules[WINDOWS_MODULE] = {
    openExternalLink: ({ url }: { url: string }) => void openedLinks.push(url),
  };
  served.modules[SHELL_MODULE] = { pathOfFile };

  const browser: Browser = await chromium.launch({
    executablePath: "/usr/bin/chromium",
    args: ["--disable-quic"],
    timeout: PATIENCE_MS,
    ignoreDefaultArgs: ["--hide-scrollbars", ...(pretendGpu ? [] : ["--enable-unsafe-swiftshader"])],
  });
  test.after(() => browser.close());
  const context = await browser.newContext({ viewport: { width: 900, height: 600 } });
  context.setDefaultTimeout(PATIENCE_MS);
  const { origin } = new URL(served.address);
  await context.grantPermissions(["clipboard-read", "clipboard-write"], { origin });
  const page = await context.newPage();
  const reports: string[] = [];
  page.on("pageerror", (error) => reports.push(String(error)));
  if (pretendGpu) {
    await page.addInitScript(() => {
      const { getParameter } = WebGL2RenderingContext.prototype;
      const UNMASKED_RENDERER = 0x9246;
      WebGL2RenderingContext.prototype.getParameter = function (name) {
        return name === UNMASKED_RENDERER ? "A graphics card" : getParameter.call(this, name);
      };
    });
  }
  await page.goto(served.address);
  await page.waitForSelector("[data-ready]");
  return { page, received: served.received, openedLinks, reports };
}
