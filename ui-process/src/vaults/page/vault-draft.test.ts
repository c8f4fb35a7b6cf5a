/*
 * Checks the rules for editing a vault's draft: merging edits with a teammate's changes, telling
 * whether a form has changed, validating names and copying members. Member lists are written as
 * short strings, which `members` parses and `textOf` prints back, so a whole scenario fits on one
 * line.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FULL_PERMISSIONS, type VaultWithMembers } from "#shared/vaults/permissions.ts";
import type { VaultMember, VaultRole } from "#shared/vaults/vault-record.ts";
import { applyEdits, copyMembers, differsFrom, getNameError, membersToSave } from "./vault-draft.ts";

/**
 * Each word of the notation is taken apart by character, the first as the id and the second as the
 * role, so ids must have a single digit.
 */
const roles: Record<string, VaultRole> = { o: "Owner", e: "Editor", m: "Member" };

/** "1o 2e" is user 1 as the owner and user 2 as an editor. */
const members = (text: string): VaultMember[] =>
  text.split(" ").map(([id, role]) => ({
    user_id: Number(id),
    role: roles[role!]!,
    vault_id: 5,
    email: "",
    full_name: "",
  }));
/**
 * Keeps the order of the list, so the expected strings check the order of the members, too.
 */
const textOf = (list: readonly VaultMember[]) =>
  list.map(({ user_id, role }) => user_id + role[0]!.toLowerCase()).join(" ");
const vaultOf = (text: string, fields: Partial<VaultWithMembers> = {}): VaultWithMembers => ({
  id: 5,
  name: "Ops",
  isDefault: false,
  encryptionKeyId: 50,
  permissions: FULL_PERMISSIONS,
  members: members(text),
  ...fields,
});

test("saving applies the user's changes, and keeps what a teammate has changed meanwhile", () => {
  // In "raised meanwhile" the user removed 2 and left 3 alone, while a teammate made 3 an editor.
  // So 2 goes, 3 keeps the stored "e", and the owner's hidden row is added at the end: "3e 1o".
  const cases = [
    { what: "added meanwhile", before: "2e", after: "2m", stored: "1o 2e 3e", saved: "2m 3e 1o" },
    { what: "removed meanwhile", before: "2e 3e", after: "2e 3m", stored: "1o 2e", saved: "2e 1o" },
    { what: "raised meanwhile", before: "2e 3m", after: "3m", stored: "1o 2e 3e", saved: "3e 1o" },
    { what: "added by both", before: "2e", after: "2e 3e", stored: "1o 2e 3m", saved: "2e 3e 1o" },
    { what: "the owner joins", before: "2e", after: "2e 1e", stored: "1o 2e", saved: "2e 1e" },
    { what: "the owner leaves", before: "1e 2e", after: "2e", stored: "1e 2e", saved: "2e" },
  ];
  for (const { what, before, after, stored, saved } of cases) {
    const vault = vaultOf(stored);
    const draft = applyEdits(vault, { members: { before: members(before), after: members(after) } });
    assert.equal(textOf(membersToSave(draft, vault)), saved, what);
  }
});

test("a form counts as changed by its values, not by its edits", () => {
  const vault = vaultOf("1o 2e 3m");
  const isChanged = (name: string, after: string) =>
    differsFrom(
      applyEdits(vault, { name, members: { before: members("2e 3m"), after: members(after) } }),
      vault,
    );
  // The first form differs just in a trailing blank and the order of members, which the comparison
  // evens out. The others differ in the case of the name and in the role of user 3.
  assert.deepEqual(
    [isChanged("Ops ", "3m 2e"), isChanged("ops", "2e 3m"), isChanged("Ops", "2e 3e")],
    [false, true, true],
  );
});

test("a name is required and must be free, apart from the blanks around it", () => {
  const vaults = [vaultOf("2e"), vaultOf("2e", { id: 6, name: "Audit" })];
  const taken = "This name is already in use";
  // "Team" belongs to neither vault, so it is refused as a forbidden name. "audit" is free because
  // case matters, and "Ops" because a vault doesn't compete with itself.
  const cases = {
    " ": "Vault name is required",
    " Audit ": taken,
    Team: taken,
    audit: undefined,
    Ops: undefined,
  };
  for (const [name, error] of Object.entries(cases))
    assert.equal(getNameError(vaultOf("2e", { name }), vaults), error);
});

test("the members of another vault keep their roles, its owner edits, and strangers are left out", () => {
  // In this default vault the owner's row is visible, so it is copied, as an editor. User 2 is an
  // editor among the people but gets "m", as the role comes from the source vault.
  const team = vaultOf("1o 2m 3e", { isDefault: true });
  assert.equal(textOf(copyMembers(team, 5, members("1e 2e"))), "1e 2m");
});
