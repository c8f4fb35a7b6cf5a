import type { Sorting, SortType } from "#shared/state/sorting.ts";

export interface SortOrder {
  type: SortType;
  reverse: boolean;
}

export interface Filters {
  search: string;
  sort: SortOrder;
}

export interface HostFilters extends Filters {
  tags: string[];
  /** The local id of the opened group; null at the top. */
  groupId: number | null;
}

export const getDefaultFilter = (): Filters => ({ search: "", sort: { type: "name", reverse: false } });

export const getDefaultHostFilter = (): HostFilters => ({ ...getDefaultFilter(), tags: [], groupId: null });

/** A screen's filters with the order that the state keeps for it. */
export const combineFilters = <Own extends Filters>(filters: Own, { by, reverse }: Sorting): Own => ({
  ...filters,
  sort: { type: by, reverse },
});
