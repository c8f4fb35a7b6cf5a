import { setUserProfile } from "../actions/account.ts";
import type { Action } from "../actions/create-action.ts";
import { setVaults, setVaultsMembers } from "../state/vaults.ts";
import type { VaultMember, VaultRecord, VaultRole } from "./vault-record.ts";

const USER_ID = 7;

/** For tests: a vault's key is its id times ten. */
export const placedIn = (vaultId: number) => ({ is_shared: true, encrypted_with: vaultId * 10 });

/**
 * For tests: the actions that put the user into a team. `roles` gives their role by vault name; the vaults are
 * numbered from 1, and the one named "Team" is the default vault.
 */
export function teamActions(roles: Record<string, VaultRole | "pending">, isOwner = false): Action[] {
  const items = Object.entries(roles).map(([name, role], index): VaultRecord => {
    const vault = { id: index + 1, name, isDefault: name === "Team" };
    return role === "pending"
      ? { ...vault, encryptionKeyId: null, pendingAccess: true }
      : { ...vault, encryptionKeyId: placedIn(vault.id).encrypted_with, role };
  });
  const members = items.flatMap(({ id, role }): VaultMember[] => [
    { vault_id: id!, user_id: 8, role: "Editor", email: "sam@example.com", full_name: "Sam" },
    ...(role ? [{ vault_id: id!, user_id: USER_ID, role, email: "kim@example.com", full_name: "Kim" }] : []),
  ]);
  const account = { user_id: USER_ID, email: "kim@example.com" };
  return [
    setUserProfile({ account, team: { id: 1, is_owner: isOwner, role: isOwner ? "Owner" : "Member" } }),
    setVaults({ items }),
    setVaultsMembers(members),
  ];
}
