/*
 * Checks the way from a typed line to its suggestions, one stage after another: splitting into
 * words, giving each word a role, then deriving the strategy and searching its candidates. Most
 * tests run on the real completion data, read from disk through one shared loader, so their
 * expectations depend on what those specs contain. Only the last test feeds the loader made-up
 * files, to control when a read fails.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { getCompletionFolder } from "../../../../main-process/completion-data/completion-folder.ts";
import { aliasesOf } from "../suggestions/suggestion.ts";
import { SuggestionsDb } from "../suggestions/suggestions-db.ts";
import { splitCommandLine } from "./shell-words.ts";
import { createSpecLoader } from "./spec-loader.ts";
import { deriveStrategy, specKinds } from "./strategy.ts";
import { parseCommandWithSpecs } from "./walker.ts";

const folder = await getCompletionFolder();
const { loadSpec, loadNames } = createSpecLoader(async (path) =>
  JSON.parse(await readFile(join(folder, path), "utf8")),
);

test("about 700 commands are known", async () => {
  assert.ok((await loadNames())!.length > 700);
});

test("the last command of a line is split as a shell would split it", () => {
  // `start` counts characters of the raw line, quotes included: in the third case "g" begins at
  // 23, although the word before it has shrunk to ten characters. In "2>&1" the "1" is the target
  // of the redirection and vanishes with it, while the "2" of "file2>out" belongs to the word.
  const cases: [line: string, words: string[], last: string, start: number][] = [
    ["", [], "", 0],
    ["git  commit ", ["git", "commit"], "", 12],
    [`echo 'a b'"c \\" d"e\\ f g`, ["echo", 'a bc " de f'], "g", 23],
    [`cat "my fi`, ["cat"], "my fi", 4],
    ["cat 'a | b", ["cat"], "a | b", 4],
    ["cat half\\", ["cat"], "half", 4],
    ["a | b; c && d || git ch", ["git"], "ch", 21],
    ["make 2>&1 >log -", ["make"], "-", 15],
    ["cat file2>out x", ["cat", "file2"], "x", 14],
  ];
  for (const [line, words, content, start] of cases) {
    const split = splitCommandLine(line);
    assert.deepEqual(
      [split.words.map((word) => word.content), split.last],
      [words, { content, start }],
      line,
    );
  }
});

test("each word gets its role", async () => {
  // The number after a colon is the node's `index`. In "cat --nonsense file" the unknown word uses
  // up position 0, so the file gets 1. The roles in the last case stop after "sudo", because a
  // nested command without a spec yields no nodes.
  const cases = {
    "git commit -m msg file": "command command option option-argument:0 argument:0",
    "git commit -am msg": "command command option option-argument:0",
    "git commit --message=msg file": "command command option argument:0",
    "cat -- -n": "command option argument:0",
    "cat --nonsense file": "command unknown argument:1",
    "git commit --gpg-sign -a": "command command option option",
    "sudo -u ann ls -l": "command option option-argument:0 command option",
    "sudo no-such-command -l": "command",
  };
  for (const [line, roles] of Object.entries(cases)) {
    // The added blank finishes the last word, which would otherwise be in `last` and missing from
    // `words`.
    const nodes = await parseCommandWithSpecs(splitCommandLine(`${line} `).words, loadSpec);
    assert.equal(
      nodes?.map((node) => node.type + ("index" in node ? `:${node.index}` : "")).join(" "),
      roles,
      line,
    );
  }
});

interface Expected {
  /** Names that are offered; an empty list if no row is. */
  rows?: string[];
  /**
   * Names that must not be offered; other rows may appear unnoticed.
   */
  lacks?: string[];
  /** The folder that is listed, and what of it is offered. */
  paths?: [folder: string, kinds: "all" | "folders"];
}

