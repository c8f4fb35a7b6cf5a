import type { GroupWithChildren } from "#shared/records/group-with-children.ts";

interface Stored {
  local_id: number | null;
}

/** The local ids of the picked hosts, in the order in which they were picked. Groups only stand for their hosts. */
export type TargetSelection = ReadonlySet<number | null>;

type Group = Pick<GroupWithChildren, "children_hosts">;

export const selectionOf = (hosts: readonly Stored[] | null | undefined): TargetSelection =>
  new Set(hosts?.map(({ local_id }) => local_id));

export function markOfGroup(
  selection: TargetSelection,
  { children_hosts }: Group,
): "full" | "partial" | undefined {
  const { length } = children_hosts.filter(({ local_id }) => selection.has(local_id));
  if (length === 0) return undefined;
  return length === children_hosts.length ? "full" : "partial";
}

export const toggleHost = (selection: TargetSelection, host: Stored): TargetSelection =>
  selection.symmetricDifference(selectionOf([host]));

/** A group that is picked, wholly or partly, is cleared; any other is picked with all hosts below it. */
export function toggleGroup(selection: TargetSelection, group: Group): TargetSelection {
  const below = selectionOf(group.children_hosts);
  return markOfGroup(selection, group) ? selection.difference(below) : selection.union(below);
}
