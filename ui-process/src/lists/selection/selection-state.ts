import {
  type Domain,
  ff,
  id,
  makeDomain,
  makeOp,
  makeOpComposition,
  makeSelectionMapping,
  type Operation,
  type Predicate,
  tt,
} from "./operations.ts";

export interface Point {
  x: number;
  y: number;
}

export const Direction = {
  Right: "Right",
  Left: "Left",
  Down: "Down",
  Up: "Up",
  NoDirection: "NoDirection",
} as const;
export type Direction = keyof typeof Direction;

/** Turns points into indexes, so that the selection needs to know neither entries nor pixels. */
export interface SelectionGeometry {
  /** Changes the path in place, and tells whether it took the point. */
  extendPath(path: Point[], point: Point): boolean;
  selectionDomain(path: readonly Point[]): Domain;
  defaultCursor(direction: Direction): Point | undefined;
  step(direction: Direction, from: Point): Point;
  filter(predicate: Predicate): Domain;
}

/** Which pair of operations the next gesture may still change, instead of adding its own. */
type Status = "ACTIVE_NONE" | "ACTIVE_SHIFT_CLICK" | "ACTIVE_FILTER";

const hasSameIndexes = (a: Domain, b: Domain) => a.size === b.size && a.keys().every((index) => b.has(index));

/** A multiple selection with undo. Every gesture is one pair of operations on a stack of bounded height. */
export class SelectionState {
  #geometry: SelectionGeometry;
  readonly #refresh: (isSelected: Predicate) => void;
  readonly #maxOps: number;
  /** From the anchor to the active end. */
  #path: Point[] = [];
  #cursor: Point | undefined;
  #base = makeSelectionMapping();
  #ops = makeOpComposition();
  #current = this.#ops(this.#base);
  #status: Status = "ACTIVE_NONE";
  #redoStack: Operation[] = [];

  constructor(
    geometry: SelectionGeometry,
    refresh: (isSelected: Predicate) => void = () => {},
    undoSteps = 10,
  ) {
    this.#geometry = geometry;
    this.#refresh = refresh;
    this.#maxOps = Math.max(2, 2 * undoSteps);
  }

  /** Begins anew without a history, with nothing selected but the given indexes. */
  reset(selected?: Iterable<number>): this {
    this.#base = makeSelectionMapping(selected);
    this.#ops = makeOpComposition();
    this.#current = this.#ops(this.#base);
    this.#redoStack = [];
    return this.resetPath();
  }

  resetPath(): this {
    this.#path = [];
    this.#cursor = undefined;
    return this.commit();
  }

  commit(): this {
    this.#status = "ACTIVE_NONE";
    return this;
  }

  setGeometry(geometry: SelectionGeometry): this {
    this.#geometry = geometry;
    return this.resetPath();
  }

  cursor(): Point | undefined {
    return this.#cursor;
  }

  setCursor(point: Point | undefined): this {
    this.#cursor = point;
    return this;
  }

  selectionPath(): Point[] {
    return this.#path;
  }

  isSelected(index: number): boolean {
    return this.#current(index);
  }

  selected(): Set<number> {
    return new Set([...this.#base.selected(), ...this.#ops.domain.keys()].filter(this.#current));
  }

  click(point: Point): this {
    const domain = this.#beginPath(point);
    const top = this.#ops.top();
    if (this.#ops.top2()?.f === ff && top?.f === tt && hasSameIndexes(top.domain, domain)) return this;
    return this.#pushClick(makeOp(ff, makeDomain(this.selected())), makeOp(tt, domain));
  }

  /** Without `selects`, it toggles the entry under the point. */
  cmdClick(point: Point, selects?: boolean): this {
    const domain = this.#beginPath(point);
    const f = (selects ?? !this.#isOneSelected(domain)) ? tt : ff;
    const top = this.#ops.top();
    if (this.#ops.top2()?.f === id && top?.f === f && domain.size === 0 && top.domain.size === 0) return this;
    return this.#pushClick(makeOp(id), makeOp(f, domain));
  }

  /** Widens what the last click did, selecting or deselecting, to the range from its point to this one. */
  shiftClick(point: Point): this {
    if (!this.#geometry.extendPath(this.#path, point)) return this;
    this.#cursor = this.#path.at(-1);
    if (this.#status !== "ACTIVE_SHIFT_CLICK") this.#openPair("ACTIVE_SHIFT_CLICK");
    this.#ops.push(makeOp(this.#ops.pop().f, this.#geometry.selectionDomain(this.#path)));
    return this.#changed();
  }

  /** Filters of the same kind that follow each other replace each other. */
  filter(predicate: Predicate, selects = true): this {
    const f = selects ? tt : ff;
    this.#path = [];
    if (this.#status !== "ACTIVE_FILTER" || this.#ops.top()?.f !== f) this.#openPair("ACTIVE_FILTER");
    this.#ops.pop();
    this.#ops.push(makeOp(f, this.#geometry.filter(predicate)));
    return this.#changed();
  }

  undo(): this {
    this.#path = [];
    if (this.#ops.size() >= 2) this.#redoStack.push(this.#ops.pop(), this.#ops.pop());
    if (this.#redoStack.length > this.#maxOps) this.#redoStack.splice(0, 2);
    return this.commit().#changed();
  }

  redo(): this {
    this.#path = [];
    for (const operation of this.#redoStack.splice(-2).reverse()) this.#ops.push(operation);
    return this.commit().#changed();
  }

  space(): this {
    return this.#atCursor(Direction.NoDirection, (cursor) => this.click(cursor));
  }

  cmdSpace(direction: Direction = Direction.NoDirection): this {
    return this.#atCursor(direction, (cursor) => this.cmdClick(cursor));
  }

  shiftSpace(direction: Direction = Direction.NoDirection): this {
    return this.#atCursor(direction, (cursor) => this.shiftClick(cursor));
  }

  /** Moves the cursor and leaves the selection alone. */
  arrow(direction: Direction): this {
    const geometry = this.#geometry;
    return this.setCursor(
      this.#cursor ? geometry.step(direction, this.#cursor) : geometry.defaultCursor(direction),
    );
  }

  cmdArrow(direction: Direction): this {
    return this.#cursor ? this.cmdSpace(direction).arrow(direction) : this.cmdSpace(direction);
  }

  shiftArrow(direction: Direction): this {
    return this.arrow(direction).shiftSpace(direction);
  }

  #atCursor(direction: Direction, act: (cursor: Point) => void): this {
    this.#cursor ??= this.#geometry.defaultCursor(direction);
    if (this.#cursor) act(this.#cursor);
    return this;
  }

  #beginPath(point: Point): Domain {
    this.#path = [];
    if (this.#geometry.extendPath(this.#path, point)) this.#cursor = point;
    this.#status = "ACTIVE_SHIFT_CLICK";
    return this.#geometry.selectionDomain(this.#path);
  }

  #isOneSelected(domain: Domain): boolean {
    return domain.size === 1 && domain.keys().every(this.#current);
  }

  #openPair(status: Status): void {
    this.#status = status;
    this.#ops.push(makeOp(id));
    this.#ops.push(makeOp(tt));
  }

  #pushClick(first: Operation, second: Operation): this {
    this.#ops.push(first);
    this.#ops.push(second);
    if (this.#ops.size() > this.#maxOps) {
      this.#base.bake(this.#ops.shift());
      this.#base.bake(this.#ops.shift());
    }
    return this.#changed();
  }

  #changed(): this {
    this.#refresh(this.#current);
    return this;
  }
}
