import assert from "node:assert/strict";
import { test } from "node:test";
import { startProgram } from "#testing/program.ts";

test("starts", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  console.log(await page.evaluate("store.getState().authorized"), page.url());
  await program.quit();
  assert.equal(program.process.exitCode, 0);
});
