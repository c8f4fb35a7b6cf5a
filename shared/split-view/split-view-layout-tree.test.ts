/*
 * Exercises the layout tree first with small hand-made trees, whose shapes and sizes are written
 * out, and then with thousands of random changes. The random part replays one seeded sequence on
 * two separate trees, compares their histories, and checks each tree in the history for structural
 * rules and for correct neighbours. Trees are compared as short texts such as "h[a b]", while
 * sizes are compared separately.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { LayoutNode } from "./layout-node.ts";
import type { Direction, NodeRect } from "./node-rects.ts";
import { SplitViewLayoutTree } from "./split-view-layout-tree.ts";

/** "h[1 2]" for two panes side by side, "v[…]" for stacked ones. */
function shapeOf(tree: SplitViewLayoutTree): string {
  // The first letter of the layout stands for the direction, and `map` recurses into the children.
  return tree.mapDepthFirst<string>({
    onLeaf: ({ id }) => id,
    onSplit: ({ layout, children }, map) => `${layout[0]}[${children.map(map).join(" ")}]`,
  });
}

const sizesOf = (node: LayoutNode) => node.children.map(({ size }) => size);
const balanced = (...ids: string[]) => SplitViewLayoutTree.buildBalancedTree(ids);

test("panes are laid out in a near-square grid", () => {
  // The row at index n holds n + 1 panes. Panes are paired level by level, in alternating
  // directions, and a remainder of three stays together: five panes give pairs 1 2 and then 3 4 5,
  // so no split has a single child.
  const shapes = [
    "1",
    "h[1 2]",
    "h[1 2 3]",
    "v[h[1 2] h[3 4]]",
    "v[h[1 2] h[3 4 5]]",
    "v[h[1 2] h[3 4] h[5 6]]",
    "v[h[1 2] h[3 4] h[5 6 7]]",
    "h[v[h[1 2] h[3 4]] v[h[5 6] h[7 8]]]",
    "h[v[h[1 2] h[3 4]] v[h[5 6] h[7 8 9]]]",
  ];
  for (const [index, shape] of shapes.entries()) {
    const tree = balanced(...Array.from({ length: index + 1 }, (_, number) => `${number + 1}`));
    assert.equal(shapeOf(tree), shape);
    checkInvariants(tree);
  }
});

test("splitting, removing and resizing give a new tree and leave the old one", () => {
  const two = balanced("a", "b");
  // A deep copy is needed, because a root changed in place would still equal itself at the end of
  // the test.
  const before = structuredClone(two.root);
  // The root is horizontal already, so "c" joins it and takes half of the 0.5 that "b" had.
  const beside = two.split("b", "c", { layout: "horizontal", position: "end" });
  assert.deepEqual([shapeOf(beside), sizesOf(beside.root)], ["h[a b c]", [0.5, 0.25, 0.25]]);
  // Across the root's direction a new split is needed, and its id is derived from the new pane.
  const above = two.split("b", "c", { layout: "vertical", position: "start" });
  assert.deepEqual([shapeOf(above), above.root.children[1]?.id], ["h[a v[c b]]", "split-c"]);
  assert.equal(shapeOf(balanced("a").split("a", "n", { layout: "vertical", position: "end" })), "v[a n]");

  // This gives h[a v[c h[b d]]]. Without "c" the inner horizontal split would lie directly in the
  // horizontal root, so its panes move up and are scaled by 0.5, from 0.5 to 0.25 each.
  const nested = above.split("b", "d", { layout: "horizontal", position: "end" });
  const joined = nested.remove("c");
  assert.deepEqual([shapeOf(joined), sizesOf(joined.root)], ["h[a b d]", [0.5, 0.25, 0.25]]);
  assert.deepEqual(balanced("a", "b").remove("a").single(), {
    id: "b",
    layout: "single",
    size: 1,
    children: [],
  });
  // The freed 0.5 is shared equally: 0.25 + 0.25 for each remaining pane.
  assert.deepEqual(sizesOf(beside.remove("a").root), [0.5, 0.5]);

  const sizes = [0.2, 0.3, 0.5];
  assert.deepEqual(sizesOf(beside.resize(beside.root.id, sizes).root), sizes);
  // Too few sizes, an unknown split and an unknown pane leave the tree as it was.
  for (const tree of [
    beside.resize(beside.root.id, [0.5, 0.5]),
    beside.resize("x", sizes),
    beside.remove("x"),
  ]) {
    assert.deepEqual(tree.root, beside.root);
  }
  assert.equal(shapeOf(balanced("a").remove("a")), "a");
  assert.deepEqual(two.root, before);
});

