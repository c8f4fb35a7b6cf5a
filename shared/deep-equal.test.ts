/*
 * Runs deepEqual over a table of equal pairs and a table of different ones, each pair in both
 * orders, because a comparison that walked only one side's members would miss what the other has
 * in addition.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { deepEqual } from "./deep-equal.ts";

test("values are equal when their contents are, whatever their class", () => {
  class Point {
    x = 1;
    /**
     * A getter lives on the prototype, where Object.keys doesn't look, so y takes no part.
     */
    get y() {
      return 2;
    }
  }
  const equal: [unknown, unknown][] = [
    [new Point(), { x: 1 }],
    [{ a: undefined, list: [1, { b: null }] }, { list: [1, { b: null }] }],
    [new Date(5), new Date(5)],
    [Buffer.from([1, 2]), new Uint8Array([1, 2])],
    [new Map([["a", [1]]]), new Map([["a", [1]]])],
    [Number.NaN, Number.NaN],
    [0, -0],
  ];
  for (const [a, b] of equal) assert.ok(deepEqual(a, b) && deepEqual(b, a));
  const different: [unknown, unknown][] = [
    [{ a: null }, {}],
    [{ a: 1 }, { a: 1, b: 2 }],
    [[1, 2], [1]],
    [[], {}],
    [new Date(5), new Date(6)],
    [new Date(5), {}],
    [new Uint8Array([1]), new Uint8Array([2])],
    [new Map([["a", 1]]), new Map([["b", 1]])],
    [new Set([1]), new Set([2])],
    [1, "1"],
    [null, {}],
  ];
  for (const [a, b] of different) assert.ok(!deepEqual(a, b) && !deepEqual(b, a), JSON.stringify([a, b]));
});
