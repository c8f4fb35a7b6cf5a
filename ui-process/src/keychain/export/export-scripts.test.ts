import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { makeSoftwareSecurityKey } from "#testing/software-security-key.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  DEFAULT_EXPORT_SCRIPT,
  prepareAuthorizedKeys,
  prepareKeyExportScript,
  prepareMultikeyExportScript,
} from "./export-scripts.ts";

const target = { location: "~/my keys", filename: "authorized_keys" };
const [first, second, foreign] = [0, 1, 2].map(() => makeSoftwareSecurityKey().publicKey) as [
  string,
  string,
  string,
];
const hostile = `a"b'c $(touch ran) \`touch ran\` $1 $& \\ !x\n${foreign}`;
const harmless = hostile.replace("\n", " ");

/** Runs a script twice on a file that lacks its last line break, and returns the lines of the file. */
function runTwice(t: TestContext, shell: string, script: string): string[] {
  const home = temporaryFolder(t);
  const folder = join(home, "my keys");
  mkdirSync(folder);
  writeFileSync(join(folder, target.filename), "old line");
  for (const _ of [1, 2])
    execFileSync(shell, ["-c", script], { cwd: home, env: { HOME: home, PATH: process.env.PATH } });
  assert.ok(!existsSync(join(folder, "ran")) && !existsSync(join(home, "ran")));
  return readFileSync(join(folder, target.filename), "utf8").split("\n");
}

test("a key is added once, and its label neither runs nor begins a line", (t) => {
  const script = prepareKeyExportScript(DEFAULT_EXPORT_SCRIPT, target, {
    label: hostile,
    publicKey: first,
    signsWithoutTouch: true,
  });
  for (const shell of ["sh", "bash", "zsh"]) {
    assert.deepEqual(runTwice(t, shell, script), [
      "old line",
      `# ${harmless} Key by Vellmar`,
      `no-touch-required ${first}`,
      "",
    ]);
  }
});

test("a team's text has two lines for each valid key, and its script adds each once", (t) => {
  const device = (name: string, key?: string) => ({
    id: 1,
    user_id: 1,
    name,
    public_key: key ? { public_key: key, generated_at: "today" } : undefined,
  });
  const members = [
    { id: 1, email: "me@x", devices: [device("Laptop", first), device("Phone")] },
    {
      id: 2,
      email: "you@x",
      devices: [device(hostile, second), device("Two keys", `${second}\n${foreign}`)],
    },
  ];
  const lines = [
    "# Multikey by Vellmar from me@x from Laptop",
    `${first} Multikey by Vellmar from me@x today`,
    `# Multikey by Vellmar by you@x from ${harmless}`,
    `${second} Multikey by Vellmar from you@x today`,
  ];
  const text = prepareAuthorizedKeys(members, "me@x");
  assert.equal(text, lines.join("\n"));
  assert.equal(prepareAuthorizedKeys([], "me@x"), "");
  for (const shell of ["sh", "bash", "zsh"]) {
    assert.deepEqual(runTwice(t, shell, prepareMultikeyExportScript(target, text)), [
      "old line",
      ...lines,
      "",
    ]);
  }
});
