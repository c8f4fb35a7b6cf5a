/*
 * Runs a real build into a temporary folder and checks that this process's environment stays the
 * same.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { buildPages } from "./pages-folder.ts";

test("building the pages leaves the environment that local shells inherit as it is", async (t) => {
  // A value that was already "production" would hide a leak from the build.
  delete process.env.NODE_ENV;
  const before = { ...process.env };
  const folder = join(temporaryFolder(t), "pages");
  await buildPages(folder);
  assert.ok(existsSync(join(folder, "early-link.js")));
  assert.deepEqual({ ...process.env }, before);
});
