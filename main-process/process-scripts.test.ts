/*
 * Starts the whole program with bundles switched on, uses a terminal and then checks which scripts
 * its child processes run.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { startProgram } from "#testing/program.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";

test("bundled processes behave as they do from source", async (t) => {
  const program = await startProgram(t, { env: { VELLMAR_BUNDLES: "1" } });
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await page.keyboard.press("Control+L");
  await untilConnected(page);
  // The expected 42 does not occur in the command itself, so the shell has to have evaluated it.
  assert.equal(await runInTerminal(page, "echo $((6*7))"), "42");

  // `--ppid` lists only direct children, and `args=` prints their command lines without a header.
  const children = execFileSync("ps", ["--ppid", String(program.process.pid), "-o", "args="], {
    encoding: "utf8",
  });
  for (const name of ["start-background", "service-process"]) {
    assert.match(children, new RegExp(`dist/processes[\\w-]+/\\d+/\\S+/${name}\\.js`));
  }
});
