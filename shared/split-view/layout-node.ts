import * as z from "zod/mini";

/** One pane of a workspace's tab, or a rectangle that is divided among its children. */
export interface LayoutNode {
  /** A pane carries the id of what it shows. */
  id: string;
  /** "single" is a pane; the others lay their children out side by side, or one below the other. */
  layout: "single" | "horizontal" | "vertical";
  /** The share of the parent's width or height, 0 to 1; the root's is 1. */
  size: number;
  children: LayoutNode[];
}

/** Validates the shape of a node from outside, but not whether its sizes add up. */
export const treeNodeSchema = z.object({
  id: z.string(),
  layout: z.enum(["single", "horizontal", "vertical"]),
  size: z.number().check(z.gte(0), z.lte(1)),
  get children(): z.ZodMiniArray<z.ZodMiniType<LayoutNode>> {
    return z.array(treeNodeSchema);
  },
});

export function isLeaf(node: LayoutNode): boolean {
  return node.children.length === 0;
}

export function createLeaf(id: string, size: number): LayoutNode {
  return { id, layout: "single", size, children: [] };
}
