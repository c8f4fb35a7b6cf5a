import type { LayoutNode } from "./layout-node.ts";

/** A node's position in its tab, as fractions of the tab's sides. */
export interface NodeRect {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export type Direction = "upper" | "lower" | "left" | "right";

/** After resizing, two edges that visually coincide can differ in their last digits. */
const MEETING_DISTANCE = 0.001;

/** Adds the rectangles of all descendants. The node's own rectangle must already be in the map. */
export function calculateRects(node: LayoutNode, rects: Map<LayoutNode, NodeRect>): void {
  if (node.children.length === 0) return;
  const rect = rectOf(node, rects);
  const isVertical = node.layout === "vertical";
  let offset = isVertical ? rect.top : rect.left;
  for (const child of node.children) {
    const end = offset + child.size * (isVertical ? rect.bottom - rect.top : rect.right - rect.left);
    rects.set(
      child,
      isVertical ? { ...rect, top: offset, bottom: end } : { ...rect, left: offset, right: end },
    );
    offset = end;
    calculateRects(child, rects);
  }
}

export function rectOf(node: LayoutNode, rects: ReadonlyMap<LayoutNode, NodeRect>): NodeRect {
  const rect = rects.get(node);
  if (!rect) throw new Error(`Missing rect for node: ${node.id}`);
  return rect;
}

/** How much of their common edge two panes share; -1 when `candidate` doesn't meet `source` on that side. */
export function measureAdjacentRank(source: NodeRect, candidate: NodeRect, direction: Direction): number {
  switch (direction) {
    case "upper":
      return meet(candidate.bottom, source.top) ? horizontalOverlap(source, candidate) : -1;
    case "lower":
      return meet(candidate.top, source.bottom) ? horizontalOverlap(source, candidate) : -1;
    case "left":
      return meet(candidate.right, source.left) ? verticalOverlap(source, candidate) : -1;
    case "right":
      return meet(candidate.left, source.right) ? verticalOverlap(source, candidate) : -1;
  }
}

function meet(a: number, b: number): boolean {
  return Math.abs(a - b) < MEETING_DISTANCE;
}

function horizontalOverlap(a: NodeRect, b: NodeRect): number {
  return Math.max(0, Math.min(a.right, b.right) - Math.max(a.left, b.left));
}

function verticalOverlap(a: NodeRect, b: NodeRect): number {
  return Math.max(0, Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top));
}
