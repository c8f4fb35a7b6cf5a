import type { GroupWithChildren } from "./group-with-children.ts";
import type { Host } from "./host.ts";

interface GroupNode {
  readonly local_id: number | null;
  readonly parent_group: { readonly local_id: number | null } | null;
}

/**
 * The group and all groups below it, level by level, in the order of the list. Only the id of the first
 * argument counts; the result holds the list's own objects.
 */
export function getAllChildrenGroups<Group extends GroupNode>(
  { local_id }: { readonly local_id: number | null },
  groups: readonly Group[],
): Group[] {
  const root = local_id === null ? undefined : groups.find((group) => group.local_id === local_id);
  return root ? subtreeOf(root, childrenById(groups)) : [];
}

/** Attaches to every group itself and all groups below it. The list is scanned once, not once per group. */
export function attachChildrenGroups(groups: readonly GroupWithChildren[]): void {
  const children = childrenById(groups);
  for (const group of groups) group.children_groups = subtreeOf(group, children);
}

type ChildrenById<Group> = ReadonlyMap<number | null, readonly Group[]>;

function childrenById<Group extends GroupNode>(groups: readonly Group[]): ChildrenById<Group> {
  const children = Map.groupBy(groups, ({ parent_group }) => parent_group?.local_id ?? null);
  children.delete(null);
  return children;
}

function subtreeOf<Group extends GroupNode>(root: Group, children: ChildrenById<Group>): Group[] {
  // A set iterates in insertion order, and holds each group only once even when two are nested in each other.
  const subtree = new Set([root]);
  for (const group of subtree) for (const child of children.get(group.local_id) ?? []) subtree.add(child);
  return [...subtree];
}

/** Attaches to every group the hosts that are in it or anywhere below it. */
export function attachChildrenHosts(
  groups: readonly Pick<GroupWithChildren, "local_id" | "children_hosts">[],
  hosts: readonly Host[],
  parentIds: ReadonlyMap<number, number | null | undefined>,
): void {
  const lists = new Map<number, Host[]>();
  for (const group of groups) {
    if (group.local_id === null) continue;
    group.children_hosts = [];
    lists.set(group.local_id, group.children_hosts);
  }
  for (const host of hosts) {
    let id = host.group?.local_id;
    // More steps than there are groups would mean a cycle, in which a list may have got this host already.
    for (let steps = 0; typeof id === "number" && steps <= parentIds.size; steps++) {
      const list = lists.get(id);
      if (list && list[list.length - 1] !== host) list.push(host);
      id = parentIds.get(id);
    }
  }
}
