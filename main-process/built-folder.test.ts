import assert from "node:assert/strict";
import fs, { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { getBuiltFolder, root } from "./built-folder.ts";

test("a build that belongs to another user is used as it is", async (t) => {
  const name = `test-${process.pid}-other`;
  t.after(() => rmSync(join(root, "dist", name), { recursive: true }));
  t.mock.method(fs, "utimesSync", () => {
    throw Object.assign(new Error("operation not permitted"), { code: "EPERM" });
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const build = async (folder: string) => mkdirSync(folder);
  assert.ok(existsSync(await getBuiltFolder({ name, sources: ["package.json"], build })));
});

test("whoever may not write to the program's folder builds in their own data folder", async (t) => {
  const name = `test-${process.pid}-own`;
  const shared = join(root, "dist", name);
  t.after(() => rmSync(shared, { recursive: true }));
  const dataFolder = temporaryFolder(t);
  const { VELLMAR_USER_DATA_DIR } = process.env;
  process.env.VELLMAR_USER_DATA_DIR = dataFolder;
  t.mock.method(fs, "accessSync", (path: string) => {
    if (path.startsWith(shared)) throw Object.assign(new Error("permission denied"), { code: "EACCES" });
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
    if (VELLMAR_USER_DATA_DIR === undefined) delete process.env.VELLMAR_USER_DATA_DIR;
  });
  const build = t.mock.fn(async (folder: string) => mkdirSync(folder));
  const options = { name, sources: ["package.json"], build };
  const folder = await getBuiltFolder(options);
  assert.ok(folder.startsWith(dataFolder));
  assert.equal(await getBuiltFolder(options), folder);
  assert.equal(build.mock.callCount(), 1);
  const tied = getBuiltFolder({ ...options, isTiedToPlace: true });
  t.after(() => rmSync(shared + root.replaceAll(/\W+/g, "-"), { recursive: true }));
  await assert.rejects(tied, /permission denied/);
});

test("of two instances that begin to build in the same moment, the slower one uses the other's build", async (t) => {
  const name = `test-${process.pid}`;
  const builds = join(root, "dist", name);
  t.after(() => rmSync(builds, { recursive: true }));
  const now = Date.now();
  t.mock.method(Date, "now", () => now);
  const write = (folder: string, builder: string) => {
    mkdirSync(folder);
    writeFileSync(join(folder, "builder"), builder);
  };
  let unfinished = "";
  const build = async (folder: string) => {
    unfinished = folder;
    write(folder, "slower");
    write(join(builds, String(now)), "faster");
  };
  const folder = await getBuiltFolder({ name, sources: ["package.json"], build });
  assert.equal(readFileSync(join(folder, "builder"), "utf8"), "faster");
  assert.ok(!existsSync(unfinished));
});
