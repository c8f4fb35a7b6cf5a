import type { ListLayout } from "#shared/state/layout.ts";
import { type Domain, makeDomain, type Predicate } from "../selection/operations.ts";
import { Direction, type Point, type SelectionGeometry } from "../selection/selection-state.ts";
import type { EntityLists, ListedEntity } from "./entity-lists.ts";
import {
  type CellData,
  type CellMeasures,
  type ItemCell,
  indexesInRegion,
  indexToPoint,
  indexToPosition,
  numberOfRows,
  type Position,
  positionToData,
  positionToIndex,
  type Rectangle,
  rectangleBetween,
  type Size,
} from "./grid-positions.ts";

/** In pixels. `gap` is the part of a cell, on its right and below it, that its card leaves free. */
export const GRID = {
  titleHeight: 48,
  rowHeight: 70,
  gap: { width: 10, height: 10 },
  leftMargin: 20,
  // With the last card's gap and the room of the scroll bar, both sides have the same margin.
  containerPaddingSum: 22,
  maxColumnWidth: 360,
};
const LIST = { titleHeight: 48, rowHeight: 63, gap: { width: 10, height: 3 }, leftMargin: 20 };

/** Where the entries of some lists stand in a layout of a given width. It never changes: a new one replaces it. */
export class GridGeometry<Entity extends ListedEntity> implements SelectionGeometry, CellMeasures {
  readonly lists: EntityLists<Entity>;
  readonly columns: number;
  readonly rows: number;
  readonly cellSize: Size;
  readonly cardWidth: number;
  readonly titleHeight: number;
  readonly leftMargin: number;
  readonly applyMargins: (cell: Rectangle) => Rectangle;

  constructor(lists: EntityLists<Entity>, layout: ListLayout, containerWidth: number) {
    const { rowHeight, titleHeight, leftMargin, gap } = layout === "grid" ? GRID : LIST;
    const available = Math.max(gap.width + 1, containerWidth - GRID.containerPaddingSum);
    const fitting = layout === "grid" ? Math.ceil(available / GRID.maxColumnWidth) : 1;
    this.lists = lists;
    this.columns = Math.max(1, Math.min(fitting, lists.maxListLength));
    this.rows = numberOfRows(lists, this.columns);
    // Also with fewer entries than columns: cards keep their width while a search narrows the lists.
    this.cellSize = { width: Math.floor(available / fitting), height: rowHeight };
    this.cardWidth = this.cellSize.width - gap.width;
    this.titleHeight = titleHeight;
    this.leftMargin = leftMargin;
    this.applyMargins = (cell) => ({
      ...cell,
      width: cell.width - gap.width,
      height: cell.height - gap.height,
    });
  }

  positionToData(position: Position): CellData<Entity> | undefined {
    return positionToData(this.lists, position, this.columns);
  }

  indexToPosition(index: number): Position | undefined {
    return indexToPosition(this.lists, index, this.columns);
  }

  indexToCell(index: number): ItemCell<Entity> | undefined {
    const position = this.indexToPosition(index);
    const cell = position && this.positionToData(position);
    return cell?.type === "item" ? cell : undefined;
  }

  indexToPoint(index: number | undefined): Point | undefined {
    return index === undefined ? undefined : indexToPoint(this.lists, index, this);
  }

  pointToIndex(point: Point | undefined): number | undefined {
    return point && indexesInRegion(this.lists, rectangleBetween(point, point), this).next().value;
  }

  rowHeight(row: number): number {
    return this.positionToData({ row, column: 0 })?.type === "name" ? this.titleHeight : this.cellSize.height;
  }

  extendPath(path: Point[], point: Point): boolean {
    if (path.length === 2) path.pop();
    path.push(point);
    return true;
  }

  selectionDomain(path: readonly Point[]): Domain {
    const [anchor] = path;
    return makeDomain(anchor && indexesInRegion(this.lists, rectangleBetween(anchor, path.at(-1)!), this));
  }

  defaultCursor(direction: Direction): Point | undefined {
    if (direction === Direction.NoDirection) return undefined;
    const isForwards = direction === Direction.Right || direction === Direction.Down;
    return this.indexToPoint(isForwards ? 0 : this.lists.lengthOfEntities - 1);
  }

  step(direction: Direction, from: Point): Point {
    return this.indexToPoint(this.#stepFrom(this.pointToIndex(from), direction)) ?? from;
  }

  filter(accepts: Predicate): Domain {
    return makeDomain(Array(this.lists.lengthOfEntities).keys().filter(accepts));
  }

  #stepFrom(index: number | undefined, direction: Direction): number | undefined {
    switch (direction) {
      case Direction.Right:
        return Math.min((index ?? -1) + 1, this.lists.lengthOfEntities - 1);
      case Direction.Left:
        return Math.max((index ?? 0) - 1, 0);
      case Direction.Down:
        return this.#verticalStep(index ?? 0, 1);
      case Direction.Up:
        return this.#verticalStep(index ?? 0, -1);
      case Direction.NoDirection:
        return undefined;
    }
  }

  /** Keeps to its column, and skips titles and rows that are too short for it. */
  #verticalStep(index: number, by: 1 | -1): number {
    const { row, column } = this.indexToPosition(index) ?? { row: 0, column: 0 };
    let next = row;
    do {
      next = Math.max(0, Math.min(next + by, this.rows - 1));
      const found = positionToIndex(this.lists, { row: next, column }, this.columns);
      if (found !== undefined) return found;
    } while (next > 0 && next < this.rows - 1);
    return 0;
  }
}
