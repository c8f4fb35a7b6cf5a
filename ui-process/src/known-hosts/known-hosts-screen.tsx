/*
 * Shows stored known hosts and the older entries from the device's settings as one grid that can
 * be searched and sorted. The two sources are merged, filtered into a list and given to the
 * layout, whose right-click opens the menu for the chosen entries. Stored entries follow the
 * selected vaults, while older ones are in the grid whatever vault is chosen.
 */
import { useMemo } from "react";
import { useSelector } from "react-redux";
import type { KnownHost } from "#shared/records/known-host.ts";
import { KnownHostPresenter } from "#shared/records/presenters.ts";
import { selectedKnownHostsSelector } from "#shared/state/entity-selectors.ts";
import { showVaultsEmptyScreenSelector } from "#shared/state/vaults.ts";
import { EmptySearchScreen, icons } from "../kit/index.ts";
import {
  EmptyListScreen,
  EntityLists,
  type Filters,
  FiltersHeader,
  filterEntities,
  getDefaultFilter,
  ListScreen,
  useEntitiesMenu,
  useListFilters,
  VirtualizedEntitiesLayout,
} from "../lists/index.ts";
import { NoVaultsSelectedScreen } from "../vaults/index.ts";
import { KnownHostsImportButton } from "./known-hosts-import-button.tsx";
import { KnownHostsMenu } from "./known-hosts-menu.tsx";
import { useOlderKnownHosts } from "./older-known-hosts.ts";

const TITLE = "Known Hosts";

/**
 * Declared once, because `filterEntities` keeps its sorted lists by this function; one made on
 * each render would lose them. The names come first and so decide the order, while the marker lets
 * a search for "revoked" find such keys.
 */
const textsOf = ({ hostnames, marker }: KnownHost) => [hostnames, marker];

const getFilteredKnownHosts = (knownHosts: readonly KnownHost[], filters: Filters) =>
  filterEntities(knownHosts, filters, textsOf);

/** The host keys that the program has accepted. */
export function KnownHostsScreen({ onScreen }: { onScreen: boolean }) {
  const stored = useSelector(selectedKnownHostsSelector);
  const hasNoVaults = useSelector(showVaultsEmptyScreenSelector);
  const older = useOlderKnownHosts();
  const { filters, onFiltersChanged, layout } = useListFilters("knownHosts", getDefaultFilter);
  const { menu, openMenu, menuProps } = useEntitiesMenu<KnownHost>(TITLE, onScreen);

  // The sorted order is also kept by this array's identity, so a new array on each render would
  // have to be placed again even if nothing had changed.
  const knownHosts = useMemo(() => [...older, ...stored], [older, stored]);
  const entitiesLists = useMemo(() => {
    const entities = getFilteredKnownHosts(knownHosts, filters);
    return new EntityLists([{ listName: TITLE, entities, presenter: KnownHostPresenter }]);
  }, [knownHosts, filters]);

  // Stands below the hooks, which React needs to be called in the same order on every render.
  if (hasNoVaults) return <NoVaultsSelectedScreen />;
  const header = (
    <FiltersHeader tab="knownHosts" filters={filters} onFiltersChanged={onFiltersChanged}>
      <KnownHostsImportButton />
    </FiltersHeader>
  );
  // The unfiltered length is tested first, so that a search without results is not taken for a
  // list that has no entries.
  return (
    <ListScreen header={header}>
      {knownHosts.length === 0 ? (
        <EmptyListScreen
          icon={icons.fingerprint!.icon}
          title="No known hosts yet"
          text="The keys of the servers that you trust appear here. Connect to a host, or import a known_hosts file."
        />
      ) : entitiesLists.lengthOfEntities === 0 ? (
        <EmptySearchScreen />
      ) : (
        <VirtualizedEntitiesLayout
          currentScreenForAnalytics={TITLE}
          entitiesLists={entitiesLists}
          layout={layout}
          layoutSourceProps={{ onScreen }}
          onMenu={openMenu}
        />
      )}
      {menu && <KnownHostsMenu {...menuProps} items={menu.items} wizardID={menu.wizardID} />}
    </ListScreen>
  );
}
