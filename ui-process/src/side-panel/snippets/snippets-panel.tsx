/*
 * Lists the user's snippets and packages beside a terminal, with search, sorting and a button for
 * a new snippet. The filters, the stored records and the set of expanded package ids are combined
 * into one flat array of rows, which a virtual list draws. Typing in the search changes both the
 * filters and the expanded set, while a click on a package changes only the latter. Editing is
 * left to the parent through onEdit.
 */
import { useMemo, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { Snippet } from "#shared/records/snippet.ts";
import type { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { allSnippetsPackagesSelector, allSnippetsSelector } from "#shared/state/entity-selectors.ts";
import { SnippetIcon } from "../../kit/icons/interface-icons.tsx";
import { ToolbarButton, useSize } from "../../kit/index.ts";
import { EmptyListScreen, getDefaultFilter, Sort, useListFilters, VirtualRows } from "../../lists/index.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";
import { getFilteredSnippets, getFilteredSnippetsPackages } from "../../snippets/snippet-filters.ts";
import { SearchInput } from "../../terminal/search/search-input.tsx";
import { NoResults, PanelBar } from "../panel-parts.tsx";
import { SnippetsPackageRow } from "./snippets-package-row.tsx";
import { SnippetsPanelItem } from "./snippets-panel-item.tsx";
import { useIsInputLocked } from "./use-is-input-locked.ts";

/** A narrower header has no room for the sort control. */
const SORT_WIDTH = 275;

type Row = Snippet | SnippetsPackage;

/**
 * Snippets and packages share one list, so the key has to tell rows of both kinds apart.
 */
const pathOf = ({ entityLocalPath }: Row) => entityLocalPath;

/** The user's snippets beside a terminal, to run or paste there. */
export function SnippetsPanel({
  mediator,
  onEdit,
}: {
  mediator: TerminalMediator;
  onEdit: (snippet?: Snippet) => void;
}) {
  const dispatch = useDispatch();
  const snippets = useSelector(allSnippetsSelector);
  const packages = useSelector(allSnippetsPackagesSelector);
  const isDisabled = useIsInputLocked(mediator);
  const { filters, onFiltersChanged } = useListFilters("snippets", getDefaultFilter);
  const { sizeObserverRef, width } = useSize();
  const [isSearchFocused, setIsSearchFocused] = useState(false);
  const [selectedId, setSelectedId] = useState<number | null>(null);
  // It may contain undefined, because a search also adds the missing package id of snippets that
  // belong to no package.
  const [expandedIds, setExpandedIds] = useState<ReadonlySet<number | null | undefined>>(new Set());
  // Focus alone counts as searching, so the other header controls make room before the first
  // letter is typed.
  const isSearching = isSearchFocused || filters.search !== "";

  const rows = useMemo((): Row[] => {
    // Snippets without a package are grouped under the key undefined and are picked up again at
    // the end.
    const found = Map.groupBy(getFilteredSnippets(snippets, filters), (snippet) => snippet.package?.local_id);
    const named = new Set(getFilteredSnippetsPackages(packages, filters));
    // The search is blanked here to get the other packages too, then a package stays if its own
    // name matched or it holds a found snippet. With the search "git", a package "Deploy"
    // containing a match "git pull" is kept through found. The lookup in named compares by
    // identity, so both filter calls must return the same package objects.
    const packageRows = getFilteredSnippetsPackages(packages, { ...filters, search: "" })
      .filter((each) => named.has(each) || found.has(each.local_id))
      .flatMap((each) => [each, ...((expandedIds.has(each.local_id) && found.get(each.local_id)) || [])]);
    return [...packageRows, ...(found.get(undefined) ?? [])];
  }, [snippets, packages, filters, expandedIds]);

  /** A search opens the packages in which it has found something. */
  function search(change: { search: string }): void {
    // The filters in this closure are still the old ones, so the change is merged in by hand
    // below. A blank search finds nothing on purpose: it closes every package, including those
    // opened by a click.
    onFiltersChanged(change);
    const found = change.search.trim() ? getFilteredSnippets(snippets, { ...filters, ...change }) : [];
    setExpandedIds(new Set(found.map((snippet) => snippet.package?.local_id)));
  }

  function create(): void {
    dispatch(analytics("newSnippetButtonPressed", { createSnippetOrigin: "Terminal Side Bar" }));
    onEdit();
  }

  // The class of the record decides how it is drawn, so snippets must be real Snippet instances.
  // Toggling a package uses the symmetric difference: {1, 2} with 2 becomes {1}, with 3 it becomes
  // {1, 2, 3}. The result is a new set, which makes the memoised rows recompute.
  const drawRow = (row: Row) =>
    row instanceof Snippet ? (
      <SnippetsPanelItem
        snippet={row}
        terminalId={mediator.id}
        isDisabled={isDisabled}
        isSelected={row.local_id === selectedId}
        onToggle={() => setSelectedId((id) => (id === row.local_id ? null : row.local_id))}
        onEdit={() => onEdit(row)}
      />
    ) : (
      <SnippetsPackageRow
        snippetsPackage={row}
        isExpanded={expandedIds.has(row.local_id)}
        onToggle={() => setExpandedIds(expandedIds.symmetricDifference(new Set([row.local_id])))}
      />
    );

  return (
    <>
      <PanelBar ref={sizeObserverRef}>
        {!isSearching && (
          <ToolbarButton leftIcon={<SnippetIcon />} onClick={create}>
            New Snippet
          </ToolbarButton>
        )}
        <SearchInput search={filters.search} onChange={search} setIsSearchFocused={setIsSearchFocused} />
        {!isSearching && width > SORT_WIDTH && <Sort sort={filters.sort} onChange={onFiltersChanged} dark />}
      </PanelBar>
      {rows.length > 0 ? (
        <VirtualRows label="Snippets" rows={rows} keyOf={pathOf} rowHeight={60}>
          {drawRow}
        </VirtualRows>
      ) : filters.search ? (
        <NoResults />
      ) : (
        <EmptyListScreen
          isCompactView
          icon={SnippetIcon}
          title="No snippets"
          text="Save your most used commands as snippets to reuse them in one click."
        />
      )}
    </>
  );
}
