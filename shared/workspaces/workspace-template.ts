/*
 * Turns a live workspace into a template that can be stored, and hands its panes back for
 * terminals that were reopened from it. Saving keeps the terminals that can be restored, makes an
 * entry of each, and then translates the live layout to entry ids; reopening translates it back.
 * Entry ids therefore tie everything together, and a pane whose id has no entry is removed. The
 * comparison methods look at one aspect each, and none of them covers the whole template.
 */
import * as z from "zod/mini";
import { deepEqual } from "../deep-equal.ts";
import { logger } from "../logger/logger.ts";
import { BaseEntity, type BaseFields, type Init } from "../records/base-entity.ts";
import type { HostFields } from "../records/host.ts";
import type { LayoutNode } from "../split-view/layout-node.ts";
import { SplitViewLayoutTree } from "../split-view/split-view-layout-tree.ts";
import type { TerminalRecord } from "../state/terminal-record.ts";
import type { Workspace, WorkspaceViewMode } from "../state/workspace-record.ts";
import { WorkspaceTemplateLayout } from "./workspace-template-layout.ts";
import { WorkspaceTerminal, type WorkspaceTerminalInit } from "./workspace-terminal.ts";

export interface WorkspaceTemplateFields extends BaseFields {
  entityName: "workspaceTemplate";
  viewMode: WorkspaceViewMode;
  label: string;
  workspaceTerminals: WorkspaceTerminal[];
  workspaceLayout: { layoutRoot: LayoutNode };
}

/**
 * Accepts plain data where the class holds instances. A missing view mode, label or layout gets a
 * default, and so does null.
 */
export type WorkspaceTemplateInit = Init<BaseFields> & {
  entityName?: "workspaceTemplate";
  viewMode?: WorkspaceViewMode | null;
  label?: string | null;
  workspaceTerminals: readonly WorkspaceTerminalInit[];
  workspaceLayout?: { layoutRoot: LayoutNode } | null;
};

/** A live workspace and what it takes to describe it. */
interface LiveWorkspace {
  workspace: Workspace;
  allTerminals: Readonly<Record<string, TerminalRecord>>;
  existingHosts: readonly Pick<HostFields, "local_id">[];
}

export const defaultWorkspaceTemplateName = "New Workspace Template";

const hostReferenceSchema = z.object({ local_id: z.nullish(z.number()), id: z.nullish(z.number()) });

/**
 * Checks the shape only: any string passes as a view mode, and any value as a protocol or startup
 * snippet. Null is accepted for a host but not for a label, and each entry must have an id, since
 * the layout refers to it.
 */
const storedTemplateSchema = z.object({
  local_id: z.optional(z.number()),
  viewMode: z.optional(z.string()),
  label: z.optional(z.string()),
  workspaceTerminals: z
    .array(
      z.object({
        id: z.string(),
        label: z.optional(z.string()),
        host: z.nullish(hostReferenceSchema),
        protocol: z.optional(z.unknown()),
        startupSnippet: z.optional(z.unknown()),
      }),
    )
    .check(z.minLength(1)),
  workspaceLayout: z.optional(z.object({ layoutRoot: SplitViewLayoutTree.treeNodeSchema })),
});

/** A saved workspace: its terminals and how they share the tab. */
export class WorkspaceTemplate extends BaseEntity<WorkspaceTemplateFields> {
  readonly entityName = "workspaceTemplate";
  viewMode: WorkspaceViewMode;
  label: string;
  workspaceTerminals: WorkspaceTerminal[];
  workspaceLayout: WorkspaceTemplateLayout;

  /**
   * The entries are built first because one without an id receives a random one, and the fallback
   * layout needs the final ids. Pruning comes last and only removes panes; an entry that has no
   * pane in a given layout does not gain one.
   */
  constructor(init: WorkspaceTemplateInit) {
    super(init);
    this.viewMode = init.viewMode ?? "focusView";
    this.label = init.label ?? "Workspace Template";
    this.workspaceTerminals = init.workspaceTerminals.map((terminal) => new WorkspaceTerminal(terminal));
    const ids = this.workspaceTerminals.map(({ id }) => id);
    const root = init.workspaceLayout?.layoutRoot ?? SplitViewLayoutTree.buildBalancedTree(ids).toJSON();
    this.workspaceLayout = new WorkspaceTemplateLayout(root);
    this.workspaceLayout.removeInvalidTerminals(this.workspaceTerminals);
  }

