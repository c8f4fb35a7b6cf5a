/*
 * Renders the left-hand buttons and, beside them, the layout switch, tags, sorting and team
 * presence that fit the measured width. The outer component spreads the sort settings into
 * separate props for a memoized inner one, which compares props shallowly and is passed over while
 * they stay equal. That holds just as long as the caller keeps onFiltersChanged and the tags value
 * identical between renders.
 */
import { memo, type ReactNode } from "react";
import { useSelector } from "react-redux";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";
import { defineStyles, useSize } from "../../kit/index.ts";
import { FiltersBar, type HostFilters, LayoutSwitch, Sort, Tags } from "../../lists/index.ts";

interface HostsFiltersHeaderProps {
  className?: string;
  filters: Pick<HostFilters, "tags" | "sort">;
  onFiltersChanged(change: Partial<HostFilters>): void;
  /** The screen's buttons, on the left. */
  children: ReactNode;
}

/** Kept free for the avatars. */
const PRESENCE_WIDTH = 81;

const HostsTeamPresence = loadOnFirstUse(
  async () => (await import("../../presence/team-presence-menu.tsx")).HostsTeamPresence,
);

const useStyles = defineStyles()({
  actions: { display: "flex", alignItems: "center", gap: 5, "& > :first-of-type": { marginRight: 5 } },
  filters: {
    display: "flex",
    flex: 1,
    alignItems: "center",
    justifyContent: "flex-end",
    gap: 5,
    minWidth: 0,
  },
});

/** The bar under the search. As it narrows, its filters give way one by one. */
export function HostsFiltersHeader({
  className,
  filters,
  onFiltersChanged,
  children,
}: HostsFiltersHeaderProps) {
  const { classes } = useStyles();
  return (
    <FiltersBar largeHeight={false} className={className}>
      <div className={classes.actions}>{children}</div>
      <HeaderFilters tags={filters.tags} {...filters.sort} onFiltersChanged={onFiltersChanged} />
    </FiltersBar>
  );
}

type HeaderFiltersProps = Pick<HostFilters, "tags"> &
  HostFilters["sort"] &
  Pick<HostsFiltersHeaderProps, "onFiltersChanged">;

/** Takes plain values, so that a keystroke in the search does not render it again. */
const HeaderFilters = memo(function HeaderFilters({ tags, onFiltersChanged, ...sort }: HeaderFiltersProps) {
  const { classes } = useStyles();
  const isSignedIn = useSelector(isUserAuthorizedSelector);
  const { sizeObserverRef, width } = useSize();
  // Thresholds are compared with what is left after the avatars' share. At a width of 300 this is
  // 219, so tags and sorting show and the layout switch, which needs 250, does not. At 150 it is
  // 69: tags and sorting are gone too, and presence, for a signed-in user, is told that it stands
  // at the end.
  const available = width - PRESENCE_WIDTH;
  return (
    <div ref={sizeObserverRef} className={classes.filters}>
      {available >= 250 && <LayoutSwitch tab="hosts" />}
      {available >= 100 && <Tags selectedTags={tags} onChange={onFiltersChanged} />}
      {available >= 200 && <Sort sort={sort} onChange={onFiltersChanged} />}
      {available >= 0 && isSignedIn && <HostsTeamPresence endPosition={available < 100} />}
    </div>
  );
});
