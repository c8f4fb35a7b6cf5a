/*
 * Chooses between an edit and a view title by whether `canUpdate` allows a change of the entity
 * given the editable vaults; hosts and groups have their own pair, and without a kind the general
 * pair is used.
 */
import { Titles } from "#shared/records/entity-names.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import type { Placed, VaultRecord } from "#shared/vaults/vault-record.ts";

/** The name of the menu entry that opens a record's form. */
export function getEditTitle(
  entity: Placed,
  editableVaults: readonly VaultRecord[],
  kind?: "host" | "group",
) {
  const canEdit = canUpdate(entity, editableVaults);
  if (kind === "host") return canEdit ? Titles.editHostDetails : Titles.viewHostDetails;
  if (kind === "group") return canEdit ? Titles.editGroupDetails : Titles.viewGroupDetails;
  return canEdit ? Titles.edit : Titles.view;
}
