import fs, { writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { watchFolder } from "./watch-folder.ts";

test("a save is noticed also when other programs have taken all of the system's watches", async (t) => {
  const folder = temporaryFolder(t);
  const seesSave = () =>
    new Promise<void>((resolve) => {
      const file = join(folder, "file");
      writeFileSync(file, "");
      const stop = watchFolder(folder, () => {
        if (fs.statSync(file).size === 0) return;
        stop();
        resolve();
      });
      t.after(stop);
      writeFileSync(file, "saved");
    });
  // Nothing else keeps the test running.
  const patience = setTimeout(() => {}, 10_000);
  await seesSave();
  t.mock.method(fs, "watch", () => {
    throw Object.assign(new Error("System limit for number of file watchers reached"), { code: "ENOSPC" });
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  await seesSave();
  clearTimeout(patience);
});
