import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestPage } from "#testing/browser-page.ts";

test("a form that keeps its own state is saved, discarded and closed by the page's controller", async (t) => {
  const page = await openTestPage(t, new URL("own-state-forms.page.tsx", import.meta.url).pathname);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const input = page.locator("input");
  const shows = (address: string) => page.locator(`input[value="${address}"]`).waitFor();

  await press("first");
  await input.fill("a2");
  await press("second");
  await shows("b");
  assert.equal(await page.locator("output").innerText(), "a2 b");

  // The first attempt to leave shows the failure, and the second offers to discard.
  await input.fill("refused");
  await press("close");
  await page.getByRole("alert").waitFor();
  await press("close");
  await press("Discard changes");
  await input.waitFor({ state: "detached" });

  await press("second");
  await shows("b");
  // The record that is handed in may be older than the stored one.
  await press("first");
  await shows("a2");

  await input.fill("a3");
  await press("remove");
  await input.waitFor({ state: "detached" });
});
