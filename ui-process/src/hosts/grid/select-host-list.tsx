import { Host } from "#shared/records/host.ts";
import { defineStyles } from "../../kit/index.ts";
import { GroupPath, type HostFilters, useGroupPath } from "../../lists/index.ts";
import type { HostOrGroup } from "../hosts-and-groups.ts";
import {
  FilteredVirtualizedHosts,
  type FilteredVirtualizedHostsProps,
} from "./filtered-virtualized-hosts.tsx";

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
  className?: string;
  onFiltersChanged(change: Partial<HostFilters>): void;
  /** Gets the entry that was clicked or chosen with Enter or the space bar, or nothing when the selection is cleared. */
  onClick?(entity?: HostOrGroup): void;
  /** A host was double-clicked, or chosen with the space bar. */
  onSelect?(host: Host): void;
}

const useStyles = defineStyles()({
  list: { display: "flex", flex: 1, flexDirection: "column", minHeight: 0 },
});

/** The list of a host picker, in which the user browses through groups. */
export function SelectHostList({
  className,
  filters: givenFilters,
  onFiltersChanged,
  onClick,
  onSelect,
  ...gridProps
}: SelectHostListProps) {
  const { classes, cx } = useStyles();
  const { filters, pathProps } = useGroupPath(gridProps.groups, givenFilters, onFiltersChanged);
  return (
    <div className={cx(classes.list, className)}>
      <GroupPath {...pathProps} />
      <FilteredVirtualizedHosts
        {...gridProps}
        filters={filters}
        multiselect={false}
        withoutContextMenu
        disableGridLayout
        disableDragAndDrop
        showEmptySearchTips
        openGroup={({ local_id }) => onFiltersChanged({ groupId: local_id })}
        onGroupSelect={(group) => onClick?.(group)}
        onHostSelect={(host, keyEvent) => {
          // The arrow keys select, too, but only to walk through the list.
          if (keyEvent && keyEvent.key !== " ") return;
          onClick?.(host);
          if (keyEvent) onSelect?.(host);
        }}
        onEnter={([host]) => host instanceof Host && onClick?.(host)}
        onClearSelection={() => onClick?.()}
        onDoubleClick={(host) => onSelect?.(host)}
      />
    </div>
  );
}
