/*
 * Checks rights, selection and the placement of credentials, partly by direct calls and partly by
 * feeding actions to the root reducer and reading selectors. The test team numbers its vaults in
 * the order in which they are named and gives each the key of its number times ten, so placedIn(2)
 * lies in the second one. The user under test has the id 7.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { logout } from "../actions/account.ts";
import type { Action } from "../actions/create-action.ts";
import { Host } from "../records/host.ts";
import { SshKey } from "../records/ssh-key.ts";
import { updateEntities } from "../state/entities.ts";
import { hostsSelector } from "../state/entity-selectors.ts";
import { narrowSelectors } from "../state/narrow-selectors.ts";
import { type RootState, rootReducer } from "../state/root-reducer.ts";
import * as vaults from "../state/vaults.ts";
import { applyChangeVault, changeCredentialsMode } from "./credentials-placement.ts";
import { canUpdate, getVaultPermissions } from "./permissions.ts";
import { placedIn, teamActions } from "./test-team.ts";
import { getVaultMembersNumber, type VaultRole } from "./vault-record.ts";

const initial = rootReducer(undefined, { type: "START" });
const after = (state: RootState, ...actions: Action[]) => actions.reduce(rootReducer, state);
/**
 * Shared but still without a key: such a record counts as lying in the default vault.
 */
const beforeItsKey = { is_shared: true, encrypted_with: null };
/**
 * Local ids 1 to 5 are, in this order, personal, shared without a key, and in vaults 1, 2 and 3.
 */
const hosts = updateEntities({
  hosts: [{}, beforeItsKey, placedIn(1), placedIn(2), placedIn(3)].map(
    (place, index) => new Host({ local_id: index + 1, ...place }),
  ),
});
const shown = (state: RootState) => hostsSelector(state).map(({ local_id }) => local_id);

test("rights follow the kind of vault, the role and who owns the team", () => {
  const cases: [isDefault: boolean, role: VaultRole | null, isOwner: boolean, rights: string][] = [
    [true, "Editor", true, "editVaultData editVaultSettings updateMembersRoles"],
    [true, "Editor", false, "editVaultData"],
    [true, "Member", false, ""],
    [false, "Editor", true, "editVaultData editVaultSettings editName editMembersList updateMembersRoles"],
    [false, "Owner", true, "editVaultSettings editName editMembersList updateMembersRoles"],
    [false, null, false, ""],
  ];
  for (const [isDefault, role, isOwner, rights] of cases) {
    // User 8 is an editor in every case, which must not lend any right to user 7.
    const members = [{ user_id: 8, role: "Editor" as const }, ...(role ? [{ user_id: 7, role }] : [])];
    // A set iterates in insertion order, so the expected names follow the order in which the
    // permissions are declared.
    assert.equal([...getVaultPermissions({ id: 1, isDefault, members }, 7, isOwner)].join(" "), rights);
    assert.equal(getVaultPermissions({ id: 1, isDefault, members }, undefined, isOwner).size, 0);
  }
  // These two need no user: the ids null and -2 decide, and an empty member list is enough for the
  // new vault.
  assert.ok(getVaultPermissions({ id: null, isDefault: false }, undefined, false).has("editVaultData"));
  assert.ok(getVaultPermissions({ id: -2, isDefault: false, members: [] }, undefined, false).has("editName"));
});

test("records may be changed only in editable vaults", () => {
  const state = after(initial, ...teamActions({ Team: "Editor", Ops: "Member" }));
  const editable = vaults.editableVaultsSelector(state);
  const places = [{}, beforeItsKey, placedIn(1), placedIn(2), placedIn(9)];
  const expected = [true, true, true, false, false];
  assert.deepEqual(
    places.map((place) => vaults.canEditVaultDataSelector(state, place)),
    expected,
  );
  assert.deepEqual(
    places.map((place) => canUpdate(place, editable)),
    expected,
  );
  // One record in the view-only vault is enough to refuse the whole list.
  assert.ok(!canUpdate([placedIn(1), placedIn(2)], editable));
  assert.ok(!vaults.canEditDefaultTeamVaultDataSelector(after(initial, ...teamActions({ Team: "pending" }))));
});

