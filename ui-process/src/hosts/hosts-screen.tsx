import { useMemo } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { GroupWithChildren } from "#shared/records/group-with-children.ts";
import { Host } from "#shared/records/host.ts";
import { groupPresenter, HostPresenter } from "#shared/records/presenters.ts";
import { failedSyncWithCloudGroupsSelector } from "#shared/state/clouds.ts";
import { groupsSelector, hostsSelector } from "#shared/state/entity-selectors.ts";
import { openHostForm } from "#shared/state/navigation.ts";
import { EmptySearchScreen, PlusIcon, ToolbarButton } from "../kit/index.ts";
import {
  DefaultEmptyHostsScreen,
  EntityLists,
  FiltersHeader,
  GroupPath,
  getDefaultHostFilter,
  getFilteredGroups,
  getFilteredHosts,
  ListScreen,
  Tags,
  useListFilters,
  VirtualizedEntitiesLayout,
} from "../lists/index.ts";

type HostOrGroup = Host | GroupWithChildren;

/** The hosts and groups of the selected vaults. */
export function HostsScreen({ onScreen }: { onScreen: boolean }) {
  const dispatch = useDispatch();
  const hosts = useSelector(hostsSelector);
  const groups = useSelector(groupsSelector);
  const failedGroups = useSelector(failedSyncWithCloudGroupsSelector);
  const { filters, onFiltersChanged, layout } = useListFilters("hosts", getDefaultHostFilter);
  const openedGroup = groups.find(({ local_id }) => local_id === filters.groupId);

  const entitiesLists = useMemo(() => {
    const shown = { ...filters, groupId: openedGroup?.local_id ?? null };
    return new EntityLists<HostOrGroup>([
      {
        listName: "Groups",
        entities: getFilteredGroups(groups, shown),
        presenter: groupPresenter,
        injector: ({ local_id }) => ({ displayError: failedGroups.has(local_id), withoutContextMenu: true }),
      },
      { listName: "Hosts", entities: getFilteredHosts(hosts, shown, groups), presenter: HostPresenter },
    ]);
  }, [hosts, groups, failedGroups, filters, openedGroup]);

  const edit = (entity: HostOrGroup) => entity instanceof Host && dispatch(openHostForm(entity));
  const open = (entity: HostOrGroup) =>
    entity instanceof Host ? edit(entity) : onFiltersChanged({ groupId: entity.local_id });
  const isSearching = (filters.search.trim() || filters.tags.length > 0) && hosts.length + groups.length > 0;

  const header = (
    <FiltersHeader
      tab="hosts"
      filters={filters}
      onFiltersChanged={onFiltersChanged}
      additionalFilters={<Tags selectedTags={filters.tags} onChange={onFiltersChanged} />}
    >
      <ToolbarButton leftIcon={<PlusIcon />} onClick={() => dispatch(openHostForm({ group: openedGroup }))}>
        New host
      </ToolbarButton>
    </FiltersHeader>
  );
  return (
    <ListScreen header={header}>
      <GroupPath
        groups={openedGroup ? [...openedGroup.parentGroups.toReversed(), openedGroup] : []}
        onClick={(path) => onFiltersChanged({ groupId: path.at(-1)?.local_id ?? null })}
      />
      {entitiesLists.lengthOfEntities > 0 ? (
        <VirtualizedEntitiesLayout
          currentScreenForAnalytics="Hosts"
          entitiesLists={entitiesLists}
          layout={layout}
          layoutSourceProps={{ onScreen }}
          onEdit={edit}
          onDoubleClick={open}
          onEnter={([first, ...others]) => first && others.length === 0 && open(first)}
        />
      ) : isSearching ? (
        <EmptySearchScreen />
      ) : (
        <DefaultEmptyHostsScreen />
      )}
    </ListScreen>
  );
}
