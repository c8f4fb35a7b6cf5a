import { invariant } from "../invariant.ts";
import { createLeaf, isLeaf, type LayoutNode, treeNodeSchema } from "./layout-node.ts";
import { calculateRects, type Direction, measureAdjacentRank, type NodeRect, rectOf } from "./node-rects.ts";

type SplitLayout = "horizontal" | "vertical";

interface DepthFirstCallbacks<Mapped> {
  onLeaf(node: LayoutNode): Mapped;
  onSplit(node: LayoutNode, mapChild: (child: LayoutNode) => Mapped): Mapped;
}

/** Two sizes that differ by less than this are equal; the difference is floating-point error from adding shares. */
const ROUNDING_ERROR = 1e-9;

/**
 * The panes of a workspace tab; wraps the root node that state, actions and templates hold. Every change returns a
 * new tree. Ids of split nodes are derived, never random, because each process builds its own copy of the tree and
 * later changes refer to nodes by id.
 */
export class SplitViewLayoutTree {
  static readonly treeNodeSchema = treeNodeSchema;

  readonly root: LayoutNode;

  constructor(root: LayoutNode) {
    this.root = root;
  }

  /** A near-square grid of panes in the given order. */
  static buildBalancedTree(leafIds: readonly string[]): SplitViewLayoutTree {
    invariant(leafIds.length > 0);
    const usedIds = new Set(leafIds);
    const createSplit = (layout: SplitLayout, children: LayoutNode[], size: number): LayoutNode => {
      const id = deriveSplitId(getFirstLeaf(children[0]!).id, (taken) => usedIds.has(taken));
      usedIds.add(id);
      return { id, layout, size, children };
    };

    let layout: SplitLayout = "horizontal";
    let items = leafIds.map((id) => createLeaf(id, 1 / 2));
    while (items.length > 2) {
      const level: LayoutNode[] = [];
      while (items.length > 0) {
        const children = items.splice(0, items.length === 3 ? 3 : 2);
        const size = 1 / children.length;
        level.push(
          createSplit(
            layout,
            children.map((child) => ({ ...child, size })),
            1 / 2,
          ),
        );
      }
      items = level;
      layout = layout === "horizontal" ? "vertical" : "horizontal";
    }
    const [only, second] = items;
    return new SplitViewLayoutTree(second ? createSplit(layout, items, 1) : { ...only!, size: 1 });
  }

  toJSON(): LayoutNode {
    return this.root;
  }

  getFirstLeafId(): string {
    return getFirstLeaf(this.root).id;
  }

  /** The root when it is the only pane. */
  single(): LayoutNode | undefined {
    return isLeaf(this.root) ? this.root : undefined;
  }

  has(id: string): boolean {
    return this.findBranch((node) => node.id === id) !== undefined;
  }

  *leafs(): Generator<LayoutNode, void> {
    yield* leafsOf(this.root);
  }

  numberOfLeafs(): number {
    return [...this.leafs()].length;
  }

  /** Lets a new pane take half of the target, before or after it. Only panes are split. */
  split(
    targetId: string,
    newLeafId: string,
    { layout, position }: { layout: SplitLayout; position: "start" | "end" },
  ): SplitViewLayoutTree {
    const path = this.findBranch(({ id }) => id === targetId);
    const [target, parent] = path ?? [];
    if (!path || !target || !isLeaf(target)) return this;

    const pair = (size: number): LayoutNode[] => {
      const [newLeaf, oldLeaf] = [createLeaf(newLeafId, size), { ...target, size }];
      return position === "start" ? [newLeaf, oldLeaf] : [oldLeaf, newLeaf];
    };
    if (parent?.layout === layout) return this.#replace(path, pair(target.size / 2));
    const id = deriveSplitId(newLeafId, (taken) => this.has(taken));
    return this.#replace(path, [{ id, layout, size: target.size, children: pair(1 / 2) }]);
  }

