import assert from "node:assert/strict";
import test from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { type FileEntry, makeDriveEntry } from "#shared/files/file-entry.ts";
import type { FileSession } from "#shared/files/file-session.ts";
import { FolderBrowser } from "./folder-browser.ts";

test("a folder is shown before a dead network drive has let the list of drives come", async () => {
  const drives = Promise.withResolvers<FileEntry[]>();
  const session = {
    currentPath: "C:/Users",
    changeDirectory: async () => [],
    getLogicalDiskList: () => drives.promise,
  } as unknown as FileSession;
  const opening = FolderBrowser.open({ files: {} as never, session, onError: assert.ifError });
  const browser = await Promise.race([opening, nextTurn()]);
  assert.equal(browser?.state.get().path, "C:/Users");
  const found = [makeDriveEntry("C:")];
  drives.resolve(found);
  await nextTurn();
  assert.deepEqual(browser.state.get().logicalDiskList, found);
});
