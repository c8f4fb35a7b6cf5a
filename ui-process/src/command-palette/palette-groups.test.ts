import assert from "node:assert/strict";
import { test } from "node:test";
import { getCommandPaletteListHeight, type PaletteGroup } from "./palette-groups.ts";

test("the palette's list is as high as its rows, within the limits of its mode and its window", () => {
  const groupsOf = (...counts: number[]) => counts.map((count) => ({ count }) as PaletteGroup);
  const cases: [counts: number[], windowHeight: number, isJumpTo: boolean, height: number][] = [
    [[2, 3], 1000, false, 248],
    [[100], 1000, false, 350],
    [[100], 500, false, 300],
    [[100], 1000, true, 700],
    [[2], 1000, true, 102],
  ];
  for (const [counts, windowHeight, isJumpTo, height] of cases) {
    assert.equal(getCommandPaletteListHeight(groupsOf(...counts), windowHeight, isJumpTo), height);
  }
});