test("the selection gains new vaults, drops vanished ones and decides what is shown", () => {
  assert.deepEqual(shown(after(initial, hosts)), [1, 2]);
  // The role in Secret is Owner, so that vault is managed but not selected, and host 5 stays
  // hidden.
  let state = after(initial, hosts, ...teamActions({ Team: "Editor", Ops: "Editor", Secret: "Owner" }, true));
  assert.deepEqual(vaults.selectedVaultIdsSelector(state), [null, 1, 2]);
  assert.deepEqual(shown(state), [1, 2, 3, 4]);
  // Secret has two membership rows, but the owner's own is not counted.
  assert.equal(getVaultMembersNumber(vaults.otherVaultsSelector(state)[0]!, state.vault.members), 1);

  state = after(state, vaults.selectVaults([2]));
  assert.deepEqual(vaults.vaultTabLabelSelector(state), { label: "Ops", selectedCount: 1 });
  // Becoming an editor of Secret adds it to the selection, while Team stays deselected.
  state = after(state, ...teamActions({ Team: "Editor", Ops: "Editor", Secret: "Editor" }, true));
  assert.deepEqual(shown(state), [4, 5]);
  // Ops and Secret vanish and Team was deselected before, so nothing is left to show.
  state = after(state, ...teamActions({ Team: "Editor" }, true));
  assert.ok(vaults.showVaultsEmptyScreenSelector(state));
  assert.deepEqual(after(state, logout.success(undefined as never, "id")).vault, initial.vault);
});

test("a new record goes to the personal vault, else the default one, else another that is shown", () => {
  const state = after(initial, ...teamActions({ Ops: "Editor", Team: "Editor", Audit: "Member" }));
  // Ops is 1, Team 2 and Audit 3. Audit can only be viewed, so [3, 1] falls to Ops and [3] alone
  // to the personal vault.
  const cases: [selection: (number | null)[], vault: string][] = [
    [[2, null], "Personal"],
    [[1, -1], "Team"],
    [[3, 1], "Ops"],
    [[3], "Personal"],
  ];
  for (const [selection, name] of cases) {
    assert.equal(vaults.defaultVaultToSaveSelector(after(state, vaults.selectVaults(selection))).name, name);
  }
});

test("a host is offered the keys of the vault that its credentials mode names", () => {
  const sshKeys = [new SshKey({ label: "mine" }), new SshKey({ label: "ours", ...beforeItsKey })];
  const state = after(initial, updateEntities({ sshKeys }), ...teamActions({ Team: "Editor" }));
  // The host lies in the default vault; ignoring its mode offers the keys of that vault even
  // without sharing.
  const offered = (credentials_mode: Host["credentials_mode"], ignoreCredentialsMode = false) =>
    narrowSelectors
      .sshKey(state, new Host({ ...placedIn(1), credentials_mode }), { ignoreCredentialsMode })
      .map(({ label }) => label);
  assert.deepEqual(offered("credentials_sharing"), ["ours"]);
  assert.deepEqual(offered("no_credentials_sharing"), ["mine"]);
  assert.deepEqual(offered("no_credentials_sharing", true), ["ours"]);
});

test("another mode or vault takes away what the host may no longer refer to", () => {
  // Makes a fresh host for each case, because changeCredentialsMode alters the one it gets.
  const host = () =>
    new Host({
      ssh_config: {
        startup_snippet: { local_id: 1 },
        identity: { is_visible: false, username: "kim", ssh_key: { local_id: 2 } },
      },
      telnet_config: { identity: { is_visible: true, ...placedIn(1) } },
    });
  const sharing = changeCredentialsMode(host(), "credentials_sharing");
  // The key is not shared, so the sharing mode removes it but keeps the hidden identity around it.
  assert.equal(sharing.ssh_config?.identity?.ssh_key, null);
  assert.ok(sharing.telnet_config?.identity);

  const moved = applyChangeVault(host(), placedIn(2));
  // A host without a mode gets this one in a team's vault. Its credentials must then be personal,
  // while its snippet must lie in vault 2.
  assert.equal(moved.credentials_mode, "no_credentials_sharing");
  assert.equal(moved.ssh_config?.startup_snippet, null);
  assert.equal(moved.ssh_config?.identity?.ssh_key?.local_id, 2);
  assert.equal(moved.telnet_config?.identity, null);
  // The SSH settings lose nothing in the personal vault, so the change leaves them out.
  assert.equal(applyChangeVault(host(), { id: null }).ssh_config, undefined);
});
