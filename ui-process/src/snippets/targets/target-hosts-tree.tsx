/*
 * Draws groups and hosts as one flat list of rows with check boxes, narrowed by search, tags and
 * the opened group. The selection belongs to the parent: a click computes a new set and hands it
 * to `onChange`, and the next render derives the marks from it. The filters are local state, so
 * narrowing the list or opening a group leaves the picks alone, including those that are out of
 * sight.
 */
import { type ReactNode, useMemo, useState } from "react";
import type { GroupWithChildren } from "#shared/records/group-with-children.ts";
import { Host } from "#shared/records/host.ts";
import { groupPresenter, HostPresenter } from "#shared/records/presenters.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import { FormFooter, SelectEntityForm } from "../../forms/index.ts";
import {
  Checkbox,
  DownArrowIcon,
  defineStyles,
  EmptySearchScreen,
  HostsIcon,
  IconButton,
  ItemLayout,
  Typography,
  VellmarEntityIcon,
} from "../../kit/index.ts";
import {
  DefaultEmptyHostsScreen,
  GroupPath,
  getDefaultHostFilter,
  getFilteredGroups,
  getFilteredHosts,
  type HostFilters,
  Tags,
  useGroupPath,
  VirtualRows,
} from "../../lists/index.ts";
import { markOfGroup, type TargetSelection, toggleGroup, toggleHost } from "./target-selection.ts";

interface TargetHostsTreeProps {
  title: string;
  /** The vault that the hosts lie in, if it is a single one. */
  vault?: Placed;
  hosts: Host[];
  groups: GroupWithChildren[];
  selection: TargetSelection;
  onChange: (selection: TargetSelection) => void;
  onClose: () => void;
  /** The footer, which is left out while there is no host. */
  children: ReactNode;
}

/**
 * A string is a section title. Rows are told apart at run time, first by being a string and then
 * by being a `Host` instance; whatever remains is treated as a group.
 */
type Row = "Groups" | "Hosts" | GroupWithChildren | Host;

/**
 * Each title occurs at most once in the list, so it can be its own key.
 */
const keyOf = (row: Row) => (typeof row === "string" ? row : row.entityLocalPath);
/**
 * A section without rows loses its title too, so an empty list means that there is nothing to
 * show.
 */
const titled = (title: Row, rows: Row[]) => (rows.length > 0 ? [title, ...rows] : []);

/**
 * A row is 58 high while the list below is told 60, which leaves a gap of 2 between the cards.
 * Change both together.
 */
const useStyles = defineStyles()({
  path: { "&&": { padding: "0 10px" } },
  title: { padding: "8px 5px 4px" },
  row: {
    display: "flex",
    alignItems: "center",
    height: 58,
    paddingRight: 5,
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--card-a)",
    "&:hover": { background: "var(--card-c)" },
  },
  choice: {
    display: "flex",
    flex: 1,
    alignItems: "center",
    alignSelf: "stretch",
    gap: 10,
    minWidth: 0,
    paddingLeft: 10,
    // The whole row counts as the check box under the pointer, whose hover colour would hide the new mark.
    "&& .Mui-checked, && .MuiCheckbox-indeterminate": { color: "var(--button-accent) !important" },
  },
  entity: { flex: 1, minWidth: 0 },
  open: { transform: "rotate(-90deg)" },
  footer: { display: "grid", overflow: "clip", overflowClipMargin: "4px", gap: 10 },
});

/** A picker of several hosts, in which a group stands for every host below it. */
export function TargetHostsTree({
  title,
  vault,
  hosts,
  groups,
  selection,
  onChange,
  onClose,
  children,
}: TargetHostsTreeProps) {
  const { classes } = useStyles();
  const [ownFilters, setFilters] = useState(getDefaultHostFilter);
  // Merges into the latest filters, so a caller passes only what changes. Opening a group sets
  // `groupId` and empties the search, while the chosen tags stay.
  const onFiltersChanged = (change: Partial<HostFilters>) =>
    setFilters((before) => ({ ...before, ...change }));
  const { filters, pathProps } = useGroupPath(groups, ownFilters, onFiltersChanged);
  // Groups are left out while a tag is chosen, and only hosts are listed then. The memo keeps the
  // same array until the records or filters change, so a click on a check box does not filter
  // again.
  const rows = useMemo(
    () => [
      ...titled("Groups", filters.tags.length > 0 ? [] : getFilteredGroups(groups, filters)),
      ...titled("Hosts", getFilteredHosts(hosts, filters, groups)),
    ],
    [hosts, groups, filters],
  );

  function drawRow(row: Row) {
    if (typeof row === "string") {
      return (
        <Typography component="h3" bold color="primary" className={classes.title}>
          {row}
        </Typography>
      );
    }
    const isHost = row instanceof Host;
    // A host is marked "full" or false, a group "full", "partial" or undefined. Only "full" checks
    // the box, and only "partial" makes it indeterminate.
    const mark = isHost ? selection.has(row.local_id) && "full" : markOfGroup(selection, row);
    // The names on the left must keep the order of the parts on the right.
    const [label, description, icon] = (["label", "description", "icon"] as const).map((part) =>
      isHost ? HostPresenter[part](row) : groupPresenter[part](row),
    );
    // The open button stays outside the label, so that a click on it enters the group without
    // toggling its hosts.
    return (
      <div className={classes.row}>
        {/* biome-ignore lint/a11y/noLabelWithoutControl: the check box is its control */}
        <label className={classes.choice}>
          <Checkbox
            checked={mark === "full"}
            indeterminate={mark === "partial"}
            slotProps={{ input: { "aria-label": label } }}
            onChange={() => onChange(isHost ? toggleHost(selection, row) : toggleGroup(selection, row))}
          />
          <ItemLayout
            className={classes.entity}
            icon={<VellmarEntityIcon icon={icon} />}
            title={label}
            subtitle={description}
          />
        </label>
        {!isHost && (
          <IconButton
            size="medium"
            aria-label={`Open ${label}`}
            onClick={() => onFiltersChanged({ groupId: row.local_id, search: "" })}
          >
            <DownArrowIcon className={classes.open} />
          </IconButton>
        )}
      </div>
    );
  }

  // The footer depends on all hosts, not on the visible rows, so its button stays within reach
  // while a search finds nothing. An empty list is put down to the search or tags if there are
  // any; otherwise, as in an opened group without entries, the default screen appears.
  return (
    <SelectEntityForm
      title={title}
      vault={vault}
      filters={filters}
      onFiltersChanged={onFiltersChanged}
      additionalFilters={<Tags selectedTags={filters.tags} onChange={onFiltersChanged} />}
      add={{
        isEmpty: hosts.length + groups.length === 0,
        icon: <HostsIcon />,
        title: "Create hosts",
        description: "A snippet runs on hosts that you have saved.",
      }}
      onClose={onClose}
    >
      <GroupPath {...pathProps} className={classes.path} />
      {rows.length > 0 ? (
        <VirtualRows label="Hosts and groups" rows={rows} keyOf={keyOf} rowHeight={60}>
          {drawRow}
        </VirtualRows>
      ) : filters.search || filters.tags.length > 0 ? (
        <EmptySearchScreen />
      ) : (
        <DefaultEmptyHostsScreen />
      )}
      {hosts.length > 0 && (
        <FormFooter>
          <div className={classes.footer}>{children}</div>
        </FormFooter>
      )}
    </SelectEntityForm>
  );
}
