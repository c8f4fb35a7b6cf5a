/*
 * Builds the strip above a list: the screen's own buttons on the left, then search, layout switch,
 * extra buttons and order on the right. FiltersHeader joins the bar with the controls and measures
 * the bar to decide whether the layout switch fits. Changes of search and order leave through one
 * callback as partial filters, while the layout switch gets no callback and works by its tab
 * alone.
 */
import type { ComponentPropsWithRef, KeyboardEvent, ReactNode, RefObject } from "react";
import type { ListTab } from "#shared/state/layout.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { useSize } from "../../kit/hooks/use-size.ts";
import type { Filters } from "../filters/filters.ts";
import { CompactSearch } from "./compact-search.tsx";
import { LayoutSwitch } from "./layout-switch.tsx";
import { Sort } from "./sort.tsx";

/** A narrower header has no room for the layout switch. */
const LAYOUT_SWITCH_WIDTH = 700;

/**
 * The container rule names the bar "toolbar", so styles of its contents can depend on its width
 * through container queries. In return the contents can't determine that width.
 */
const useStyles = defineStyles()({
  bar: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 10,
    height: 46,
    padding: "0 20px",
    borderBottom: "1px solid var(--border-light)",
    background: "var(--surface-lowest)",
    boxSizing: "border-box",
    container: "toolbar / inline-size",
  },
  large: { height: "var(--header-height)" },
  lighter: { background: "var(--surface-high)" },
  actions: { display: "flex", alignItems: "center", gap: 10, minWidth: 0 },
  filters: { display: "flex", flex: 1, alignItems: "center", justifyContent: "flex-end", gap: 5 },
});

interface FiltersComponentProps {
  tab: ListTab;
  filters: Filters;
  /**
   * Gets only the fields that changed, such as { sort } from the order menu, so the other filters
   * have to be kept by the receiver.
   */
  onChange: (change: Partial<Filters>) => void;
  searchRef?: RefObject<HTMLInputElement | null>;
  onSearchKeyDown?: (event: KeyboardEvent) => void;
  isOnlySearch?: boolean;
  /**
   * Also makes the search field go without its margins.
   */
  disableSort?: boolean;
  /**
   * FiltersHeader turns this on by itself in a narrow bar, so false there doesn't force the switch
   * to appear.
   */
  disableLayoutSwitch?: boolean;
  /** Further buttons, such as the one of the tags. */
  additionalFilters?: ReactNode;
  dark?: boolean;
  className?: string;
}

/** Search, layout and order in a row. */
export function FiltersComponent({
  tab,
  filters,
  onChange,
  searchRef,
  onSearchKeyDown,
  isOnlySearch,
  disableSort,
  disableLayoutSwitch,
  additionalFilters,
  dark,
  className,
}: FiltersComponentProps) {
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.filters, className)}>
      <CompactSearch
        inputRef={searchRef}
        search={filters.search}
        onChange={onChange}
        onKeyDown={onSearchKeyDown}
        withoutMargins={disableSort}
        isOnlySearch={isOnlySearch}
      />
      {!disableLayoutSwitch && <LayoutSwitch tab={tab} dark={dark} />}
      {additionalFilters}
      {!disableSort && <Sort sort={filters.sort} onChange={onChange} dark={dark} />}
    </div>
  );
}

interface FiltersBarProps extends ComponentPropsWithRef<"div"> {
  /**
   * Both flags count as true when undefined, which is what FiltersHeader passes on if its caller
   * leaves them out.
   */
  largeHeight?: boolean;
  isLighten?: boolean;
}

/** The bar alone, for a screen that arranges its own filters. */
export function FiltersBar({
  largeHeight = true,
  isLighten = true,
  className,
  ...barProps
}: FiltersBarProps) {
  const { classes, cx } = useStyles();
  // The ref that FiltersHeader measures with arrives among barProps and so ends up on this div.
  return (
    <div
      {...barProps}
      className={cx(classes.bar, largeHeight && classes.large, isLighten && classes.lighter, className)}
    />
  );
}

interface FiltersHeaderProps
  extends Omit<FiltersComponentProps, "onChange" | "isOnlySearch" | "dark">,
    Pick<FiltersBarProps, "largeHeight" | "isLighten"> {
  /**
   * Handed to FiltersComponent as its onChange.
   */
  onFiltersChanged: FiltersComponentProps["onChange"];
  /** The screen's buttons, on the left. */
  children?: ReactNode;
}

/** The bar above a screen's records. */
export function FiltersHeader({
  onFiltersChanged,
  disableLayoutSwitch,
  largeHeight,
  isLighten,
  className,
  children,
  ...filtersProps
}: FiltersHeaderProps) {
  const { classes } = useStyles();
  // This is the width of the whole bar, not of the room left beside the buttons. At 699 the layout
  // switch is gone, at 700 it is shown.
  const { sizeObserverRef, width } = useSize();
  return (
    <FiltersBar ref={sizeObserverRef} largeHeight={largeHeight} isLighten={isLighten} className={className}>
      {children && <div className={classes.actions}>{children}</div>}
      <FiltersComponent
        {...filtersProps}
        onChange={onFiltersChanged}
        disableLayoutSwitch={disableLayoutSwitch || width < LAYOUT_SWITCH_WIDTH}
      />
    </FiltersBar>
  );
}