  static isValidWorkspaceTemplateInit(value: unknown): boolean {
    return storedTemplateSchema.safeParse(value).success;
  }

  static getSupportedOrderedTerminals(live: LiveWorkspace): TerminalRecord[] {
    const { workspace, allTerminals, existingHosts } = live;
    // An id without a record becomes an empty list and vanishes, while the others keep the order
    // of the workspace.
    return workspace.orderedTerminalIds
      .flatMap((id) => allTerminals[id] ?? [])
      .filter((terminal) => WorkspaceTerminal.isSupportedTerminal(terminal, existingHosts));
  }

  /** Returns nothing if none of the terminals could be restored. */
  static createTemplateFromWorkspace(live: LiveWorkspace): WorkspaceTemplate | undefined {
    const { workspace } = live;
    const terminals = WorkspaceTemplate.getSupportedOrderedTerminals(live);
    if (terminals.length === 0) {
      logger.info("Cannot create workspace template because the workspace contains no valid terminals");
      return undefined;
    }
    // No layout is passed here, because its leaves carry live terminal ids and the constructor
    // would remove them as unknown. The balanced layout it builds instead is replaced just below.
    // An empty title also falls back to the default name.
    const template = new WorkspaceTemplate({
      local_id: workspace.templateId,
      viewMode: workspace.viewMode,
      label: workspace.title || defaultWorkspaceTemplateName,
      workspaceTerminals: terminals.map(WorkspaceTerminal.createFromTerminal),
    });
    // Receives the filtered terminals, so the panes of those that cannot be restored leave the
    // layout too.
    template.setMappedLayoutForActiveTerminals(new SplitViewLayoutTree(workspace.layout), terminals);
    return template;
  }

  get nameInAnalytic() {
    return "Workspace Template";
  }

  get workspaceLayoutRoot(): LayoutNode {
    return this.workspaceLayout.layoutRoot;
  }

  getWorkspaceTerminal(id: string): WorkspaceTerminal | undefined {
    return this.workspaceTerminals.find((terminal) => terminal.id === id);
  }

  /**
   * Terminals are matched by their workspaceTerminalId. An entry with no terminal in the list
   * loses its pane in the result, while the template's own layout stays as it is.
   */
  getLayoutForTerminals(terminals: readonly TerminalRecord[]): SplitViewLayoutTree {
    return this.workspaceLayout.buildTreeFromTerminals(terminals);
  }

  /**
   * Each terminal needs its workspaceTerminalId, since a pane without one is left out.
   */
  setMappedLayoutForActiveTerminals(layout: SplitViewLayoutTree, terminals: readonly TerminalRecord[]): void {
    this.workspaceLayout = WorkspaceTemplateLayout.buildMappedLayoutWithWorkspaceTerminals(layout, terminals);
  }

  /**
   * Compares sorted copies, so neither the order of the entries nor the templates themselves are
   * affected. Only id, host and protocol count; titles, directories and commands do not.
   */
  areEqualTerminals(other: WorkspaceTemplate): boolean {
    const [own, others] = [this, other].map(({ workspaceTerminals }) =>
      workspaceTerminals.toSorted((a, b) => (a.id < b.id ? -1 : 1)),
    ) as [WorkspaceTerminal[], WorkspaceTerminal[]];
    // The length check comes first so that each index also exists in the other list.
    return (
      own.length === others.length && own.every((terminal, index) => terminal.isEqualTarget(others[index]!))
    );
  }

  /**
   * Here position matters: entries a, b differ from b, a, which areEqualTerminals treats as equal.
   */
  isEqualOrder(other: WorkspaceTemplate): boolean {
    return this.workspaceTerminals.every(({ id }, index) => other.workspaceTerminals[index]?.id === id);
  }

  isEqualLayout(other: WorkspaceTemplate): boolean {
    return deepEqual(this.workspaceLayoutRoot, other.workspaceLayoutRoot);
  }

  isEqualLabel(other: WorkspaceTemplate): boolean {
    return this.label === other.label;
  }

  isEqualViewMode(other: WorkspaceTemplate): boolean {
    return this.viewMode === other.viewMode;
  }
}
