/*
 * Drives a selection state through chained gestures over a made-up row of twenty entries and
 * compares the indexes that end up selected. One test is a table of gesture chains, each played on
 * a state of its own; another goes past the undo limit. A third plays pseudo-random changes on a
 * composition and on a plain list of operations, which must agree after each step. The last maps
 * held keys to modifier constants. No layout is needed, as the row below takes an entry's index
 * for its x.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { M_CMD, M_NONE, M_OPT, M_SHIFT, M_SHIFT_CMD, M_SHIFT_OPT, modifierKeys } from "./modifier-keys.ts";
import { ff, id, makeDomain, makeOp, makeOpComposition, tt } from "./operations.ts";
import { type SelectionGeometry, SelectionState } from "./selection-state.ts";

const COUNT = 20;
const all = [...Array(COUNT).keys()];
const at = (x: number) => ({ x, y: 0 });

/** Entries in one row, each at the x of its index. */
const row: SelectionGeometry = {
  // The first point lands at index 0, since splice clamps its start to the length of an empty
  // path. The second is appended, and later ones replace it, so the anchor stays and only the
  // active end moves. The comparison is true for any length, so this row takes every point.
  extendPath: (path, point) => path.splice(1, 1, point).length >= 0,
  selectionDomain(path) {
    // The ends may come in either order: a path from 5 to 3 gives 3, 4, 5. An empty path gives
    // Infinity and -Infinity, and a point at -5 lies before the row, so neither selects anything.
    const ends = path.map(({ x }) => x);
    return makeDomain(all.filter((index) => index >= Math.min(...ends) && index <= Math.max(...ends)));
  },
  defaultCursor: (direction) => (direction === "NoDirection" ? undefined : at(0)),
  step: (direction, { x }) => at(direction === "Right" ? x + 1 : x - 1),
  filter: (accepts) => makeDomain(all.filter(accepts)),
};

/**
 * Without the comparison function, sort would order the numbers as text and put 10 before 2.
 */
const selectedOf = (state: SelectionState) => [...state.selected()].sort((a, b) => a - b);

test("gestures select what users expect of them", () => {
  // Two rows traced: after a click on 0 and a Command click on 4, the top operation selects {4},
  // and Shift to 5 replaces it by one that selects {4, 5}. With 0 to 5 selected, a Command click
  // on 1 deselects {1}, and Shift to 4 widens that to {1, 2, 3, 4}, which leaves 0 and 5.
  const cases: [string, (state: SelectionState) => unknown, number[]][] = [
    ["a click replaces", (s) => s.click(at(1)).click(at(3)), [3]],
    ["a click on nothing clears", (s) => s.click(at(1)).click(at(-5)), []],
    ["Command toggles", (s) => s.click(at(1)).cmdClick(at(3)).cmdClick(at(5)).cmdClick(at(1)), [3, 5]],
    ["Shift keeps its anchor", (s) => s.click(at(5)).shiftClick(at(9)).shiftClick(at(3)), [3, 4, 5]],
    ["Shift widens an addition", (s) => s.click(at(0)).cmdClick(at(4)).shiftClick(at(5)), [0, 4, 5]],
    [
      "Shift widens a removal",
      (s) =>
        s
          .filter((i) => i < 6)
          .cmdClick(at(1))
          .shiftClick(at(4)),
      [0, 5],
    ],
    [
      "filters replace each other",
      (s) =>
        s
          .click(at(9))
          .filter((i) => i < 5)
          .filter((i) => i < 1),
      [0, 9],
    ],
    ["a filter deselects", (s) => s.filter((i) => i < 4).filter((i) => i > 1, false), [0, 1]],
    ["a range is one step to undo", (s) => s.click(at(1)).click(at(4)).shiftClick(at(8)).undo(), [1]],
    ["a repeated click is no step", (s) => s.click(at(1)).click(at(4)).click(at(4)).undo(), [1]],
    ["redo lands on a later click", (s) => s.cmdClick(at(1)).undo().click(at(2)).redo(), [1, 2]],
    ["an arrow alone only moves", (s) => s.arrow("Right").arrow("Right"), []],
    ["Space needs a cursor", (s) => s.space(), []],
    ["Shift and arrows stretch", (s) => s.click(at(2)).shiftArrow("Right").shiftArrow("Right"), [2, 3, 4]],
    ["Command and an arrow toggle, then move", (s) => s.click(at(2)).cmdArrow("Right").cmdSpace(), [3]],
    ["what a reset keeps cannot be undone", (s) => s.click(at(1)).reset([7]).undo(), [7]],
  ];
  for (const [name, gestures, expected] of cases) {
    const state = new SelectionState(row);
    gestures(state);
    assert.deepEqual(selectedOf(state), expected, name);
  }
});

test("ten steps can be undone and redone, and older ones stay", () => {
  const state = new SelectionState(row);
  // Each click pushes two operations and the stack holds twenty by default, so of thirteen clicks
  // the three oldest are baked into the base. That is why 0, 1 and 2 survive fifteen undos. The
  // five undos and five redos too many find nothing to do.
  for (let index = 0; index < 13; index++) state.cmdClick(at(index));
  for (let step = 0; step < 15; step++) state.undo();
  assert.deepEqual(selectedOf(state), [0, 1, 2]);
  for (let step = 0; step < 15; step++) state.redo();
  assert.deepEqual(selectedOf(state), all.slice(0, 13));
});

test("a composition agrees with applying its operations one by one, whatever is pushed and taken off", () => {
  let seed = 1;
  const random = (below: number) => {
    // The fixed seed makes a failing step repeatable. The product stays far below 2 ** 53, so the
    // arithmetic is exact.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const base = (index: number) => index % 2 === 0;
  const composition = makeOpComposition();
  const plain: ReturnType<typeof makeOp>[] = [];
  for (let step = 0; step < 2000; step++) {
    // An empty list can only be pushed to. Otherwise three of seven draws push, two pop, one
    // shifts and one removes an index.
    const choice = plain.length === 0 ? 0 : random(7);
    if (choice < 3) {
      const [f, indexes] = [[tt, ff, id][random(3)]!, all.filter(() => random(3) === 0)];
      // Each side gets an operation and a domain of its own, because removing an index deletes it
      // from the plain domains in place.
      composition.push(makeOp(f, makeDomain(indexes)));
      plain.push(makeOp(f, makeDomain(indexes)));
    } else if (choice < 5) {
      composition.pop();
      plain.pop();
    } else if (choice < 6) {
      composition.shift();
      plain.shift();
    } else {
      const index = random(COUNT);
      composition.removeIndex(index);
      for (const { domain } of plain) domain.delete(index);
    }
    // The oldest operation is applied to the base first, and each later one wraps the result.
    const expected = plain.reduce((before, operation) => operation(before), base);
    assert.deepEqual(all.map(composition(base)), all.map(expected), `step ${step}`);
  }
});

test("Control counts as Command, and wins over Alt", () => {
  const cases = { "": M_NONE, s: M_SHIFT, a: M_OPT, sa: M_SHIFT_OPT, m: M_CMD, ca: M_CMD, sca: M_SHIFT_CMD };
  for (const [held, expected] of Object.entries(cases)) {
    // The letters stand in the same order as the names they are unpacked into, so "ca" holds
    // Control and Alt.
    const [shiftKey, altKey, ctrlKey, metaKey] = [..."sacm"].map((key) => held.includes(key));
    assert.equal(modifierKeys({ shiftKey, altKey, ctrlKey, metaKey } as MouseEvent), expected, held);
  }
});
