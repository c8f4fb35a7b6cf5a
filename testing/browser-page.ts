import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { TestContext } from "node:test";
import { chromium, type Page } from "playwright-core";
import { build } from "rolldown";

/** Where Debian puts the browser. */
const browserPath = "/usr/bin/chromium";

/**
 * Opens a page in a real browser that has run the given module, for code that pages share. What the module
 * puts on `globalThis` can be called with `page.evaluate`.
 */
export async function openTestPage(test: TestContext, modulePath: string): Promise<Page> {
  const { output } = await build({
    input: modulePath,
    platform: "browser",
    write: false,
    output: { codeSplitting: false },
  });
  const server = createServer((request, response) => {
    const isScript = request.url === "/script.js";
    response.setHeader("content-type", isScript ? "text/javascript" : "text/html");
    response.end(isScript ? output[0].code : "<!doctype html><script type=module src=/script.js></script>");
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  test.after(() => server.close());

  const browser = await chromium.launch({ executablePath: browserPath, args: ["--disable-quic"] });
  test.after(() => browser.close());
  const page = await browser.newPage();
  const errors: Error[] = [];
  page.on("pageerror", (error) => errors.push(error));
  await page.goto(`http://localhost:${(server.address() as AddressInfo).port}/`);
  if (errors[0]) throw errors[0];
  return page;
}