test("a new terminal goes into the largest pane, across its longer side", () => {
  const tall = balanced("a").split("a", "b", { layout: "vertical", position: "end" });
  const uneven = tall.resize(tall.root.id, [0.7, 0.3]);
  // Pane "a" is 1 wide and 0.7 high, so it is divided side by side. A square pane, as in the next
  // line, counts as not wide and is divided vertically.
  assert.deepEqual(uneven.findNodeWithBiggestSquare(), { id: "a", size: 0.7, layout: "horizontal" });
  assert.deepEqual(balanced("a").findNodeWithBiggestSquare(), { id: "a", size: 1, layout: "vertical" });
  // With equal areas the first pane is kept.
  assert.deepEqual(balanced("a", "b", "c").findNodeWithBiggestSquare().id, "a");
});

test("of several neighbours the longest common edge wins, then the first", () => {
  const stacked = balanced("a", "b")
    .split("b", "c", { layout: "vertical", position: "end" })
    .split("c", "d", { layout: "vertical", position: "end" });
  const column = stacked.root.children[1]!;
  // Pane "a" spans the full height, so the edge it shares with each pane of the column is as long
  // as that pane's size. With thirds, rounding can make the lengths differ slightly, which must
  // not displace the first.
  const right = (sizes: number[]) =>
    stacked.resize(column.id, sizes).findAdjacentLeaf(({ id }) => id === "a", "right")?.id;
  assert.deepEqual([right([0.2, 0.5, 0.3]), right([1 / 3, 1 / 3, 1 / 3])], ["c", "b"]);
});

/** Seeded, so that each replica makes the same changes, as if it had received the same actions. */
function* draw(seed: number): Generator<number, never> {
  for (let state = seed; ; ) {
    // `Math.imul` keeps the low 32 bits of the product exact, and the shift makes the state
    // unsigned, so the drawn numbers lie from 0 up to, but not including, 1.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    yield state / 2 ** 32;
  }
}

/**
 * At this number a removal is forced, which keeps the comparison of all pairs of panes affordable.
 */
const MAX_PANES = 12;

/**
 * The number of draws depends on the tree, so replicas that differ once would also draw different
 * changes afterwards.
 */
function changeAtRandom(tree: SplitViewLayoutTree, next: () => number, step: number): SplitViewLayoutTree {
  const pick = <Element>(list: Element[]): Element => list[Math.floor(next() * list.length)]!;
  const pickPane = () => pick([...tree.leafs()]).id;
  const options = () => ({
    layout: pick(["horizontal", "vertical"] as const),
    position: pick(["start", "end"] as const),
  });
  const kind = next();
  if (tree.numberOfLeafs() === MAX_PANES || kind < 0.25) return tree.remove(pickPane());
  // The step number keeps the ids of new panes unique, even after removals.
  if (kind < 0.5) return tree.split(pickPane(), `pane-${step}`, options());
  if (kind < 0.75) {
    const [moved, target] = [pickPane(), pickPane()];
    // A move is a removal followed by a split under the old id. Moving a pane onto itself would
    // remove its own target.
    return moved === target ? tree : tree.remove(moved).split(target, moved, options());
  }
  const splits = [...tree.getBoundingNodeRects().keys()].filter(({ children }) => children.length > 0);
  if (splits.length === 0) return tree;
  const split = pick(splits);
  // Weights between 0.8 and 1.2 are divided by their sum, so the sizes add up to 1: 0.8 and 1.2
  // become 0.4 and 0.6.
  const weights = split.children.map(() => 0.8 + 0.4 * next());
  const sum = weights.reduce((total, weight) => total + weight, 0);
  return tree.resize(
    split.id,
    weights.map((weight) => weight / sum),
  );
}

