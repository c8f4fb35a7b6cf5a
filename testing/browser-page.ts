import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { chromium, type Page } from "playwright-core";
import { build } from "rolldown";
import { HeldServer } from "#native/desktop-shell/pages/held-server.ts";
import { PageServer } from "#native/desktop-shell/pages/page-server.ts";
import { temporaryFolder } from "./temporary-folder.ts";

type Test = Pick<TestContext, "after">;

/** Where Debian puts the browser. */
const browserPath = "/usr/bin/chromium";
/** Generous, for a busy machine. */
const PATIENCE_MS = 60_000;
const html = "<!doctype html><script type=module src=/script.js></script>";

/**
 * Opens a page in a real browser that has run the given module, for code that pages share. What the module
 * puts on `globalThis` can be called with `page.evaluate`.
 */
export async function openTestPage(test: Test, modulePath: string): Promise<Page> {
  const script = await buildScript(modulePath);
  const server = createServer((request, response) => {
    const isScript = request.url === "/script.js";
    response.setHeader("content-type", isScript ? "text/javascript" : "text/html");
    response.end(isScript ? script : html);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  test.after(() => server.close());
  const page = await openPage(test);
  await visit(page, `http://localhost:${(server.address() as AddressInfo).port}/`);
  return page;
}

/** As `openTestPage`, served as the program serves its pages, which can connect to its processes. */
export async function openServedPage(
  test: Test,
  modulePath: string,
): Promise<{ page: Page; pages: PageServer }> {
  const folder = temporaryFolder(test);
  writeFileSync(join(folder, "script.js"), await buildScript(modulePath));
  writeFileSync(join(folder, "page.html"), html);
  const pages = new PageServer(await HeldServer.listen(), async () => folder);
  test.after(() => pages.close());
  const page = await openPage(test);
  const { name, value } = pages.cookie as { name: string; value: string };
  await page.context().addCookies([{ name, value, url: pages.origin }]);
  await visit(page, `${pages.origin}/page.html`);
  return { page, pages };
}

async function buildScript(input: string): Promise<string> {
  const output = { codeSplitting: false };
  // The component library begins every module with a directive that means nothing in a page.
  const checks = { moduleLevelDirective: false };
  return (await build({ input, platform: "browser", write: false, checks, output })).output[0].code;
}

export async function openPage(test: Test): Promise<Page> {
  const browser = await chromium.launch({
    executablePath: browserPath,
    args: ["--disable-quic"],
    timeout: PATIENCE_MS,
  });
  test.after(() => browser.close());
  const page = await browser.newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  return page;
}

async function visit(page: Page, address: string): Promise<void> {
  const errors: Error[] = [];
  page.on("pageerror", (error) => errors.push(error));
  await page.goto(address);
  if (errors[0]) throw errors[0];
}
