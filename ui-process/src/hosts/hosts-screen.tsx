/*
 * Joins the search bar, the grid, the edit panel and the menu into one screen. One set of filters
 * decides what the grid shows and also holds the line typed for Quick Connect. Connections are
 * dispatched through `connect`. Records chosen in the grid, and saved hosts found by Quick
 * Connect, pass through `readSaved` first, which saves the open form and then looks them up in the
 * store.
 */
import { useEffect, useMemo } from "react";
import { useSelector, useStore } from "react-redux";
import type { Host } from "#shared/records/host.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import { groupsSelector, hostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { showVaultsEmptyScreenSelector } from "#shared/state/vaults.ts";
import { getStoredEntity } from "../forms/index.ts";
import { EmptyScreenWrapper, HostsIcon } from "../kit/index.ts";
import {
  EmptyListScreen,
  GroupPath,
  getDefaultHostFilter,
  getFilteredGroups,
  getFilteredHosts,
  ListScreen,
  useEntitiesMenu,
  useGroupPath,
  useListFilters,
} from "../lists/index.ts";
import { TeamPromotion } from "../team/onboarding/team-promotion.tsx";
import { NoVaultsSelectedScreen } from "../vaults/index.ts";
import { type ConnectOptions, connectToHosts } from "./connect-to-hosts.ts";
import { FilteredVirtualizedHosts } from "./grid/filtered-virtualized-hosts.tsx";
import {
  type HostOrGroup,
  type HostsAndGroups,
  splitHostsAndGroups,
  uniqueHosts,
} from "./hosts-and-groups.ts";
import { HostsScreenSidebar } from "./hosts-screen-sidebar.tsx";
import { findQuickTarget } from "./quick-connect/find-quick-target.ts";
import { HostsEmptyScreen } from "./quick-connect/hosts-empty-screen.tsx";
import { QuickConnectBar } from "./quick-connect/quick-connect-bar.tsx";
import { HostsFiltersHeader } from "./screen/hosts-filters-header.tsx";
import { HostsMenu } from "./screen/hosts-menu.tsx";
import { NewHostToolbar } from "./screen/new-host-toolbar.tsx";
import { useActionField } from "./screen/use-action-field.ts";
import { useHostsPanel } from "./screen/use-hosts-panel.ts";

/**
 * Created once outside the component, so each render passes the same element.
 */
const emptyGroupScreen = (
  <EmptyListScreen
    icon={HostsIcon}
    title="Add hosts to this group"
    text="Manage hosts in a group by setting common parameters for the whole group."
  />
);