test("a typed line gets the rows that fit its last word", async () => {
  // A few cases differ by one detail: "-m" needs an argument, so no letter may be joined to it,
  // while "-l" grows to "-la". A quoted "~/" is an ordinary folder name and gets "./" in front,
  // unlike the unquoted one.
  const cases: Record<string, Expected> = {
    gi: { rows: [] },
    "git ch": { rows: ["checkout", "cherry-pick"], lacks: ["commit"] },
    "git CH": { rows: [] },
    "git checkout": { rows: [] },
    "git commit -m x -": { rows: ["--amend", "-a"], lacks: ["checkout"] },
    "git commit -m ": { rows: [] },
    "git commit -m": { lacks: ["-ma"] },
    "git commit --cleanup ": { rows: ["strip", "verbatim"], lacks: ["--amend"] },
    "git commit -m 'fix -": { rows: [] },
    "git commit -m 'a | b' --am": { rows: ["--amend"] },
    "sudo ls -l": { rows: ["-la", "-lh"], lacks: ["-ll", "--color", "-a"] },
    "sudo ls -la": { rows: ["-lah"], lacks: ["-laa", "-lal"] },
    "git commit --gpg-sign -": { rows: ["-a"] },
    "tar -x": { lacks: ["-xz", "-xv"] },
    "tar -x --keep-": { rows: ["--keep-old-files"] },
    "cat -- -": { rows: [] },
    "cat -- ": { rows: [], paths: ["", "all"] },
    "cat x | grep --inv": { rows: ["--invert-match"] },
    "make && git sta": { rows: ["status", "stash"] },
    'cat "my dir/no': { paths: ["my dir/", "all"] },
    "cat ~/a": { paths: ["~/", "all"] },
    "cat '~/a": { paths: ["./~/", "all"] },
    "cd /us": { paths: ["/", "folders"] },
    "python ": { paths: ["", "all"] },
    "./ru": { paths: ["./", "all"] },
    "git log > ou": { rows: [], paths: ["", "all"] },
    "no-such-command sr": { rows: [], paths: ["", "all"] },
    "sudo no-such-command sr": { rows: [], paths: ["", "all"] },
    "../../etc/passwd x": { rows: [], paths: ["", "all"] },
  };
  for (const [line, { rows, lacks = [], paths }] of Object.entries(cases)) {
    const strategy = await deriveStrategy(line, loadSpec);
    const db = new SuggestionsDb().sortIn(specKinds, strategy.suggestions);
    // Each row counts under all its aliases, so a case may name an option by its short or its long
    // form.
    const names = db.search(strategy, { include: strategy.queryFor }).flatMap(({ item }) => aliasesOf(item));
    // An empty `rows` demands that nothing is found, whereas a missing one checks nothing here. A
    // filled one only has to be contained in the result.
    if (rows?.length === 0) assert.deepEqual(names, [], line);
    assert.deepEqual(rows?.filter((name) => !names.includes(name)) ?? [], [], `missing after ${line}`);
    assert.deepEqual(
      lacks.filter((name) => names.includes(name)),
      [],
      `offered after ${line}`,
    );
    const { typedFolder, queryFor } = strategy;
    // A case without `paths` expects undefined, and so also proves that no folder is listed for
    // that line.
    const listed =
      typedFolder === undefined
        ? undefined
        : [typedFolder, queryFor.includes("filepath") ? "all" : "folders"];
    assert.deepEqual(listed, paths, line);
  }
});

test("a spec that could not be loaded is tried again, and one that could is not", async () => {
  const asked: string[] = [];
  const loader = createSpecLoader(async (path) => {
    // `push` returns the new length, so exactly the second read fails: the names have loaded by
    // then, and the first read of the tool's spec is the one that breaks.
    if (asked.push(path) === 2) throw new Error("The server is busy.");
    return path === "names.json" ? ["tool"] : { name: "tool" };
  });
  const specs = [];
  // The calls must run one after another, as calls made at once would share the failing read.
  for (const name of ["tool", "tool", "tool", "other"]) specs.push((await loader.loadSpec(name))?.name);
  assert.deepEqual(specs, [undefined, "tool", "tool", undefined]);
  // Four calls lead to three reads: the names are kept, the failed spec is read again, the third
  // call reuses it, and "other" is not among the names, so no file is asked for.
  assert.deepEqual(asked, ["names.json", "commands/tool.json", "commands/tool.json"]);
});
