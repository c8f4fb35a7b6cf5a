/*
 * Builds the form hooks for hosts and groups from a validity rule, a way to save and a report to
 * analytics. Two hooks take the saving hook as an argument, so their caller decides when a record
 * is saved. The page's hooks use the common form instead and pass a form type where the others
 * pass a record. A change of vault goes through the form as an ordinary update.
 */
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import { applyChangeVault } from "#shared/vaults/credentials-placement.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { type EntityForm, formTypes, type SaveFormHook, useCommonForm } from "../../forms/index.ts";

/**
 * Spaces alone do not count: "  " trims to an empty text, so such a host is not valid for saving.
 */
const hasAddress = (host: Host) => host.address.trim() !== "";
const hasLabel = (group: Group) => group.label.trim() !== "";

function useReportCreation(event: "newHostCreated" | "newGroupCreated") {
  const dispatch = useDispatch();
  // The record itself holds secrets.
  return (record: Host | Group) =>
    void dispatch(
      analytics(event, { entityID: record.local_id, isSharedEntity: toYesOrNo(record.is_shared) }),
    );
}

/** A host's form that keeps its state itself, and saves when the given hook does. */
export function useHostForm(host: Host, useSaveFormHook: SaveFormHook) {
  const runner = useWorkflows();
  // The argument is called as a hook, so a mounted component has to pass the same one at each
  // render. Another one could change the order of hooks that React relies on.
  return useSaveFormHook({
    entity: host,
    EntityClass: Host,
    getIsValidForSaving: hasAddress,
    // The assertion relies on the host's entry in formTypes having a save function.
    saveEntity: (edited, edit) => formTypes.host.save!(runner, edited, edit),
    onNewEntityCreated: useReportCreation("newHostCreated"),
  });
}

export function useGroupForm(group: Group, useSaveFormHook: SaveFormHook) {
  const runner = useWorkflows();
  return useSaveFormHook({
    entity: group,
    EntityClass: Group,
    getIsValidForSaving: hasLabel,
    saveEntity: (edited, edit) => formTypes.group.save!(runner, edited, edit),
    onNewEntityCreated: useReportCreation("newGroupCreated"),
  });
}

/** The form of the host that the page's panel was opened on. */
export function usePageHostForm() {
  const report = useReportCreation("newHostCreated");
  return useCommonForm({
    formType: "host",
    entityClass: Host,
    isValidForSaving: hasAddress,
    handleEntitySaved: ({ savedEntity }) => report(savedEntity),
  });
}

export function usePageGroupForm() {
  const report = useReportCreation("newGroupCreated");
  return useCommonForm({
    formType: "group",
    entityClass: Group,
    isValidForSaving: hasLabel,
    handleEntitySaved: ({ savedEntity }) => report(savedEntity),
  });
}

/** The group stays behind in the old vault. */
export const changeHostVault = (form: EntityForm<Host>, target: VaultConfig) =>
  void form.updateForm({ ...applyChangeVault(form.editableEntity, target), group: null });

/**
 * As with a host, the parent stays behind. The null is written after the spread so that it wins
 * over any parent_group that applyChangeVault returns.
 */
export const changeGroupVault = (form: EntityForm<Group>, target: VaultConfig) =>
  void form.updateForm({ ...applyChangeVault(form.editableEntity, target), parent_group: null });
