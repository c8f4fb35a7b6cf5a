/*
 * Passes awkward paths through real shells and expects them back unchanged, so all five shells
 * must be installed.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { escapeWord } from "./escape-word.ts";

test("a path stays one word in every shell, whatever is in it", () => {
  const paths = [
    "/x\\'; echo it has run; #",
    `/ü "$HOME" $(id) \`id\` !! {a,b} ~ * ? [x] <y> | & ^ % = ; () \\\\`,
    "/two\nlines; id",
    "~/a\tb",
  ];
  for (const shell of ["bash", "zsh", "fish", "dash", "tcsh"]) {
    // tcsh takes no line break from an argument.
    for (const path of paths.filter((path) => shell !== "tcsh" || !path.includes("\n"))) {
      // With -f, tcsh skips its start-up file, whose output could mix with the path.
      const noStartUp = shell === "tcsh" ? ["-f"] : [];
      // The %s format adds no line break, so the output can be compared exactly.
      const printed = execFileSync(shell, [...noStartUp, "-c", `printf %s ${escapeWord(path)}`]);
      assert.equal(printed.toString(), path, shell);
    }
  }
});
