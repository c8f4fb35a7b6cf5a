import { type ReactNode, useEffect, useEffectEvent, useMemo } from "react";
import type { Host } from "#shared/records/host.ts";
import type { Sorting } from "#shared/state/sorting.ts";
import { EmptySearchScreen } from "../../kit/index.ts";
import {
  combineFilters,
  DefaultEmptyHostsScreen,
  getFilteredGroups,
  getFilteredHosts,
  type HostFilters,
} from "../../lists/index.ts";
import { VirtualizedHostsInternal, type VirtualizedHostsProps } from "./virtualized-hosts.tsx";

export interface FilteredVirtualizedHostsProps extends VirtualizedHostsProps {
  filters: HostFilters;
  /** Replaces the order in the filters. */
  sort?: Sorting;
  /** Returns true for a host that is not offered. Keep it the same function between renders. */
  exclude?(host: Host): boolean;
  /** Shows the standard empty screens where the following two are not given. */
  showEmptySearchTips?: boolean;
  emptyScreen?: ReactNode;
  emptySearchScreen?: ReactNode;
  onEmptyScreenVisibilityChanged?(isVisible: boolean): void;
}

/** The groups and hosts of the opened level that match the filters, or an empty screen. */
export function FilteredVirtualizedHosts({
  hosts: allHosts,
  groups: allGroups,
  filters,
  sort,
  exclude,
  additionalElements,
  editableGroupPreview,
  showEmptySearchTips,
  emptyScreen,
  emptySearchScreen,
  onEmptyScreenVisibilityChanged,
  ...gridProps
}: FilteredVirtualizedHostsProps) {
  const combined = useMemo(() => (sort ? combineFilters(filters, sort) : filters), [filters, sort]);
  const groups = useMemo(() => getFilteredGroups(allGroups, combined), [allGroups, combined]);
  const hosts = useMemo(() => {
    const found = getFilteredHosts(allHosts, combined, allGroups);
    return exclude ? found.filter((host) => !exclude(host)) : found;
  }, [allHosts, allGroups, combined, exclude]);
  const isPreviewHere = (editableGroupPreview?.parent_group?.local_id ?? null) === filters.groupId;
  const groupPreview = isPreviewHere ? editableGroupPreview : undefined;

  const hasEntries = hosts.length + groups.length > 0 || groupPreview || gridProps.editableHostPreview;
  const isEmpty = Boolean(showEmptySearchTips || emptyScreen || emptySearchScreen) && !hasEntries;
  const reportEmpty = useEffectEvent(() => onEmptyScreenVisibilityChanged?.(isEmpty));
  useEffect(() => void reportEmpty(), [isEmpty]);

  if (isEmpty) {
    const isFiltering = filters.search.trim() !== "" || filters.tags.length > 0;
    return isFiltering && allHosts.length + allGroups.length > 0
      ? (emptySearchScreen ?? <EmptySearchScreen />)
      : (emptyScreen ?? <DefaultEmptyHostsScreen />);
  }
  return (
    <VirtualizedHostsInternal
      {...gridProps}
      groups={groups}
      hosts={hosts}
      openedGroupId={filters.groupId}
      editableGroupPreview={groupPreview}
      additionalElements={filters.groupId === null ? additionalElements : undefined}
    />
  );
}
