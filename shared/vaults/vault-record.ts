import {
  applyVaultConfig,
  NEW_VAULT_ID,
  PERSONAL_VAULT_ID,
  sameVault,
  type Vault,
  type VaultConfig,
  vaultKeyOf,
} from "../records/vault.ts";

/** "Editor" is shown as "can edit" and "Member" as "can view". "Owner" is the team owner's role alone. */
export type VaultRole = "Owner" | "Editor" | "Member";

/** One person's membership in one vault. */
export interface VaultMember {
  /** The membership's id on the server; a member who is only being added has none. */
  id?: number;
  vault_id: number;
  user_id: number;
  role: VaultRole;
  email: string;
  full_name: string;
}

export interface VaultRecord extends Vault {
  name: string;
  isDefault: boolean;
  /** The user's own role; none while they wait for access. */
  role?: VaultRole;
  /** Default vault only: the user is in the team but has not been granted access yet. */
  pendingAccess?: boolean;
  members?: readonly VaultMember[];
}

/** A vault as the cloud service lists it. */
export interface ResponseVault {
  id: number;
  name: string;
  is_default: boolean;
  encryption_key_id: number | null;
  role?: VaultRole | null;
  pendingAccess?: boolean;
}

/** Anything that says which vault it lies in: a record or a target state. */
export type Placed = Parameters<typeof vaultKeyOf>[0];

export const FORBIDDEN_VAULT_NAMES: readonly string[] = ["Personal", "Team"];

export function responseVaultsToStoredVaults(vaults: readonly ResponseVault[]): VaultRecord[] {
  return vaults.map(({ id, name, is_default, encryption_key_id, role, pendingAccess }) => ({
    id,
    name,
    isDefault: is_default,
    encryptionKeyId: encryption_key_id,
    ...(role && { role }),
    ...(is_default && pendingAccess && { pendingAccess }),
  }));
}

type MaybeVault =
  (Partial<Omit<VaultRecord, "members">> & { members?: readonly unknown[] }) | null | undefined;

export const isPersonalVault = (vault: MaybeVault): boolean => vault?.id === PERSONAL_VAULT_ID;
export const isDefaultVault = (vault: MaybeVault): boolean => vault?.isDefault === true;
export const isCustomVault = (vault: MaybeVault): boolean =>
  Boolean(vault) && !isPersonalVault(vault) && !isDefaultVault(vault);
export const isNewVaultWithMembers = (vault: MaybeVault): boolean =>
  vault?.id === NEW_VAULT_ID && vault.members !== undefined;
export const isTeamVaultWithoutAccess = (vault: MaybeVault): boolean =>
  isDefaultVault(vault) && vault?.pendingAccess === true;
/** A custom vault that the user manages as the team's owner, without seeing its records. */
export const isOtherVault = (vault: MaybeVault): boolean => isCustomVault(vault) && vault?.role === "Owner";

export const getTeamVault = <Kind extends VaultRecord>(vaults: readonly Kind[]): Kind | undefined =>
  vaults.find(isDefaultVault);

/** The owner's row in a custom vault only says that they manage it, so it is not shown or counted. */
export function extractVisibleVaultMembers(
  vault: Partial<VaultRecord> | null | undefined,
): readonly VaultMember[] {
  const members = vault?.members ?? [];
  return isCustomVault(vault) ? members.filter(({ role }) => role !== "Owner") : members;
}

export function getVaultMembersNumber(vault: VaultRecord, allMembers: readonly VaultMember[]): number {
  const members = allMembers.filter(({ vault_id }) => vault_id === vault.id);
  return extractVisibleVaultMembers({ ...vault, members }).length;
}

export function getVaultName(
  vault: Pick<VaultRecord, "id" | "name" | "isDefault">,
  { excludeSuffixForPredefinedVaults = false } = {},
): string {
  if (isCustomVault(vault)) return vault.name || "Unnamed";
  return excludeSuffixForPredefinedVaults ? vault.name : `${vault.name} vault`;
}

export function inVault(record: Placed, vault: Vault & { isDefault?: boolean }): boolean {
  return sameVault(record, applyVaultConfig(vault), vault.isDefault ? vault.encryptionKeyId : undefined);
}

export const insidePersonalVault = (record: Placed): boolean => vaultKeyOf(record) === null;

export function extractVaultConfig({ is_shared, encrypted_with }: Placed): VaultConfig {
  return { is_shared: Boolean(is_shared), encrypted_with: encrypted_with ?? null };
}
