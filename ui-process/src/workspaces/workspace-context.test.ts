/*
 * Opens the page in a browser and compares its list items, in document order, with what the hooks
 * should give in each place.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestPage } from "#testing/browser-page.ts";

test("views know the workspace whose tab they are in", async (t) => {
  const page = await openTestPage(t, new URL("workspace-context.page.tsx", import.meta.url).pathname);
  assert.deepEqual(await page.locator("li").allTextContents(), [
    '{"isWorkspace":"no"}',
    '{"isWorkspace":"yes","workspaceTemplateID":"7"}',
    "7",
    "Invariant failed",
  ]);
});
