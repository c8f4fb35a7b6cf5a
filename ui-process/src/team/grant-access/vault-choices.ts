// What the owner chooses for a waiting member, and the grant that comes of it.
import type { AccessGrant } from "#shared/actions/team.ts";
import type { MemberRole } from "#shared/cloud/team.ts";
import { FORBIDDEN_VAULT_NAMES, type VaultMember, type VaultRole } from "#shared/vaults/vault-record.ts";

export interface GrantAccessVault {
  id: number;
  name: string;
  isDefault: boolean;
}

export type VaultRequest = AccessGrant["vaults"][number];

export interface NewVaultRequest {
  /** Tells the rows apart while their names are typed. */
  key: string;
  name: string;
  role?: MemberRole;
}

export interface CopiedPermission {
  vaultId: number;
  isDefault: boolean;
  role: MemberRole;
}

export const newVaultRequest = (): NewVaultRequest => ({
  key: crypto.randomUUID(),
  name: "",
  role: "Editor",
});

export const defaultRoleOf = ({ role }: { role?: VaultRole }): MemberRole =>
  role === "Member" ? "Member" : "Editor";

/** Without a role, the vault stays closed to the member. */
export function withVaultRole(requests: VaultRequest[], id: number, role?: MemberRole): VaultRequest[] {
  if (!role) return requests.filter((request) => request.id !== id);
  if (!requests.some((request) => request.id === id)) return [...requests, { id, role }];
  return requests.map((request) => (request.id === id ? { id, role } : request));
}

/** The roles of a teammate. "Owner" cannot be handed on: the member keeps their own role, or gets none. */
export function copyPermissions(
  sourceId: number,
  ownRole: MemberRole,
  rows: readonly Pick<VaultMember, "vault_id" | "user_id" | "role">[],
  vaults: readonly GrantAccessVault[],
): CopiedPermission[] {
  return rows.flatMap(({ user_id, vault_id, role }) => {
    const vault = vaults.find(({ id }) => id === vault_id);
    if (user_id !== sourceId || !vault || (role === "Owner" && !vault.isDefault)) return [];
    return [{ vaultId: vault.id, isDefault: vault.isDefault, role: role === "Owner" ? ownRole : role }];
  });
}

/** Whether a vault, or a new one above this one, has the name. The service refuses its reserved names as well. */
export function isNameTaken(
  position: number,
  newVaults: readonly NewVaultRequest[],
  vaults: readonly GrantAccessVault[],
): boolean {
  const name = newVaults[position]!.name.trim();
  const others = [...vaults, ...newVaults.slice(0, position)].map((other) => other.name.trim());
  return name !== "" && [...FORBIDDEN_VAULT_NAMES, ...others].includes(name);
}

interface Choices {
  currentMember: { user_id: number; role?: VaultRole };
  updateVaultRequests: VaultRequest[];
  newVaultRequests: NewVaultRequest[];
}

/** `vaults` are those that exist now: one may have been made or deleted since the owner chose. */
export function buildGrant(
  { currentMember, updateVaultRequests, newVaultRequests }: Choices,
  vaults: readonly GrantAccessVault[],
): AccessGrant {
  return {
    memberId: currentMember.user_id,
    defaultVault: { role: defaultRoleOf(currentMember) },
    vaults: updateVaultRequests.filter(({ id }) => vaults.some((vault) => vault.id === id)),
    newVaults: newVaultRequests
      .filter(({ name }, position) => name.trim() && !isNameTaken(position, newVaultRequests, vaults))
      .map(({ name, role }) => ({ name: name.trim(), ...(role && { role }) })),
  };
}
