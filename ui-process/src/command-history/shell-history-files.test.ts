import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { getHistoryCommand, parseShellHistory } from "./shell-history-files.ts";

const fishFile = ".local/share/fish/fish_history";
const numbered = (count: number) => Array.from({ length: count }, (_, at) => `echo ${at}`);

const cases: [title: string, shell: string, file: string, content: string, read: string[]][] = [
  [
    "the most used come first, then the newest",
    "bash",
    ".bash_history",
    "a\nb\na\nc\n",
    ["2 a", "1 c", "1 b"],
  ],
  [
    "what must not be kept or typed is left out",
    "bash",
    ".bash_history",
    ` secret\n\n#1700000000\nls \x1b[2J\n${"x".repeat(4097)}\nls\n`,
    ["1 ls"],
  ],
  [
    "only the last thousand entries count",
    "bash",
    ".bash_history",
    numbered(1005).join("\n"),
    numbered(1005)
      .slice(5)
      .reverse()
      .map((script) => `1 ${script}`),
  ],
  ["zsh's other usual file is found", "zsh", ".histfile", ": 1:0;a; b\nc\n", ["1 c", "1 a; b"]],
  [
    "fish's escapes are undone",
    "fish",
    fishFile,
    "- cmd: printf 'a\\\\n'\\nls\n  when: 1\n  paths:\n    - a\n",
    ["1 printf 'a\\n'\nls"],
  ],
  ["a missing file is an empty history", "zsh", "other", "", []],
];

for (const [title, shell, file, content, read] of cases) {
  test(`history of ${shell}: ${title}`, (t) => {
    const HOME = temporaryFolder(t);
    mkdirSync(dirname(join(HOME, file)), { recursive: true });
    writeFileSync(join(HOME, file), content);
    const command = `printf 'a greeting'; ${getHistoryCommand(shell)}`;
    const output = execFileSync(shell, ["-c", command], {
      env: { HOME, PATH: process.env.PATH },
      encoding: "utf8",
    });
    assert.deepEqual(
      parseShellHistory(shell, output).map(({ rating, script }) => `${rating} ${script}`),
      read,
    );
  });
}

test("the name that a host gives for its shell picks no command by accident", () => {
  for (const shell of ["tcsh", "constructor"]) assert.equal(getHistoryCommand(shell), undefined);
});
