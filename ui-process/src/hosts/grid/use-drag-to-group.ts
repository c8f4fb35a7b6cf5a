import { useRef } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { moveHostsAndGroupsToGroup } from "#shared/actions/entities.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { type Group, withoutChildren } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { applyVaultConfig, sameVault } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { defaultTeamKeySelector, editableVaultsSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { getStoredEntity } from "../../forms/index.ts";
import type { VirtualizedEntitiesProps } from "../../lists/index.ts";
import { requestChangeVault } from "../../vaults/index.ts";
import { type HostOrGroup, type HostsAndGroups, splitHostsAndGroups } from "../hosts-and-groups.ts";

type DragProps = Pick<
  VirtualizedEntitiesProps<HostOrGroup>,
  "getItemDragBehaviour" | "onDragStart" | "onDrop"
>;

const counts = ({ groups, hosts }: HostsAndGroups) => ({
  numberOfGroups: groups.length,
  numberOfHosts: hosts.length,
});

/** The grid's props by which hosts and groups are dragged into a group. The grid drags only what is "draggable". */
export function useDragToGroup(): DragProps {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const editableVaults = useSelector(editableVaultsSelector);
  const draggedGroupIds = useRef(new Set<number | null>());

  return {
    getItemDragBehaviour(entity, isDragging, isDragged) {
      if (entity.local_id === null || !canUpdate(entity, editableVaults)) return undefined;
      if (entity instanceof Host || !isDragging || isDragged) return "draggable";
      // A group below itself could be reached from no level of the screen.
      const isInsideDragged = entity.parentGroups.some(({ local_id }) =>
        draggedGroupIds.current.has(local_id),
      );
      return isInsideDragged ? undefined : "droppable";
    },
    onDragStart(entities) {
      const dragged = splitHostsAndGroups(entities);
      draggedGroupIds.current = new Set(dragged.groups.map(({ local_id }) => local_id));
      store.dispatch(analytics("entitiesDragAndDropStarted", counts(dragged)));
    },
    onDrop({ over, dropped }) {
      if (over instanceof Host) return;
      // What lies in a dragged group goes along with it, and stays there.
      const outermost = dropped.filter(
        ({ parentGroups }) => !parentGroups.some(({ local_id }) => draggedGroupIds.current.has(local_id)),
      );
      const chosen = splitHostsAndGroups(outermost);
      store.dispatch(analytics("entitiesDragAndDropCompleted", counts(chosen)));
      void moveIntoGroup(store.getState, runner, chosen, withoutChildren(over));
    },
  };
}

/** What comes from another vault goes into the group's vault and the group at once, after the user's answers. */
async function moveIntoGroup(
  getState: () => RootState,
  runner: WorkflowRunner,
  chosen: HostsAndGroups,
  targetGroup: Group,
): Promise<void> {
  const defaultTeamKey = defaultTeamKeySelector(getState());
  const records = [...chosen.groups.map(withoutChildren), ...chosen.hosts];
  const { here = [], elsewhere } = Object.groupBy(records, (record) =>
    sameVault(record, targetGroup, defaultTeamKey) ? "here" : "elsewhere",
  );
  const isMoved =
    !elsewhere ||
    (await requestChangeVault(runner, {
      wizardID: crypto.randomUUID(),
      entities: elsewhere,
      targetState: applyVaultConfig(targetGroup),
      targetGroup,
      operation: "Move",
      source: "ContextMenu",
      cancelable: true,
    }));
  // Since the drag began, an open form, a sync or another window may have changed the records.
  const current = here.flatMap((record) => getStoredEntity<HostOrGroup>(getState(), record) ?? []);
  if (!isMoved || current.length === 0) return;
  const { hosts, groups } = splitHostsAndGroups(current);
  const request = dispatchRequest(runner, moveHostsAndGroupsToGroup, {
    hosts,
    groups: groups.map(withoutChildren),
    targetGroup,
  });
  await noticingFailure(runner, `Nothing was moved to ${targetGroup.label}`, request);
}
