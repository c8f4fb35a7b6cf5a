import { FakeEntityLayoutElement } from "../fake-entity-layout-element.tsx";
import {
  M_CMD,
  M_SHIFT,
  M_SHIFT_CMD,
  M_SHIFT_OPT,
  type Modifiers,
  modifierKeys,
} from "../selection/modifier-keys.ts";
import { type Direction, type Point, SelectionState } from "../selection/selection-state.ts";
import type { EntityLists, Entry, ListedEntity } from "./entity-lists.ts";
import type { GridGeometry } from "./grid-geometry.ts";

/** Lies on no card: a click there selects nothing. */
const nowhere: Point = { x: -1000, y: -1000 };

export const isRecord = <Entity>(entry: Entry<Entity>): entry is Entity =>
  !(entry instanceof FakeEntityLayoutElement);

/** What a click or a key does with the keys that are held. */
function gestureOf(event: Modifiers): "replace" | "toggle" | "extend" {
  const held = modifierKeys(event);
  if (held === M_CMD) return "toggle";
  return held === M_SHIFT || held === M_SHIFT_CMD || held === M_SHIFT_OPT ? "extend" : "replace";
}

/** The selection of one grid: it takes the user's gestures, and stays with its entries when they move. */
export class GridSelection<Entity extends ListedEntity> {
  #geometry: GridGeometry<Entity>;
  readonly #state: SelectionState;
  /** The path of the entry whose form is open. */
  #forcedPath: string | undefined;

  constructor(geometry: GridGeometry<Entity>) {
    this.#geometry = geometry;
    this.#state = new SelectionState(geometry);
  }

  isSelected(index: number): boolean {
    return this.#state.isSelected(index);
  }

  /** The index that the keyboard moves from; its entry need not be selected. */
  get cursor(): number | undefined {
    return this.#geometry.pointToIndex(this.#state.cursor());
  }

  selectedItems(): Entry<Entity>[] {
    return [...this.#state.selected()].flatMap((index) => this.#geometry.lists.at(index) ?? []);
  }

  /** Goes over to other lists, another layout or another open form. With the same ones, it does nothing. */
  show(geometry: GridGeometry<Entity>, forcedPath: string | undefined): void {
    const hasNewEntries = !hasSameEntries(this.#geometry.lists, geometry.lists);
    const hasNewForm = forcedPath !== this.#forcedPath;
    this.#forcedPath = forcedPath;
    if (geometry !== this.#geometry) this.#follow(geometry, hasNewEntries);
    // The card of a new record joins the lists a moment after its form has opened.
    if (forcedPath && (hasNewForm || (hasNewEntries && this.#state.selected().size === 0))) this.reset();
  }

  /** Leaves only the entry selected whose form is open. */
  reset(): void {
    const path = this.#forcedPath;
    const index = path
      ? this.#geometry.lists.findIndex((entry) => entry.entityLocalPath === path)
      : undefined;
    this.#state.reset(index === undefined ? [] : [index]);
    this.#place(index, index);
  }

  press(point: Point, event: Modifiers): void {
    const gesture = gestureOf(event);
    if (gesture === "toggle") this.#state.cmdClick(point);
    else if (gesture === "extend") this.#anchored().shiftClick(point);
    else this.#state.click(point);
  }

  stretchBand(point: Point): void {
    this.#state.shiftClick(point);
  }

  /** A band may end between the cards; the keyboard goes on from one of those that it has selected. */
  endBand(): void {
    const anchor = this.#geometry.pointToIndex(this.#state.selectionPath()[0]);
    if (anchor !== undefined && this.cursor !== undefined) return;
    const selected = [...this.#state.selected()];
    this.#state.resetPath();
    this.#place(selected[0], selected.at(-1));
  }

  /** For a menu or a drag, which act on the whole selection when they begin on a part of it. */
  include(index: number): void {
    if (!this.isSelected(index)) this.#state.click(this.#geometry.indexToPoint(index) ?? nowhere);
  }

  arrow(direction: Direction, event: Modifiers): void {
    const gesture = gestureOf(event);
    if (gesture === "toggle") this.#state.cmdArrow(direction);
    else if (gesture === "extend") this.#anchored().shiftArrow(direction);
    else this.#state.arrow(direction).space();
  }

  space(event: Modifiers): void {
    const gesture = gestureOf(event);
    if (gesture === "toggle") this.#state.cmdSpace();
    else if (gesture === "extend") this.#anchored().shiftSpace();
    else this.#state.space();
  }

  selectAll(): void {
    const { lists } = this.#geometry;
    this.#state.filter((index) => isRecord(lists.at(index)));
  }

  clear(): void {
    this.#state.click(nowhere).resetPath();
  }

  undo(): void {
    this.#state.undo();
  }

  redo(): void {
    this.#state.redo();
  }

  /** Undo and "select all" leave no anchor: a range then begins at the cursor. */
  #anchored(): SelectionState {
    const path = this.#state.selectionPath();
    const cursor = this.#state.cursor();
    if (path.length === 0 && cursor) path.push(cursor);
    return this.#state;
  }

  #place(anchor: number | undefined, cursor: number | undefined): void {
    const anchorPoint = this.#geometry.indexToPoint(anchor);
    if (anchorPoint) this.#state.selectionPath().push(anchorPoint);
    this.#state.setCursor(this.#geometry.indexToPoint(cursor));
  }

  #follow(geometry: GridGeometry<Entity>, hasNewEntries: boolean): void {
    const former = this.#geometry;
    let anchor = former.pointToIndex(this.#state.selectionPath()[0]);
    let { cursor } = this;
    if (hasNewEntries) {
      const selected = [...this.#state.selected()];
      const marked = [...selected, anchor, cursor].filter((index) => index !== undefined);
      const moved = findAgain(marked, former.lists, geometry.lists);
      // The history speaks of indexes that mean other entries now.
      this.#state.reset(selected.flatMap((index) => moved.get(index) ?? []));
      [anchor, cursor] = [moved.get(anchor), moved.get(cursor)];
    }
    this.#geometry = geometry;
    this.#state.setGeometry(geometry);
    this.#place(anchor, cursor);
  }
}

function hasSameEntries(a: EntityLists<ListedEntity>, b: EntityLists<ListedEntity>): boolean {
  if (a === b) return true;
  return (
    a.numberOfLists === b.numberOfLists &&
    a.lists.every(({ entities }, place) => {
      const others = b.lists[place]!.entities;
      return entities.length === others.length && entities.every((entry, at) => entry === others[at]);
    })
  );
}

/** From former indexes to those that the same entries have now, as far as they are still there. */
function findAgain(
  indexes: readonly number[],
  former: EntityLists<ListedEntity>,
  next: EntityLists<ListedEntity>,
): Map<number | undefined, number> {
  const moved = new Map<number | undefined, number>();
  const sought = new Map(indexes.map((index) => [former.at(index)?.entityLocalPath, index]));
  for (const [entities, offset] of next.entitiesWithOffsets) {
    for (let place = 0; place < entities.length && moved.size < sought.size; place++) {
      const index = sought.get(entities[place]!.entityLocalPath);
      if (index !== undefined) moved.set(index, offset + place);
    }
  }
  return moved;
}
