import type { Init } from "#shared/records/base-entity.ts";
import { Group, type GroupFields } from "#shared/records/group.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector, defaultVaultToSaveSelector } from "#shared/state/vaults.ts";
import { applyChangeVault } from "#shared/vaults/credentials-placement.ts";

/** A new host has SSH settings, and takes the vault and the credentials mode of its group. */
export function placeNewHost(state: RootState, fields: Init<HostFields>): Host {
  const group = usableParent(state, fields.group);
  const host = new Host({ ssh_config: {}, ...fields }, group);
  return new Host({ ...host, ...placementIn(state, group, host) });
}

export function placeNewGroup(state: RootState, fields: Init<GroupFields>): Group {
  const parent = usableParent(state, fields.parent_group);
  const group = new Group(fields, parent);
  return new Group({ ...group, ...placementIn(state, parent, group) });
}

/** A record that the user may not add to its group goes to the top level instead. */
function usableParent(state: RootState, fields: Init<GroupFields> | null | undefined): Group | null {
  const parent = fields ? new Group(fields) : null;
  return canEditVaultDataSelector(state, parent) ? parent : null;
}

function placementIn(state: RootState, parent: Group | null, record: Host | Group) {
  record.credentials_mode ??= parent?.credentials_mode ?? null;
  return applyChangeVault(record, applyVaultConfig(parent ?? defaultVaultToSaveSelector(state)));
}
