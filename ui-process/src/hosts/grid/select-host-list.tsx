import { type KeyboardEvent, type Ref, useImperativeHandle, useRef } from "react";
import { Host } from "#shared/records/host.ts";
import { defineStyles } from "../../kit/index.ts";
import {
  type EntitiesLayoutHandle,
  GroupPath,
  getFilteredGroups,
  getFilteredHosts,
  type HostFilters,
  useGroupPath,
} from "../../lists/index.ts";
import type { HostOrGroup } from "../hosts-and-groups.ts";
import { findQuickTarget } from "../quick-connect/find-quick-target.ts";
import {
  FilteredVirtualizedHosts,
  type FilteredVirtualizedHostsProps,
} from "./filtered-virtualized-hosts.tsx";

export interface SelectHostListHandle {
  /** For the search above the list: Down leads into the list, and so does Enter unless the search means one host. */
  takeSearchKey(event: KeyboardEvent): void;
}

interface SelectHostListProps
  extends Pick<
    FilteredVirtualizedHostsProps,
    | "hosts"
    | "groups"
    | "sort"
    | "filters"
    | "exclude"
    | "emptyScreen"
    | "forcedSelectedItem"
    | "layoutSourceProps"
  > {
  ref?: Ref<SelectHostListHandle>;
  className?: string;
  onFiltersChanged(change: Partial<HostFilters>): void;
  /** Gets the entry that was clicked or chosen with Enter or the space bar, or nothing when the selection is cleared. */
  onClick?(entity?: HostOrGroup): void;
  /** A host was double-clicked, or chosen with Enter or the space bar. */
  onSelect?(host: Host): void;
}

const useStyles = defineStyles()({
  list: { display: "flex", flex: 1, flexDirection: "column", minHeight: 0, outline: "none" },
});

/** The list of a host picker, in which the user browses through groups. */
export function SelectHostList({
  ref,
  className,
  filters: givenFilters,
  onFiltersChanged,
  onClick,
  onSelect,
  ...gridProps
}: SelectHostListProps) {
  const { classes, cx } = useStyles();
  const { hosts, groups, exclude } = gridProps;
  const { filters, pathProps } = useGroupPath(groups, givenFilters, onFiltersChanged);
  const frame = useRef<HTMLDivElement>(null);
  const grid = useRef<EntitiesLayoutHandle>(null);
  const choose = (host: Host) => {
    onClick?.(host);
    onSelect?.(host);
  };
  const findMeantHost = (): Host | undefined => {
    const shownHosts = getFilteredHosts(hosts, filters, groups).filter((host) => !exclude?.(host));
    const hasShownGroups = getFilteredGroups(groups, filters).length > 0;
    const target = findQuickTarget(filters.search, { hosts: shownHosts, shownHosts, hasShownGroups });
    return target !== "list" && target.isSaved ? target.host : undefined;
  };
  useImperativeHandle(ref, () => ({
    takeSearchKey(event) {
      if (event.nativeEvent.isComposing || !["ArrowDown", "Enter"].includes(event.key)) return;
      // The list would take this key press for one of its own.
      event.stopPropagation();
      event.preventDefault();
      const meant = event.key === "Enter" && filters.search.trim() ? findMeantHost() : undefined;
      if (meant) choose(meant);
      else grid.current?.enter(event.nativeEvent);
    },
  }));
  return (
    <div ref={frame} tabIndex={-1} className={cx(classes.list, className)}>
      <GroupPath {...pathProps} />
      <FilteredVirtualizedHosts
        {...gridProps}
        layoutRef={grid}
        filters={filters}
        multiselect={false}
        withoutContextMenu
        disableGridLayout
        disableDragAndDrop
        showEmptySearchTips
        openGroup={({ local_id }) => onFiltersChanged({ groupId: local_id, search: "" })}
        onEmptyScreenVisibilityChanged={(isEmpty) => {
          // The list that had the focus has gone.
          if (isEmpty && document.activeElement === document.body) frame.current?.focus();
        }}
        onGroupSelect={(group) => onClick?.(group)}
        onHostSelect={(host, keyEvent) => {
          // The arrow keys select, too, but only to walk through the list.
          if (keyEvent?.key === " ") choose(host);
          else if (!keyEvent) onClick?.(host);
        }}
        onEnter={([host]) => host instanceof Host && choose(host)}
        onClearSelection={() => onClick?.()}
        onDoubleClick={(host) => onSelect?.(host)}
      />
    </div>
  );
}