function checkInvariants(tree: SplitViewLayoutTree): void {
  const nodes = [...tree.getBoundingNodeRects().keys()];
  assert.equal(new Set(nodes.map(({ id }) => id)).size, nodes.length, "ids are unique");
  assert.equal(tree.root.size, 1);
  for (const { layout, children } of nodes) {
    assert.equal(layout === "single", children.length === 0);
    assert.notEqual(children.length, 1);
    if (children.length === 0) continue;
    const sum = children.reduce((total, { size }) => total + size, 0);
    assert.ok(Math.abs(sum - 1) < 1e-9, `sizes add up to ${sum}`);
    assert.ok(
      children.every((child) => child.layout !== layout),
      "no split lies in one of its own direction",
    );
  }
}

/** Rotates the rectangles so that every direction can be checked as "right". */
const turnedToRight: Record<Direction, (rect: NodeRect) => NodeRect> = {
  right: (rect) => rect,
  // Mirroring turns x into 1 - x, so the old left edge becomes the right one.
  left: ({ left, right, top, bottom }) => ({ left: 1 - right, right: 1 - left, top, bottom }),
  lower: ({ left, right, top, bottom }) => ({ left: top, right: bottom, top: left, bottom: right }),
  // Swaps the axes and mirrors: a top edge at 0.5 becomes a right edge at 0.5, where the pane
  // above now begins.
  upper: ({ left, right, top, bottom }) => ({ left: 1 - bottom, right: 1 - top, top: left, bottom: right }),
};

/**
 * Finds the touching panes by comparing all pairs, independently of the rank that the tree uses.
 */
function checkNeighbours(tree: SplitViewLayoutTree): void {
  const panes = [...tree.getBoundingNodeRects()].filter(([{ children }]) => children.length === 0);
  for (const [pane, paneRect] of panes) {
    for (const direction of Object.keys(turnedToRight) as Direction[]) {
      const turn = turnedToRight[direction];
      const source = turn(paneRect);
      const touching = panes.filter(([, otherRect]) => {
        const other = turn(otherRect);
        // Panes that meet only at a corner share no height and are not neighbours.
        const sharesHeight = Math.min(source.bottom, other.bottom) - Math.max(source.top, other.top) > 1e-6;
        return Math.abs(other.left - source.right) < 1e-6 && sharesHeight;
      });
      const found = tree.findAdjacentLeaf(({ id }) => id === pane.id, direction);
      // Any touching pane is accepted here, whichever edge is longest. At the border of the tab
      // nothing touches, and the root is expected.
      const isRight =
        touching.length > 0 ? touching.some(([{ id }]) => id === found?.id) : found === tree.root;
      assert.ok(isRight, `${direction} of ${pane.id} in ${JSON.stringify(tree)}`);
    }
  }
}

test("replicas that apply the same changes hold the same tree, in which every neighbour is found", () => {
  const replicas = [1, 2].map(() => {
    const draws = draw(20_240_501);
    const next = () => draws.next().value;
    let tree = balanced("a", "b", "c", "d", "e");
    const history: LayoutNode[] = [];
    for (let step = 0; step < 3000; step++) {
      tree = changeAtRandom(tree, next, step);
      // Roots can be kept without copying because changes leave old trees alone.
      history.push(tree.root);
    }
    return history;
  });
  assert.deepEqual(replicas[0], replicas[1]);
  for (const root of replicas[0]!) {
    const tree = new SplitViewLayoutTree(root);
    checkInvariants(tree);
    checkNeighbours(tree);
  }
});

test("a layout from outside is checked down to its last pane", () => {
  const { treeNodeSchema } = SplitViewLayoutTree;
  const { root } = balanced("a", "b", "c", "d");
  assert.deepEqual(treeNodeSchema.parse(root), root);
  const broken = structuredClone(root);
  // Sizes end at 1, and this pane lies two levels down, so a check of the root alone would miss
  // it.
  broken.children[1]!.children[0]!.size = 2;
  assert.ok(!treeNodeSchema.safeParse(broken).success);
});
