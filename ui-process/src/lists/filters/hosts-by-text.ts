import { createSelector, lruMemoize } from "@reduxjs/toolkit";
import { hostsSelector } from "#shared/state/entity-selectors.ts";
import { filterEntities } from "./filter-entities.ts";
import { getDefaultFilter } from "./filters.ts";
import { exactnessOf, hostTexts } from "./host-filters.ts";

/** `(state, text)`: the hosts of the selected vaults that match a search, by name; what it names exactly comes first. */
export const allHostsByStringSelectorWithFilter = createSelector(
  [hostsSelector, (_state: unknown, search: string) => search],
  (hosts, search) =>
    filterEntities(hosts, { ...getDefaultFilter(), search }, hostTexts).sort(
      (one, other) => exactnessOf(search, other) - exactnessOf(search, one),
    ),
  // The default would keep the answer to every text that was ever typed.
  { memoize: lruMemoize, argsMemoize: lruMemoize },
);
