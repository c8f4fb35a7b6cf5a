import assert from "node:assert/strict";
import { basename, join } from "node:path";
import { test } from "node:test";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { temporaryName } from "../temporary-name.ts";
import { findUnsentFiles, localVersionOf, removeObsoleteFiles, saveOrigin } from "./opened-file-origins.ts";

const origin = {
  hostName: "",
  remotePath: "",
  remoteVersion: "",
  remoteMode: 0o600,
};

test("what a user has saved beside an opened file stays, also if it is hidden, and what editors leave goes", (t) => {
  const residue = [
    ".#.env",
    ".~lock..env#",
    "._.env",
    ".DS_Store",
    ".goutputstream-X2C4Z1",
    "..env.swp",
    "..env.swo",
    "..env.kate-swp",
    ".env~",
    temporaryName(),
  ];
  const saved = [".env.production", ".gitignore", "env"];
  const folder = temporaryFolder(t);
  const open = (name: string, filename: string, beside: string[]) => {
    writeTree(folder, Object.fromEntries([filename, ...beside].map((file) => [`${name}/${file}`, ""])));
    const sentVersion = localVersionOf(join(folder, name, filename));
    saveOrigin(join(folder, name), { ...origin, filename, sentVersion });
  };
  // The first one cannot be removed, as on Windows while an application holds it.
  open("1", "held/file", ["saved"]);
  saveOrigin(join(folder, "1"), {
    ...origin,
    filename: "held",
    sentVersion: localVersionOf(join(folder, "1/held")),
  });
  open("2", ".env", residue);
  open("3", ".env", [...residue, ...saved]);
  const unsent = findUnsentFiles(folder).map((file) => [
    basename(file.tempDirectoryPath),
    file.unsent.sort(),
  ]);
  assert.deepEqual(Object.fromEntries(unsent), { 1: ["saved"], 3: saved });
  removeObsoleteFiles(folder);
  const left = Object.keys(readTree(folder));
  assert.deepEqual(
    left.filter((path) => path.startsWith("2")),
    ["2", "2.json"],
  );
  assert.ok(saved.every((name) => left.includes(`3/${name}`)) && !left.includes("3/.env"));
});
