import { type MouseEvent, type Ref, useMemo } from "react";
import { useSelector } from "react-redux";
import type { GroupWithChildren } from "#shared/records/group-with-children.ts";
import { Host } from "#shared/records/host.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import { groupPresenter, HostPresenter } from "#shared/records/presenters.ts";
import { failedSyncWithCloudGroupsSelector } from "#shared/state/clouds.ts";
import { layoutSelector } from "#shared/state/layout.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { MultiKeyErrorMark } from "../../credentials/multi-key-error-mark.tsx";
import {
  type EntitiesLayoutHandle,
  EntityLists,
  type FakeEntityLayoutElement,
  VirtualizedEntitiesLayout,
  type VirtualizedEntitiesProps,
} from "../../lists/index.ts";
import { useLiveHostInjector } from "../../sharing/live/use-live-host-injector.tsx";
import type { HostOrGroup } from "../hosts-and-groups.ts";
import { useDragToGroup } from "./use-drag-to-group.ts";

type GridProps = VirtualizedEntitiesProps<HostOrGroup>;

export interface VirtualizedHostsProps
  extends Pick<
    GridProps,
    | "multiselect"
    | "withoutContextMenu"
    | "disableGridLayout"
    | "disableDragAndDrop"
    | "onTabPressed"
    | "onClickAway"
    | "forcedSelectedItem"
    | "useEditedEntity"
    | "onEdit"
  > {
  groups: readonly GroupWithChildren[];
  hosts: readonly Host[];
  /** Cells before or after the groups. Keep the list the same object between renders. */
  additionalElements?: readonly FakeEntityLayoutElement[];
  /** The cards of records that are not stored yet. */
  editableGroupPreview?: GroupWithChildren;
  editableHostPreview?: Host;
  /** By default the layout of the Hosts screen. */
  layout?: GridProps["layout"];
  layoutSourceProps?: GridProps["layoutSourceProps"];
  layoutRef?: Ref<EntitiesLayoutHandle>;
  /** Marks the hosts on which teammates have live terminals. */
  showMultiplayer?: boolean;
  onGroupSelect?(group: GroupWithChildren, event?: KeyboardEvent): void;
  onHostSelect?(host: Host, event?: KeyboardEvent): void;
  onClearSelection?(): void;
  openGroup(group: GroupWithChildren): void;
  /** For any selection but a single group, which is opened. */
  onEnter?(entities: HostOrGroup[], event: KeyboardEvent): void;
  onDoubleClick?(host: Host, event: MouseEvent): void;
  openMenu?: GridProps["onMenu"];
}

const markOfMultiKey = (entity: HostOrGroup) => MultiKey.isUsedIn(entity) && <MultiKeyErrorMark />;
const listOf = <Entity,>(entity: Entity | undefined) => (entity ? [entity] : []);

/** A search also finds groups inside other ones, of which many may have the same name. */
const groupPresenterIn = (openedGroupId: number | null): typeof groupPresenter => ({
  ...groupPresenter,
  description(group) {
    const { parent_group: parent } = group;
    const description = groupPresenter.description(group);
    return parent && parent.local_id !== openedGroupId ? `${parent.label} · ${description}` : description;
  },
});

/** The given groups and hosts in the grid. */
export function VirtualizedHostsInternal({
  groups,
  hosts,
  openedGroupId,
  additionalElements,
  editableGroupPreview,
  editableHostPreview,
  layout,
  layoutSourceProps = { onScreen: true },
  layoutRef,
  showMultiplayer,
  onGroupSelect,
  onHostSelect,
  onClearSelection,
  openGroup,
  onEnter,
  onDoubleClick,
  openMenu,
  ...gridProps
}: VirtualizedHostsProps & { openedGroupId: number | null }) {
  const storedLayout = useSelector((state: RootState) => layoutSelector(state, "hosts"));
  const failedGroups = useSelector(failedSyncWithCloudGroupsSelector);
  const dragProps = useDragToGroup();
  const markLiveHost = useLiveHostInjector();
  const hostInjector = showMultiplayer ? markLiveHost : undefined;

  const entitiesLists = useMemo(() => {
    const placed = (where: "start" | "end") =>
      additionalElements?.filter(({ position }) => position === where) ?? [];
    return new EntityLists<HostOrGroup>([
      {
        listName: "Groups",
        entities: [...placed("start"), ...listOf(editableGroupPreview), ...groups, ...placed("end")],
        presenter: groupPresenterIn(openedGroupId),
        injector: (group) => ({
          displayError: failedGroups.has(group.local_id),
          errorMessage: failedGroups.get(group.local_id),
          labelErrorIcon: markOfMultiKey(group),
        }),
      },
      {
        listName: "Hosts",
        entities: editableHostPreview ? [editableHostPreview, ...hosts] : hosts,
        presenter: HostPresenter,
        injector: (host) => ({ ...hostInjector?.(host), labelErrorIcon: markOfMultiKey(host) }),
      },
    ]);
  }, [
    additionalElements,
    editableGroupPreview,
    groups,
    openedGroupId,
    editableHostPreview,
    hosts,
    failedGroups,
    hostInjector,
  ]);

  return (
    <VirtualizedEntitiesLayout
      {...gridProps}
      {...dragProps}
      ref={layoutRef}
      currentScreenForAnalytics="Hosts"
      entitiesLists={entitiesLists}
      layout={layout ?? storedLayout}
      layoutSourceProps={layoutSourceProps}
      onMenu={openMenu}
      onSelect={(entity, event) => {
        if (!entity) onClearSelection?.();
        else if (entity instanceof Host) onHostSelect?.(entity, event);
        else onGroupSelect?.(entity, event);
      }}
      onEnter={(entities, event) => {
        const [first] = entities;
        if (entities.length === 1 && first && !(first instanceof Host)) openGroup(first);
        else onEnter?.(entities, event);
      }}
      onDoubleClick={(entity, event) =>
        entity instanceof Host ? onDoubleClick?.(entity, event) : openGroup(entity)
      }
    />
  );
}
