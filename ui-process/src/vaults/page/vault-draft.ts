import { deepEqual } from "#shared/deep-equal.ts";
import { NEW_VAULT, NEW_VAULT_ID } from "#shared/records/vault.ts";
import { NEW_VAULT_PERMISSIONS, type VaultWithMembers } from "#shared/vaults/permissions.ts";
import {
  extractVisibleVaultMembers,
  FORBIDDEN_VAULT_NAMES,
  type VaultMember,
  type VaultRecord,
} from "#shared/vaults/vault-record.ts";

export type Person = Pick<VaultMember, "user_id" | "email" | "full_name">;

/**
 * What the user has changed in the form. The form shows these laid over the vault as it is now, so that what a
 * teammate changes meanwhile appears in it, and is not undone by saving.
 */
export interface VaultEdits {
  name?: string;
  /** The list as the user found it, and as they left it. */
  members?: { before: readonly VaultMember[]; after: readonly VaultMember[] };
}

/** A new vault starts with its maker as its only member. */
export const newVaultDraft = (user: Person): VaultWithMembers => ({
  ...NEW_VAULT,
  members: [{ ...user, role: "Editor", vault_id: NEW_VAULT_ID }],
  permissions: NEW_VAULT_PERMISSIONS,
});

export const findMember = <Kind extends Person>(members: readonly Kind[], { user_id }: Person) =>
  members.find((member) => member.user_id === user_id);

/** The vault as the form shows it: with the user's edits, and with only its visible members. */
export function applyEdits(vault: VaultWithMembers, { name, members }: VaultEdits): VaultWithMembers {
  const stored = extractVisibleVaultMembers(vault);
  const { before = [], after = [] } = members ?? {};
  const kept = stored.flatMap((member) => {
    const [was, is] = [findMember(before, member), findMember(after, member)];
    if (was && !is) return [];
    return is && is.role !== was?.role ? { ...member, role: is.role } : member;
  });
  const added = after.filter((member) => !findMember(before, member) && !findMember(stored, member));
  return { ...vault, name: name ?? vault.name, members: [...kept, ...added] };
}

const comparable = (vault: VaultRecord) => ({
  name: vault.name.trim(),
  members: extractVisibleVaultMembers(vault)
    .map(({ user_id, role }) => ({ user_id, role }))
    .sort((one, other) => one.user_id - other.user_id),
});

export const differsFrom = (draft: VaultRecord, vault: VaultRecord) =>
  !deepEqual(comparable(draft), comparable(vault));

/** The members to save. The owner's hidden row is left as it is, unless they have become a member. */
export function membersToSave(draft: VaultWithMembers, vault: VaultWithMembers): VaultMember[] {
  const hidden = vault.members.filter(
    (member) => member.role === "Owner" && !findMember(draft.members, member),
  );
  return [...draft.members, ...hidden];
}

export function getNameError(draft: VaultWithMembers, vaults: readonly VaultRecord[]): string | undefined {
  const name = draft.name.trim();
  if (name === "") return "Vault name is required";
  if (!draft.permissions.has("editName")) return undefined;
  const isTaken =
    FORBIDDEN_VAULT_NAMES.includes(name) ||
    vaults.some((other) => other.id !== draft.id && other.name === name);
  return isTaken ? "This name is already in use" : undefined;
}

/** Another vault's members as members of this one. Only people who can be given access are taken. */
export function copyMembers(source: VaultRecord, vaultId: number, people: readonly Person[]): VaultMember[] {
  return extractVisibleVaultMembers(source).flatMap((member) => {
    const person = findMember(people, member);
    return person
      ? { ...person, vault_id: vaultId, role: member.role === "Member" ? "Member" : "Editor" }
      : [];
  });
}
