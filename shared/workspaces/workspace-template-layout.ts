import type { LayoutNode } from "../split-view/layout-node.ts";
import { SplitViewLayoutTree } from "../split-view/split-view-layout-tree.ts";
import type { TerminalRecord } from "../state/terminal-record.ts";

/** What the layout needs of a live terminal. */
type LiveTerminal = Pick<TerminalRecord, "id" | "workspaceTerminalId">;

/** The panes of a template; each leaf carries the id of one of its entries. */
export class WorkspaceTemplateLayout {
  layoutRoot: LayoutNode;

  constructor(layoutRoot: LayoutNode) {
    this.layoutRoot = layoutRoot;
  }

  /** The panes of a live workspace, as a template keeps them. */
  static buildMappedLayoutWithWorkspaceTerminals(
    layout: SplitViewLayoutTree,
    terminals: readonly LiveTerminal[],
  ): WorkspaceTemplateLayout {
    const ids = new Map(terminals.map(({ id, workspaceTerminalId }) => [id, workspaceTerminalId]));
    return new WorkspaceTemplateLayout(mapLeafs(layout, ids).toJSON());
  }

  /** The panes of the live terminals that were opened from the template's entries. */
  buildTreeFromTerminals(terminals: readonly LiveTerminal[]): SplitViewLayoutTree {
    const ids = new Map(terminals.map(({ id, workspaceTerminalId }) => [workspaceTerminalId, id]));
    return mapLeafs(new SplitViewLayoutTree(this.layoutRoot), ids);
  }

  removeInvalidTerminals(entries: readonly { id: string }[]): void {
    const ids = new Map(entries.map(({ id }) => [id, id]));
    this.layoutRoot = mapLeafs(new SplitViewLayoutTree(this.layoutRoot), ids).toJSON();
  }
}

/** Gives each pane its new id; panes without one leave the tree. */
function mapLeafs(
  tree: SplitViewLayoutTree,
  ids: ReadonlyMap<string | undefined, string | undefined>,
): SplitViewLayoutTree {
  const unknownIds = [...tree.leafs()].map(({ id }) => id).filter((id) => !ids.get(id));
  const rest = unknownIds.reduce((smaller, id) => smaller.remove(id), tree);
  const root = rest.mapDepthFirst<LayoutNode>({
    onLeaf: (leaf) => ({ ...leaf, id: ids.get(leaf.id) ?? leaf.id }),
    onSplit: (node, mapChild) => ({ ...node, children: node.children.map(mapChild) }),
  });
  return new SplitViewLayoutTree(root);
}