/** The hosts and groups of the selected vaults: where the user finds, edits and connects to them. */
export function HostsScreen({ onScreen }: { onScreen: boolean }) {
  const { dispatch, getState } = useStore<RootState>();
  const areRecordsLoaded = useSelector(isAuthorizedSelector);
  const isNoVaultSelected = useSelector(showVaultsEmptyScreenSelector);
  const hosts = useSelector(hostsSelector);
  const groups = useSelector(groupsSelector);
  const { filters: ownFilters, onFiltersChanged } = useListFilters("hosts", getDefaultHostFilter);
  // The grid, the search bar and Quick Connect use the `filters` returned here; `ownFilters` are
  // just the input.
  const { filters, openedGroup, pathProps } = useGroupPath(groups, ownFilters, onFiltersChanged);
  const { menu, openMenu, menuProps } = useEntitiesMenu<HostOrGroup>("Hosts", onScreen);
  const { slider, gridProps, edit, editFirstHost, isOpenedFromEmptyScreen } = useHostsPanel();
  const { isSliderOpened } = slider;
  // As a boolean it keeps the effect below from running for each change to the list: going from 0
  // to 5 hosts sets the mark, going from 5 to 6 does not.
  const hasHosts = hosts.length > 0;
  // The end of the program's start, for the browser's profiler and the start benchmark.
  useEffect(() => void (hasHosts && performance.mark("hosts shown")), [hasHosts]);

  const search = (text: string) => onFiltersChanged({ search: text });
  const { searchRef, firstHostRef, focusSearch } = useActionField({
    onScreen,
    isPanelOpen: isSliderOpened,
  });
  // Callers get no promise, so they cannot wait for the connection or see its outcome.
  const connect = (chosen: Host[], options: ConnectOptions) => void dispatch(connectToHosts(chosen, options));
  /** A card already shows what was typed into the panel, so whatever uses the record must use that too. */
  async function readSaved(entities: readonly HostOrGroup[]): Promise<HostsAndGroups> {
    // Must finish before `getState`, or the state would lack what the form is about to save.
    await slider.saveOpenForm();
    const state = getState();
    // Entities without a stored record are dropped, so the result can be shorter than the
    // selection, or empty.
    return splitHostsAndGroups(
      entities.flatMap((entity) => getStoredEntity<HostOrGroup>(state, entity) ?? []),
    );
  }
  // A group stands for its `children_hosts`, and a host selected together with its group is
  // connected once.
  const connectToEntities = async (entities: HostOrGroup[], connectionOrigin: string) =>
    connect(uniqueHosts(await readSaved(entities)), { connectionOrigin });

  // Returns true once a connection is under way and the search is cleared. False means that
  // nothing was started and the text stays as a search.
  const quickConnect = (): boolean => {
    // Uses the same filters as the grid, so the target is chosen with regard to what the user
    // sees.
    const shownHosts = getFilteredHosts(hosts, filters, groups);
    const hasShownGroups = getFilteredGroups(groups, filters).length > 0;
    const target = findQuickTarget(filters.search, { hosts, shownHosts, hasShownGroups });
    if (target === "list") return false;
    // A saved host is read from the store again, after the open form is saved. One that is not
    // saved has no record to find, and `readSaved` would drop it, so it goes straight to
    // `connect`. Neither is awaited: the search is cleared right away.
    if (target.isSaved) void connectToEntities([target.host], "Quick Connect");
    else connect([target.host], { quick: true, connectionOrigin: "Quick Connect" });
    // As a search, the line would hide the other hosts when the user comes back.
    search("");
    return true;
  };

  // The element stays the same until `openedGroup` changes, so React can skip the toolbar while
  // the user types a search.
  const toolbar = useMemo(() => <NewHostToolbar openedGroup={openedGroup} />, [openedGroup]);
  const header = (
    <>
      <QuickConnectBar
        value={filters.search}
        inputRef={searchRef}
        onChange={search}
        onEnterList={(event) => slider.entitiesLayoutRef.current?.enter(event)}
        onQuickConnect={quickConnect}
      />
      <HostsFiltersHeader filters={filters} onFiltersChanged={onFiltersChanged}>
        {toolbar}
      </HostsFiltersHeader>
    </>
  );
  // Hosts from the panel are connected as handed over, without another save or lookup.
  const panel = (
    <HostsScreenSidebar
      controller={slider}
      isOpenedFromEmptyScreen={isOpenedFromEmptyScreen}
      connectToHost={(host) => connect([host], { connectionOrigin: "Edit Host Screen" })}
    />
  );

  const drawContent = () => {
    if (isNoVaultSelected) return <NoVaultsSelectedScreen />;
    // A preview from the panel counts as content. With an empty store the grid must still be
    // drawn, or the card of the first record being created would have no place.
    if (
      hosts.length + groups.length === 0 &&
      !gridProps.editableHostPreview &&
      !gridProps.editableGroupPreview
    ) {
      // Draws nothing until the records are loaded, so the invitation to add a first host does not
      // flash up at the start. It also stays away while the panel is open.
      return (
        areRecordsLoaded &&
        !isSliderOpened && (
          <EmptyScreenWrapper>
            <HostsEmptyScreen inputRef={firstHostRef} onEditHost={editFirstHost} />
          </EmptyScreenWrapper>
        )
      );
    }
    // Opening a group clears the search in the same change; otherwise the old text would go on
    // filtering inside the group. A group without an id cannot be opened, since the filter needs
    // one.
    return (
      <>
        <GroupPath {...pathProps} />
        <FilteredVirtualizedHosts
          {...gridProps}
          hosts={hosts}
          groups={groups}
          filters={filters}
          emptyScreen={emptyGroupScreen}
          showMultiplayer
          layoutSourceProps={{ onScreen, ...slider.layoutProps }}
          onEdit={edit}
          // With the panel open, Tab leads on into it.
          onTabPressed={isSliderOpened ? undefined : focusSearch}
          onEnter={(entities) => connectToEntities(entities, "Enter On Hosts Screen")}
          onDoubleClick={(host) => connectToEntities([host], "Double Click On Hosts Screen")}
          openGroup={({ local_id }) =>
            local_id !== null && onFiltersChanged({ groupId: local_id, search: "" })
          }
          openMenu={(anchor, entities) => {
            // The card of a record that is being created can be selected, but nothing can be done with it yet.
            const stored = entities.filter(({ local_id }) => local_id !== null);
            // With a stored card and an unsaved one selected, the menu gets the stored one. With
            // just unsaved cards it does not open.
            if (stored.length > 0) openMenu(anchor, stored);
          }}
        />
      </>
    );
  };

  // Without a selected vault the header, and with it the search, is left out along with the
  // promotion. The panel is passed on in either case.
  return (
    <ListScreen header={!isNoVaultSelected && header} panel={panel}>
      {!isNoVaultSelected && <TeamPromotion onScreen={onScreen} />}
      {drawContent()}
      {menu && <HostsMenu menu={menu} menuProps={menuProps} onEdit={edit} readSaved={readSaved} />}
    </ListScreen>
  );
}
