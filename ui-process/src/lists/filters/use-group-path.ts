import { useEffect, useMemo, useRef } from "react";
import type { GroupWithChildren } from "#shared/records/group-with-children.ts";
import type { HostFilters } from "./filters.ts";

/**
 * The opened group and the path to it, derived from the group's parents, so that it follows a renamed or moved group.
 * When the opened group goes, the nearest group above it that remains is opened instead.
 */
export function useGroupPath(
  groups: readonly GroupWithChildren[],
  given: HostFilters,
  onFiltersChanged: (change: Pick<HostFilters, "groupId">) => void,
) {
  const formerIds = useRef<(number | null)[]>([]);
  const openedGroup = useMemo(() => {
    if (given.groupId === null) return undefined;
    const candidates = [given.groupId, ...formerIds.current];
    return candidates.map((id) => groups.find(({ local_id }) => local_id === id)).find(Boolean);
  }, [groups, given.groupId]);
  const groupId = openedGroup?.local_id ?? null;
  const path = openedGroup ? [...openedGroup.parentGroups.toReversed(), openedGroup] : [];

  useEffect(() => {
    formerIds.current = openedGroup?.parentGroups.map(({ local_id }) => local_id) ?? [];
    if (groupId !== given.groupId) onFiltersChanged({ groupId });
  });

  return {
    openedGroup,
    /** The given filters, with a group that exists. */
    filters: useMemo(() => (groupId === given.groupId ? given : { ...given, groupId }), [given, groupId]),
    /** For `GroupPath`. */
    pathProps: {
      groups: path,
      onClick: (chosen: typeof path) => onFiltersChanged({ groupId: chosen.at(-1)?.local_id ?? null }),
    },
  };
}
