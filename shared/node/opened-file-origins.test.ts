import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { temporaryName } from "../temporary-name.ts";
import {
  findOpenedFiles,
  localVersionOf,
  removeOpenedFile,
  removeSentFiles,
  saveOrigin,
} from "./opened-file-origins.ts";

test("of opened files, only what exists nowhere else outlasts the program", (t) => {
  const folder = temporaryFolder(t);
  const ofHost = { hostName: "", remotePath: "", remoteVersion: "", remoteMode: 0o600 };
  for (const name of ["sent", "edited", "beside"]) {
    const path = join(folder, name);
    writeTree(path, { file: "" });
    saveOrigin(path, { ...ofHost, filename: "file", sentVersion: localVersionOf(join(path, "file")) });
  }
  writeTree(folder, {
    "edited/file": "edited",
    "beside/file.odt": "in another format",
    [`cut off/${temporaryName()}`]: "a part",
  });
  const found = findOpenedFiles(folder).map(({ tempDirectoryPath, isUnsent, hasOthersBeside }) => [
    tempDirectoryPath.slice(folder.length + 1),
    isUnsent,
    hasOthersBeside,
  ]);
  assert.deepEqual(found.sort(), [
    ["beside", false, true],
    ["edited", true, false],
    ["sent", false, false],
  ]);

  // As a hostile server can name its file.
  removeOpenedFile(join(folder, "beside"), "../edited/file");
  const left = () => Object.keys(readTree(folder)).filter((path) => !path.endsWith(".json"));
  removeSentFiles(folder);
  assert.deepEqual(left().sort(), ["beside/file.odt", "edited/file", "sent"]);
  // An application that still had the file open can save it until then.
  removeSentFiles(folder);
  assert.deepEqual(left().sort(), ["beside/file.odt", "edited/file"]);
});
