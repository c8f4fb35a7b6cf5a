/*
 * Runs the slider in which a suggested group is created. `open` stores the request and clears the
 * earlier choice of hosts. Once the sub-form reports the created group, `takeIn` clears the shared
 * setting on the chosen hosts, moves them into the group and brings the open host form in line.
 * The request outlives closing, so the slider keeps its content while `isOpen` is false.
 */
import { useRef, useState } from "react";
import { useSelector, useStore } from "react-redux";
import { moveHostsAndGroupsToGroup } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { closeBannerAboutGroup, showBannerAboutGroupSelector } from "#shared/state/ui.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { type EntityForm, FormSlider, getStoredEntity } from "../../forms/index.ts";
import { Hint, InfoIcon } from "../../kit/index.ts";
import type { BodyOptions } from "../forms/edited-record.ts";
import { GroupSubForm } from "../forms/group-sub-form.tsx";
import { LinkedHosts } from "./linked-hosts.tsx";
import type { GroupRequest } from "./shared-settings.ts";

/** The form of a group that takes over settings of the edited host, and moves in the hosts that share them. */
export function useSuggestedGroupForm(form: EntityForm<Host>, { isOnHostsPage }: BodyOptions) {
  const { dispatch, getState } = useStore<RootState>();
  const runner = useWorkflows();
  const showsHint = useSelector(showBannerAboutGroupSelector);
  const [request, setRequest] = useState<GroupRequest>();
  const [isOpen, setOpen] = useState(false);
  const [unlinked, setUnlinked] = useState<ReadonlySet<Host>>(new Set());
  const close = () => setOpen(false);
  // A new host may get its id while the group is being saved.
  const edited = useRef(form.editableEntity);
  // Assigned on each render, so that `takeIn` finds the current record after its await instead of
  // the one its closure captured.
  edited.current = form.editableEntity;

  async function takeIn(
    group: Group,
    { hostsList = [], fieldToRemoveFromConfig }: GroupRequest,
  ): Promise<void> {
    // With no setting to take over there are no other hosts to move: the group is set through the
    // edited host's form.
    if (!fieldToRemoveFromConfig) {
      void form.updateForm({ group });
      return close();
    }
    const { configType, configField } = fieldToRemoveFromConfig;
    // Copies of what is stored now, so that nothing that changed while the form was open is overwritten.
    const hosts = [edited.current, ...hostsList.filter((host) => !unlinked.has(host))].flatMap((host) => {
      // A host without a stored record drops out of the move. If the edited host is new, its form
      // gets the group further down.
      const stored = getStoredEntity<Host>(getState(), host);
      return stored ? new Host(stored) : [];
    });
    // Must come before the request, which sends these copies: a host that kept its own value would
    // not inherit the group's. A host without this config is skipped.
    for (const host of hosts) host[configType]?.resetField(configField);
    const move = dispatchRequest(runner, moveHostsAndGroupsToGroup, {
      hosts,
      groups: [],
      targetGroup: group,
    });
    // Success is turned into true, whatever the request resolves to, so the checks below can tell
    // it from failure.
    const isMoved = await noticingFailure(
      runner,
      "The hosts were not moved",
      move.then(() => true),
    );
    // After a failed move the slider stays open and the form unchanged, except on the Hosts page,
    // where it closes either way.
    if (!isMoved && !isOnHostsPage) return;
    // A host that still has no id was not part of the move, so its form takes the group even if
    // moving the others failed. The setting is cleared there as well, or the form would still hold
    // the old value.
    if (isMoved || edited.current.local_id === null) {
      void form.updateFieldValues([
        { fieldName: "group", fieldValue: group },
        { fieldName: `${configType}.${configField}`, fieldValue: null },
      ]);
    }
    close();
  }

  const hint = showsHint && (
    <Hint
      color="promo"
      size="medium"
      icon={InfoIcon}
      body="Groups help organize hosts and save common connection parameters."
      onClose={() => dispatch(closeBannerAboutGroup())}
    />
  );
  // An empty `hostsList` still shows the edited host, a missing one shows no list. Each toggle
  // makes a new set: the symmetric difference adds an absent host and removes a present one.
  const linkedHosts = request?.hostsList && (
    <LinkedHosts
      currentHost={form.editableEntity}
      hosts={request.hostsList}
      unlinked={unlinked}
      onToggleLink={(host) => setUnlinked(unlinked.symmetricDifference(new Set([host])))}
    />
  );
  return {
    open(newRequest: GroupRequest): void {
      setRequest(newRequest);
      setUnlinked(new Set());
      setOpen(true);
    },
    slider: request && (
      <FormSlider open={isOpen} onClose={close}>
        <GroupSubForm
          hideConfig
          groupConfig={request.config}
          before={hint}
          after={linkedHosts}
          onGroupCreated={(group) => takeIn(group, request)}
          onClose={close}
        />
      </FormSlider>
    ),
  };
}
