import type { Point } from "../selection/selection-state.ts";
import type { EntityList, EntityLists, Entry, ListedEntity } from "./entity-lists.ts";

export interface Position {
  row: number;
  column: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface Rectangle extends Point, Size {}

export interface ItemCell<Entity> {
  type: "item";
  list: EntityList<Entity>;
  item: Entry<Entity>;
  index: number;
}

export type CellData<Entity> = ItemCell<Entity> | { type: "name"; list: EntityList<Entity>; name: string };

/** The measures from which every point follows. y is 0 at the top of the first title. */
export interface CellMeasures {
  cellSize: Size;
  columns: number;
  /** From a cell to its card: the gaps between cards belong to no entry. */
  applyMargins(cell: Rectangle): Rectangle;
  titleHeight: number;
}

/** The lists that take room, each with a row for its title and the rows of its entries. */
function* sectionsOf<Entity extends ListedEntity>(lists: EntityLists<Entity>, columns: number) {
  let titleRow = 0;
  let titlesAbove = 0;
  for (const [list, offset] of lists.listsWithOffsets) {
    const { length } = list.entities;
    if (length === 0) continue;
    const rows = Math.ceil(length / columns);
    yield { list, offset, length, rows, titleRow, titlesAbove };
    titleRow += 1 + rows;
    titlesAbove++;
  }
}

/** Where the first row of a list's entries begins. */
const topOf = (
  { titleRow, titlesAbove }: { titleRow: number; titlesAbove: number },
  { cellSize, titleHeight }: CellMeasures,
) => (titlesAbove + 1) * titleHeight + (titleRow - titlesAbove) * cellSize.height;

function cardAt(top: number, place: number, { cellSize, columns, applyMargins }: CellMeasures): Rectangle {
  const x = (place % columns) * cellSize.width;
  return applyMargins({ x, y: top + Math.floor(place / columns) * cellSize.height, ...cellSize });
}

const intersect = (a: Rectangle, b: Rectangle) =>
  a.x <= b.x + b.width && b.x <= a.x + a.width && a.y <= b.y + b.height && b.y <= a.y + a.height;

export const numberOfRows = (lists: EntityLists<ListedEntity>, columns: number): number =>
  sectionsOf(lists, columns).reduce((sum, { rows }) => sum + 1 + rows, 0);

export function indexToPosition(
  lists: EntityLists<ListedEntity>,
  index: number,
  columns: number,
): Position | undefined {
  for (const { offset, length, titleRow } of sectionsOf(lists, columns)) {
    const place = index - offset;
    if (place < length) return { row: titleRow + 1 + Math.floor(place / columns), column: place % columns };
  }
  return undefined;
}

export function positionToData<Entity extends ListedEntity>(
  lists: EntityLists<Entity>,
  { row, column }: Position,
  columns: number,
): CellData<Entity> | undefined {
  for (const { list, offset, rows, titleRow } of sectionsOf(lists, columns)) {
    if (row === titleRow) return column === 0 ? { type: "name", list, name: list.listName } : undefined;
    if (row > titleRow + rows) continue;
    const place = (row - titleRow - 1) * columns + column;
    const item = list.entities[place];
    return item && { type: "item", list, item, index: offset + place };
  }
  return undefined;
}

export function positionToIndex(
  lists: EntityLists<ListedEntity>,
  position: Position,
  columns: number,
): number | undefined {
  const cell = positionToData(lists, position, columns);
  return cell?.type === "item" ? cell.index : undefined;
}

/** The entries whose cards touch a region, in reading order. Only the cells around the region are looked at. */
export function* indexesInRegion(
  lists: EntityLists<ListedEntity>,
  region: Rectangle,
  measures: CellMeasures,
): Generator<number, undefined> {
  const { cellSize, columns } = measures;
  const firstColumn = Math.max(0, Math.ceil(region.x / cellSize.width - 1));
  const endColumn = Math.min(columns, Math.floor((region.x + region.width) / cellSize.width + 1));
  for (const section of sectionsOf(lists, columns)) {
    const top = topOf(section, measures);
    const firstRow = Math.max(0, Math.floor((region.y - top) / cellSize.height) - 1);
    const endRow = Math.min(section.rows, Math.ceil((region.y + region.height - top) / cellSize.height) + 1);
    for (let row = firstRow; row < endRow; row++) {
      for (let column = firstColumn; column < endColumn; column++) {
        const place = row * columns + column;
        if (place < section.length && intersect(cardAt(top, place, measures), region)) {
          yield section.offset + place;
        }
      }
    }
  }
}

function indexToCard(
  lists: EntityLists<ListedEntity>,
  index: number,
  measures: CellMeasures,
): Rectangle | undefined {
  for (const section of sectionsOf(lists, measures.columns)) {
    const place = index - section.offset;
    if (place >= 0 && place < section.length) return cardAt(topOf(section, measures), place, measures);
  }
  return undefined;
}

/** The centre of an entry's card. */
export function indexToPoint(
  lists: EntityLists<ListedEntity>,
  index: number,
  measures: CellMeasures,
): Point | undefined {
  const card = indexToCard(lists, index, measures);
  return card && { x: card.x + card.width / 2, y: card.y + card.height / 2 };
}

/** The smallest rectangle that holds both points. */
export const rectangleBetween = (a: Point, b: Point): Rectangle => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  width: Math.abs(a.x - b.x),
  height: Math.abs(a.y - b.y),
});
