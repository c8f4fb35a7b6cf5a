import assert from "node:assert/strict";
import { test } from "node:test";
import type { Direction } from "../selection/selection-state.ts";
import { EntityLists } from "./entity-lists.ts";
import { GRID, GridGeometry } from "./grid-geometry.ts";

const presenter = { label: () => "", description: () => "", icon: () => "" };
const widthFor = (columns: number) => GRID.containerPaddingSum + columns * GRID.maxColumnWidth;

function geometryOf(lengths: number[], width = widthFor(3)) {
  const lists = lengths.map((length, list) => ({
    listName: `list ${list}`,
    entities: Array.from({ length }, (_, place) => ({ entityLocalPath: `${list}/${place}` })),
    presenter,
  }));
  return new GridGeometry(new EntityLists(lists), "grid", width);
}

test("there are as many columns as keep a card narrow enough, and no more than entries", () => {
  const columns = [
    geometryOf([9]),
    geometryOf([9], widthFor(3) + 1),
    geometryOf([1, 2]),
    geometryOf([]),
    geometryOf([9], 0),
  ].map((geometry) => geometry.columns);
  assert.deepEqual(columns, [3, 4, 2, 1, 1]);
});

test("an empty list takes no room, and the gaps between cards belong to no entry", () => {
  const geometry = geometryOf([0, 5, 2]);
  assert.equal(geometry.rows, 5);
  assert.deepEqual(geometry.indexToPosition(4), { row: 2, column: 1 });
  assert.equal(geometry.positionToData({ row: 2, column: 2 }), undefined);
  assert.equal(geometry.positionToData({ row: 3, column: 0 })?.list.listName, "list 2");
  for (let index = 0; index < 7; index++)
    assert.equal(geometry.pointToIndex(geometry.indexToPoint(index)), index);
  assert.equal(geometry.indexToPoint(7), undefined);
  assert.equal(geometry.pointToIndex({ x: geometry.cellSize.width - 3, y: GRID.titleHeight + 5 }), undefined);
  const corners = [1, 6].map((index) => geometry.indexToPoint(index)!);
  assert.deepEqual([...geometry.selectionDomain(corners).keys()], [1, 4, 6]);
});

test("arrows skip titles and short rows, and stop at the ends", () => {
  const geometry = geometryOf([4, 2]);
  const steps: [number, Direction, number][] = [
    [2, "Right", 3],
    [3, "Right", 4],
    [5, "Right", 5],
    [0, "Left", 0],
    [1, "Down", 5],
    [5, "Down", 5],
    [2, "Down", 0],
    [4, "Up", 3],
  ];
  for (const [from, direction, to] of steps) {
    const point = geometry.step(direction, geometry.indexToPoint(from)!);
    assert.equal(geometry.pointToIndex(point), to, `${direction} from ${from}`);
  }
});
