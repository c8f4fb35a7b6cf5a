import { useEffect, useMemo } from "react";
import { useSelector, useStore } from "react-redux";
import { Connection } from "#shared/connecting/connection.ts";
import type { GroupWithChildren } from "#shared/records/group-with-children.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { groupPresenter, HostPresenter } from "#shared/records/presenters.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import { failedSyncWithCloudGroupsSelector } from "#shared/state/clouds.ts";
import { groupsSelector, hostsSelector } from "#shared/state/entity-selectors.ts";
import { openHostForm } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  canEditVaultDataSelector,
  defaultVaultToSaveSelector,
  showVaultsEmptyScreenSelector,
} from "#shared/state/vaults.ts";
import { applyChangeVault } from "#shared/vaults/credentials-placement.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { usePageSliderFormController, usePreviewedEntity } from "../forms/index.ts";
import { EmptySearchScreen, listenToActions, PlusIcon, ToolbarButton } from "../kit/index.ts";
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
import { enterHosts } from "../tabs/enter-hosts.ts";
import { NoVaultsSelectedScreen } from "../vaults/index.ts";
import { HostsScreenSidebar } from "./hosts-screen-sidebar.tsx";

type HostOrGroup = Host | GroupWithChildren;

const useEditedHost = (stored: HostOrGroup) => usePreviewedEntity("host", stored);

/** A new host goes into its group, and so into that group's vault, if the user may add to it. */
function placeNewHost(state: RootState, fields: Partial<HostFields>): Host {
  const group = canEditVaultDataSelector(state, fields.group) ? fields.group : null;
  const host = new Host({ ssh_config: {}, ...fields, group });
  return new Host({
    ...host,
    ...applyChangeVault(host, applyVaultConfig(group ?? defaultVaultToSaveSelector(state))),
  });
}

/** The hosts and groups of the selected vaults. */
export function HostsScreen({ onScreen }: { onScreen: boolean }) {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const isNoVaultSelected = useSelector(showVaultsEmptyScreenSelector);
  const slider = usePageSliderFormController<HostOrGroup>({ sliderPage: "host" });
  const { onOpenSlider, onCloseSlider, isSliderOpened } = slider;
  const newHost = slider.shouldShowNewEntityPreview({ type: "host" }) ? slider.forcedSelectedItem : undefined;
  const hosts = useSelector(hostsSelector);
  const groups = useSelector(groupsSelector);
  const failedGroups = useSelector(failedSyncWithCloudGroupsSelector);
  const { filters, onFiltersChanged, layout } = useListFilters("hosts", getDefaultHostFilter);
  const openedGroup = groups.find(({ local_id }) => local_id === filters.groupId);

  const entitiesLists = useMemo(() => {
    const shown = { ...filters, groupId: openedGroup?.local_id ?? null };
    const shownHosts = getFilteredHosts(hosts, shown, groups);
    return new EntityLists<HostOrGroup>([
      {
        listName: "Groups",
        entities: getFilteredGroups(groups, shown),
        presenter: groupPresenter,
        injector: ({ local_id }) => ({ displayError: failedGroups.has(local_id) }),
      },
      {
        listName: "Hosts",
        entities: newHost ? [newHost, ...shownHosts] : shownHosts,
        presenter: HostPresenter,
      },
    ]);
  }, [hosts, groups, failedGroups, filters, openedGroup, newHost]);

  useEffect(
    () =>
      listenToActions<Partial<HostFields>>(runner, openHostForm.type, ({ payload = {} }) => {
        const entity = payload.local_id ? new Host(payload) : placeNewHost(store.getState(), payload);
        void onOpenSlider({ formType: "host", entity });
      }),
    [runner, store, onOpenSlider],
  );

  const edit = (entity: HostOrGroup) => {
    if (entity !== newHost) void onOpenSlider({ formType: entity.entityName, entity });
  };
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
      <ToolbarButton
        leftIcon={<PlusIcon />}
        onClick={() => store.dispatch(openHostForm({ group: openedGroup }))}
      >
        New host
      </ToolbarButton>
    </FiltersHeader>
  );
  const panel = (
    <HostsScreenSidebar
      controller={slider}
      connectToHost={(host) =>
        store.dispatch(
          enterHosts([
            {
              connection: new Connection({ host, protocol: host.actions[0] ?? "ssh" }),
              connectionOrigin: "Edit Host Screen",
            },
          ]),
        )
      }
    />
  );
  if (isNoVaultSelected) {
    return (
      <ListScreen header={null} panel={panel}>
        <NoVaultsSelectedScreen />
      </ListScreen>
    );
  }
  return (
    <ListScreen header={header} panel={panel}>
      <GroupPath
        groups={openedGroup ? [...openedGroup.parentGroups.toReversed(), openedGroup] : []}
        onClick={(path) => onFiltersChanged({ groupId: path.at(-1)?.local_id ?? null })}
      />
      {entitiesLists.lengthOfEntities > 0 ? (
        <VirtualizedEntitiesLayout
          currentScreenForAnalytics="Hosts"
          entitiesLists={entitiesLists}
          layout={layout}
          ref={slider.entitiesLayoutRef}
          layoutSourceProps={{
            onScreen,
            editingOnClickMode: isSliderOpened,
            disableLayoutAutoFocus: isSliderOpened,
            disableLayoutResize: slider.isSliderAnimationInProgress,
          }}
          forcedSelectedItem={slider.forcedSelectedItem}
          useEditedEntity={useEditedHost}
          onClickAway={onCloseSlider}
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