  /** Removes a pane, whose space goes to the others. The last pane cannot be removed. */
  remove(leafId: string): SplitViewLayoutTree {
    const path = this.findBranch(({ id }) => id === leafId);
    const [leaf, parent, grandParent] = path ?? [];
    if (!path || !leaf || !parent || !isLeaf(leaf)) return this;

    const others = parent.children.filter((child) => child !== leaf);
    const [sibling] = others;
    if (!sibling || others.length > 1) {
      return this.#replace(path.slice(1), [
        distributeFreeSpaceAmongKids({ ...parent, children: others }, leaf.size),
      ]);
    }
    // Without this, a split would lie directly in another one of the same direction.
    if (grandParent?.layout === sibling.layout) {
      return this.#replace(path.slice(1), downscaleKidsToGrandParent(sibling, parent.size).children);
    }
    return this.#replace(path.slice(1), [{ ...sibling, size: parent.size }]);
  }

  /** `sizes` has one entry for each child; any other list was made for a tree that has changed since. */
  resize(nodeId: string, sizes: readonly number[]): SplitViewLayoutTree {
    const path = this.findBranch(({ id }) => id === nodeId);
    const node = path?.[0];
    if (!path || !node || node.children.length !== sizes.length) return this;
    const children = node.children.map((child, index) => ({ ...child, size: sizes[index]! }));
    return this.#replace(path, [{ ...node, children }]);
  }

  mapDepthFirst<Mapped>({ onLeaf, onSplit }: DepthFirstCallbacks<Mapped>): Mapped {
    const map = (node: LayoutNode): Mapped => (node.layout === "single" ? onLeaf(node) : onSplit(node, map));
    return map(this.root);
  }

  /** The path from the first matching node, in pre-order, up to the root. */
  findBranch(matches: (node: LayoutNode) => boolean, start = this.root): LayoutNode[] | undefined {
    if (matches(start)) return [start];
    for (const child of start.children) {
      const branch = this.findBranch(matches, child);
      if (branch) return [...branch, start];
    }
    return undefined;
  }

  /** The rectangle of every node, in pre-order. */
  getBoundingNodeRects(): Map<LayoutNode, NodeRect> {
    const rects = new Map([[this.root, { left: 0, top: 0, right: 1, bottom: 1 }]]);
    calculateRects(this.root, rects);
    return rects;
  }

  /**
   * The neighbouring pane with the longest common edge. If there is none it returns the root, which cannot be
   * mistaken for another pane.
   */
  findAdjacentLeaf(isSource: (node: LayoutNode) => boolean, direction: Direction): LayoutNode | undefined {
    const rects = this.getBoundingNodeRects();
    const source = [...rects.keys()].find(isSource);
    if (!source) return undefined;
    const sourceRect = rectOf(source, rects);
    let best = { node: this.root, rank: -1 };
    for (const [node, rect] of rects) {
      if (node === source || !isLeaf(node)) continue;
      const rank = measureAdjacentRank(sourceRect, rect, direction);
      if (rank > best.rank + ROUNDING_ERROR) best = { node, rank };
    }
    return best.node;
  }

  /** The largest pane and the direction that divides its longer side: where a new terminal goes. */
  findNodeWithBiggestSquare(): { id: string; size: number; layout: SplitLayout } {
    let best = { leaf: this.root, size: 0 };
    const visit = (node: LayoutNode, shareOfParent: number): void => {
      const size = shareOfParent * node.size;
      if (size <= best.size) return;
      if (isLeaf(node)) best = { leaf: node, size };
      for (const child of node.children) visit(child, size);
    };
    visit(this.root, 1);
    const { left, right, top, bottom } = rectOf(best.leaf, this.getBoundingNodeRects());
    const isWide = right - left > bottom - top + ROUNDING_ERROR;
    return { id: best.leaf.id, size: best.size, layout: isWide ? "horizontal" : "vertical" };
  }

  /** Replaces the first node of a path with other nodes. */
  #replace(path: readonly LayoutNode[], replacements: LayoutNode[]): SplitViewLayoutTree {
    const [node, ...ancestors] = path;
    let [replaced, nodes] = [node!, replacements];
    for (const ancestor of ancestors) {
      const index = ancestor.children.indexOf(replaced);
      [replaced, nodes] = [
        ancestor,
        [{ ...ancestor, children: ancestor.children.toSpliced(index, 1, ...nodes) }],
      ];
    }
    return new SplitViewLayoutTree(nodes[0]!);
  }
}

function getFirstLeaf(node: LayoutNode): LayoutNode {
  const [first] = node.children;
  return first ? getFirstLeaf(first) : node;
}

function* leafsOf(node: LayoutNode): Generator<LayoutNode, void> {
  if (isLeaf(node)) yield node;
  for (const child of node.children) yield* leafsOf(child);
}

function deriveSplitId(leafId: string, isTaken: (id: string) => boolean): string {
  const id = `split-${leafId}`;
  let derived = id;
  for (let count = 2; isTaken(derived); count++) derived = `${id}-${count}`;
  return derived;
}

function distributeFreeSpaceAmongKids(node: LayoutNode, freeSize: number): LayoutNode {
  invariant(!isLeaf(node));
  const share = freeSize / node.children.length;
  return { ...node, children: node.children.map((child) => ({ ...child, size: child.size + share })) };
}

function downscaleKidsToGrandParent(node: LayoutNode, factor: number): LayoutNode {
  invariant(!isLeaf(node));
  return { ...node, children: node.children.map((child) => ({ ...child, size: child.size * factor })) };
}
