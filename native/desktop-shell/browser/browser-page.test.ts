import assert from "node:assert/strict";
import { test } from "node:test";
import { BrowserPage, type WindowState } from "./browser-page.ts";
import type { DebuggingPipe } from "./debugging-pipe.ts";

/** A window that changes its state as the browser's do. */
function openWindow(windowState: WindowState): BrowserPage {
  let isMaximized = windowState === "maximized";
  const change = (next: WindowState) => {
    const isCovered = windowState === "minimized" || windowState === "fullscreen";
    if (isCovered && next !== "normal") throw new Error("Restore it to normal state first.");
    if (!isCovered && next === "normal") isMaximized = false;
    if (next === "maximized") isMaximized = true;
    windowState = next === "normal" && isMaximized ? "maximized" : next;
  };
  const send = async (method: string, { bounds }: { bounds: { windowState: WindowState } }) =>
    method === "Browser.setWindowBounds" ? change(bounds.windowState) : { bounds: { windowState } };
  return new BrowserPage({ send } as unknown as DebuggingPipe, "target", "session");
}

test("a window comes back from full screen, or after it was minimised, as it was before", async () => {
  for (const before of ["normal", "maximized"] as const) {
    const page = openWindow(before);
    for (const state of ["fullscreen", "minimized", "fullscreen", "normal"] as const)
      await page.setState(state);
    assert.equal((await page.getPlace()).state, before);
  }
});
