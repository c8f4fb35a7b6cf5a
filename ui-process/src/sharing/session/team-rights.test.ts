/*
 * Runs changes of a team's state through the real reducer and checks which accounts TeamRights
 * reports as having lost a right. The table's cases all start from the same team and differ in the
 * actions that follow, while the later tests build their own order of events around vaults that
 * arrive in parts, guests noted early and access not granted.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { refreshUserProfile } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { getTeamMembersList } from "#shared/actions/team.ts";
import type { TeamMemberRecord } from "#shared/cloud/team.ts";
import { Host } from "#shared/records/host.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { type RootState, rootReducer } from "#shared/state/root-reducer.ts";
import { setVaults, setVaultsMembers } from "#shared/state/vaults.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import { TeamRights } from "./team-rights.ts";

const KIM = 7;
const SAM = 8;
const LEE = 9;
const after = (state: RootState | undefined, ...actions: Action[]) => actions.reduce(rootReducer, state)!;

/**
 * Access counts as granted unless false is given, so [SAM] is a full teammate and [LEE, false] is
 * listed but has no access.
 */
const people = (...members: [id: number, isGranted?: boolean][]) =>
  getTeamMembersList.success(
    members.map(
      ([user_id, is_access_granted = true]) => ({ user_id, is_access_granted }) as TeamMemberRecord,
    ),
    "1",
  );
/**
 * An empty place puts the host in no vault, which is how a case moves it out of the team.
 */
const hostIn = (place: object) => updateEntities({ hosts: [new Host({ id: 5, local_id: 5, ...place })] });
/** Sam may view all vaults, Lee is only in the team. Kim is the user. */
const team = after(
  undefined,
  ...teamActions({ Team: "Editor", Ops: "Editor" }),
  people([SAM], [LEE]),
  hostIn(placedIn(2)),
);
const { items, members } = team.vault;
const without = (userId: number) => setVaultsMembers(members.filter(({ user_id }) => user_id !== userId));
const leftTeam = refreshUserProfile.success({ account: { user_id: KIM, team: false }, team: null }, "1");

/**
 * The last column holds the ids from all steps together, in the order in which they are reported.
 * Sam's standing starts at 2 and Lee's at 1: losing the vault takes Sam to 1, leaving the team
 * takes both to 0, and either drop counts as a loss.
 */
const cases: [what: string, changes: Action[], lost: number[]][] = [
  ["a teammate is removed", [people([LEE])], [SAM]],
  ["the owner withdraws their access", [people([SAM, false], [LEE])], [SAM]],
  ["the vault is taken away from them", [without(SAM)], [SAM]],
  [
    "the vault is deleted, and its records go first",
    [updateEntities({ hosts: [] }), setVaults({ items: [items[0]!] })],
    [SAM],
  ],
  ["the host moves out of the team", [hostIn({})], [SAM]],
  ["the user leaves, or the team is deleted", [leftTeam], [SAM, LEE]],
  [
    "a role changes, and who may view the vault may watch",
    [setVaultsMembers(members.map((each) => ({ ...each, role: "Member" })))],
    [],
  ],
  ["the host's record is deleted", [updateEntities({ hosts: [] })], []],
  ["somebody else joins", [people([SAM], [LEE], [10])], []],
];
for (const [what, changes, lost] of cases) {
  test(`rights to a shared terminal: ${what}`, () => {
    const rights = new TeamRights(5, team);
    // Lee cannot view the vault, so update() would not follow them without this. Sam is followed
    // from the constructor on, as a reader of the vault.
    rights.noteGuest(LEE);
    const reported: number[] = [];
    let state = team;
    for (const change of changes) {
      state = after(state, change);
      // Asked after each action, because a change can come in steps: with the host's record gone,
      // the vault last seen still decides, and Sam loses the right only when the vault goes too.
      reported.push(...rights.update(state));
    }
    assert.deepEqual(reported, lost);
    // A new user object with the same content gets past the comparison by reference in update(),
    // so the empty result has to come from the standings.
    const later = { ...state, user: { ...state.user } };
    assert.deepEqual(rights.update(later), [], "Each loss is reported once");
  });
}

test("a vault that is new here takes nothing from its members, who are listed a moment later", () => {
  const rights = new TeamRights(5, team);
  const ops = { ...items[1]!, id: 3, encryptionKeyId: placedIn(3).encrypted_with };
  const moved = after(team, setVaults({ items: [...items, ops] }), hostIn(placedIn(3)));
  // Vault 3 has no members yet, not even Kim, so update() stops early and keeps the old standings
  // instead of taking Sam for somebody who was shut out.
  assert.deepEqual(rights.update(moved), []);
  const listed = [...members, ...members.map((each) => ({ ...each, vault_id: 3 }))];
  assert.deepEqual(rights.update(after(moved, setVaultsMembers(listed))), []);
  assert.deepEqual(
    rights.update(after(moved, setVaultsMembers(listed.filter(({ user_id }) => user_id === KIM)))),
    [SAM],
  );
});

test("a guest who was in the session before the team's list came, or before they were in it, has rights to lose", () => {
  const rights = new TeamRights(null, team);
  // Account 10 is noted as an outsider, with standing 0. Joining the team raises it to 1, which is
  // no loss, and going back to the first state drops it to 0, which is reported.
  rights.noteGuest(10);
  assert.deepEqual(rights.update(after(team, people([SAM], [LEE], [10]))), []);
  assert.deepEqual(rights.update(team), [10]);
});

test("only accounts that the team has let in are of the team", () => {
  const rights = new TeamRights(null, after(team, people([SAM], [LEE, false])));
  // Kim is not in the list from people() and still counts, as the user's own account.
  assert.deepEqual(
    [KIM, SAM, LEE, 10, undefined].map((id) => rights.isOfTeam(id)),
    [true, true, false, false, false],
  );
});
