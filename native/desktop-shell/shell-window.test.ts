import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { BrowserPage } from "./browser/browser-page.ts";
import { ShellWindow } from "./shell-window.ts";

test("a window waits for the pages to be built, and then for a minute", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const building = Promise.withResolvers<void>();
  const opened = Promise.withResolvers<BrowserPage>();
  const build = t.mock.fn(() => building.promise);
  const window = new ShellWindow(3, opened.promise, build);
  let failure: Error | undefined;
  window.loaded.catch((error) => {
    failure = error;
  });
  await setImmediate();
  // The program's own start comes first.
  assert.equal(build.mock.callCount(), 0);

  opened.resolve({} as BrowserPage);
  await setImmediate();
  t.mock.timers.tick(600_000);
  await setImmediate();
  assert.equal(failure, undefined);

  building.resolve();
  await setImmediate();
  t.mock.timers.tick(60_000);
  await setImmediate();
  assert.match(failure!.message, /did not become ready/);
});

test("a window with a website is not waited for when the program quits", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const window = new ShellWindow(3, Promise.resolve({} as BrowserPage), async () => {});
  assert.equal(await Promise.race([window.mayClose(), setImmediate("waits")]), true);
});
