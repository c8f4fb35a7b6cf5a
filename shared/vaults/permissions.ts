/*
 * Works out what the current user may do in a vault and attaches the result to each vault of a
 * list. Rights are fixed sets of names, chosen by the kind of vault, the user's membership row and
 * whether they own the team. Members are joined to their vaults first, because the rights are read
 * from the joined rows; later checks of a vault only look into the stored set. Checks of records
 * instead rely on the caller to pass vaults that are already known to be editable.
 */
import {
  inVault,
  isDefaultVault,
  isNewVaultWithMembers,
  isPersonalVault,
  type Placed,
  type VaultMember,
  type VaultRecord,
} from "./vault-record.ts";

const allPermissions = [
  "editVaultData",
  "editVaultSettings",
  "editName",
  "editMembersList",
  "updateMembersRoles",
] as const;

export type VaultPermission = (typeof allPermissions)[number];
/**
 * One set serves many callers, and the read-only type is all that keeps them from changing it.
 */
export type VaultPermissions = ReadonlySet<VaultPermission>;

const only = (...names: VaultPermission[]): VaultPermissions => new Set(names);
const allBut = (name: VaultPermission) => only(...allPermissions.filter((each) => each !== name));

const NO_PERMISSIONS = only();
export const FULL_PERMISSIONS = only(...allPermissions);
const PERSONAL_VAULT_PERMISSIONS = only("editVaultData", "editVaultSettings");
export const NEW_VAULT_PERMISSIONS = allBut("editVaultSettings");
const TEAM_VAULT_OWNER_PERMISSIONS = only("editVaultData", "editVaultSettings", "updateMembersRoles");
const TEAM_VAULT_EDITOR_PERMISSIONS = only("editVaultData");
const TEAM_VAULT_VIEWER_PERMISSIONS = NO_PERMISSIONS;
const SHARED_VAULT_OWNER_PERMISSIONS = allBut("editVaultData");
const SHARED_VAULT_VIEWER_PERMISSIONS = NO_PERMISSIONS;

/** What rights depend on. The cloud service checks them too, with rows of its own. */
type VaultWithRoles = Pick<VaultRecord, "id" | "isDefault"> & {
  members?: readonly Pick<VaultMember, "user_id" | "role">[];
};

export function getVaultPermissions(
  vault: VaultWithRoles | null | undefined,
  userId: number | null | undefined,
  isTeamOwner: boolean,
): VaultPermissions {
  // New and personal vaults are settled by their id before the user id is looked at, so they give
  // rights even when that is null.
  if (isNewVaultWithMembers(vault)) return NEW_VAULT_PERMISSIONS;
  if (isPersonalVault(vault)) return PERSONAL_VAULT_PERMISSIONS;
  if (!vault || userId == null) return NO_PERMISSIONS;

  const isEditor = vault.members?.find(({ user_id }) => user_id === userId)?.role === "Editor";
  // In the default vault ownership outranks an Editor row. In other shared vaults the Editor row
  // comes first, since it adds "editVaultData" to what an owner has.
  if (isDefaultVault(vault)) {
    if (isTeamOwner) return TEAM_VAULT_OWNER_PERMISSIONS;
    return isEditor ? TEAM_VAULT_EDITOR_PERMISSIONS : TEAM_VAULT_VIEWER_PERMISSIONS;
  }
  if (isEditor) return FULL_PERMISSIONS;
  return isTeamOwner ? SHARED_VAULT_OWNER_PERMISSIONS : SHARED_VAULT_VIEWER_PERMISSIONS;
}

export interface VaultWithMembers extends VaultRecord {
  members: readonly VaultMember[];
  /** What the current user may do. */
  permissions: VaultPermissions;
}

/** With `teammatesWithAccess`, other people whose access to the team is not granted are left out. */
export function getVaultsWithMembers(
  vaults: readonly VaultRecord[],
  participants: readonly VaultMember[],
  userId: number | null | undefined,
  isTeamOwner: boolean,
  teammatesWithAccess?: ReadonlySet<number>,
): VaultWithMembers[] {
  // Without a set everybody passes; the user's own row stays even if the set lacks it.
  const hasAccess = ({ user_id }: VaultMember) =>
    user_id === userId || (teammatesWithAccess?.has(user_id) ?? true);
  const byVault = Map.groupBy(participants.filter(hasAccess), ({ vault_id }): number | null => vault_id);
  return vaults.map((vault) => {
    const withMembers = { ...vault, members: byVault.get(vault.id) ?? [] };
    // Waiting for access outweighs both team ownership and a membership row.
    const permissions = vault.pendingAccess
      ? NO_PERMISSIONS
      : getVaultPermissions(withMembers, userId, isTeamOwner);
    return { ...withMembers, permissions };
  });
}

export const canEditVaultData = (vault: { permissions: VaultPermissions } | null | undefined): boolean =>
  vault?.permissions.has("editVaultData") ?? false;

/** Whether the record, or every record of the list, lies in one of the editable vaults. */
export function canUpdate(
  records: Placed | readonly Placed[],
  editableVaults: readonly VaultRecord[],
): boolean {
  // An empty list passes, since `every` is true for it.
  return [records].flat().every((record) => editableVaults.some((vault) => inVault(record, vault)));
}

/** Deleting takes the same right as changing. */
export const canDelete = canUpdate;
