/*
 * Tests who may read, change, move and delete a team's records and vaults, by sending requests
 * straight to a service that each test starts for itself. Changes mostly travel through `roads`,
 * over REST or the socket, once `toLatest` has stamped them, while `plant` and `statusOf` turn
 * answers into ids and statuses to compare. Several tests run a table of rows: one account sends
 * something, then another account's view is read to show what came of it. Subtests share their
 * test's service and records, so their order matters, as where a vault is deleted only after its
 * last use.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { PushBody, SyncAnswer } from "#shared/cloud/records.ts";
import { followLatestLink, startTeam, Teammate } from "#testing/team.ts";
import { password } from "../../background-process/src/account/test-account.ts";
import type { CloudApi } from "../../background-process/src/api/cloud-api.ts";
import { startTestCloud } from "../../background-process/src/api/test-cloud.ts";
import { codeAt } from "../accounts/totp.ts";

// Clients that ignore their rights: everything here is asked of the service directly.

const EPOCH = "1970-01-01T00:00:00";
const key = btoa("a sealed key");

/**
 * Leaves out what `toLatest` fills in or what a test has to say on purpose. A test that needs
 * `names_lost` calls `api.sync` itself and goes past `roads`.
 */
type Changes = Omit<PushBody, "last_synced" | "last_answer" | "names_lost">;
/**
 * Both roads take the same arguments, so a table can run the same row over each of them. With
 * `since` left at EPOCH the answer also holds older records that the sender may read, not just the
 * pushed ones, which is why callers search it.
 */
const roads = {
  REST: (api: CloudApi, changes: Changes, since = EPOCH) => api.sync(toLatest(changes, since)),
  socket: (api: CloudApi, changes: Changes, since = EPOCH) =>
    api.wsSync(toLatest(changes, since), api.sessionSignal),
};

/** The sender claims to know every record as it is now, or the service would only ask it to merge them. */
function toLatest({ delete_sets, ...sets }: Changes, last_synced: string): PushBody {
  // Spread before the record, so it is only a default: a record that brings its own `updated_at`
  // keeps it. The test of a move that a device has not heard of depends on this to send an older
  // time.
  const updated_at = "2090-01-01T00:00:00";
  const latest = Object.entries(sets).map(([set, records]) => [
    set,
    records.map((record) => ({ updated_at, ...record })),
  ]);
  // `delete_sets` is passed on as it came, because it lists ids for each set and has no records
  // that could carry a time.
  return { ...Object.fromEntries(latest), delete_sets, last_synced };
}

/**
 * Turns success and failure alike into a number, so a refusal can be compared instead of ending
 * the test. An error without a status gives undefined, which matches no expected number and so
 * still fails the comparison.
 */
const statusOf = (attempt: Promise<unknown>): Promise<number> =>
  attempt.then(
    () => 200,
    (error) => error.status,
  );
/**
 * Sorted, so that comparisons do not depend on the order in which records arrive. An answer
 * without groups counts as an empty list.
 */
const contentsOf = (answer: SyncAnswer) => (answer.group_set ?? []).map(({ content }) => content).sort();

/**
 * Shared by all tests and only ever counted up, so `plant` never uses the same local id twice and
 * can tell its new group from others in the same answer.
 */
let lastLocalId = 0;

/** Returns the id of a new group. */
async function plant({ facade }: Teammate, content: string, place: object = {}): Promise<number> {
  // `place` decides where the group lies: `encrypted_with` names a vault by its key, `is_shared`
  // means the team's default vault, and neither leaves it personal to the sender.
  const local_id = ++lastLocalId;
  const answer = await roads.REST(facade.api, { group_set: [{ local_id, content, ...place }] });
  // Throws if the service did not return the group, so a failed setup stops the test here and not
  // at some later comparison.
  return answer.group_set!.find((group) => group.local_id === local_id)!.id;
}

test("each sender changes and reads only what their rights allow", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const [editor, viewer, removed] = [
    await team.add("editor"),
    await team.add("viewer", "Member"),
    await team.add("removed"),
  ];
  // Has joined but has not been granted access yet: the reads further down expect this account to
  // see the name of the Team vault and to hold no key.
  const waiting = await team.addWaiting("waiting");
  const { owner: stranger } = await startTeam(t, service, "stranger");
  // The viewer can read Lab but not edit it. The account called `removed` is an Editor there
  // first, so that leaving the team has real rights to take away.
  await editor.createVault("Lab", [editor, "Editor"], [viewer, "Member"], [removed, "Editor"]);
  const { api: ownerApi } = owner.facade;
  const invite = await ownerApi.inviteTeamMember({ email: "invited@example.com", role: "Editor" });
  const lab = editor.vault("Lab");
  const [labId, teamVaultId] = [lab.id!, editor.vault("Team").id!];
  // Participants are changed by the id of their membership, not of their user, and that id differs
  // from vault to vault. It is looked up in the editor's copy of the vault, and someone who is not
  // a member there makes it throw.
  const participant = ({ userId }: Teammate, vault = lab) =>
    vault.members.find(({ user_id }) => user_id === userId)!.id!;
  const inLab = { encrypted_with: lab.encryptionKeyId };
  // Three groups in three places: `secret` in Lab, `own` personal to the editor, and one in the
  // default vault. The rows try to reach the first two, and the reads at the end show who gets
  // which.
  const secret = await plant(editor, "secret", inLab);
  const own = await plant(editor, "the editor's own");
  await plant(editor, "for all", { is_shared: true });
  service.setAvatar(editor.email, Buffer.from("picture"));
  // Comes after Lab was created with this account in it, and before the first look, so the
  // departure itself does not count as a change made by a row.
  await removed.facade.api.leaveTeam();

  // The order of these keys is the order of the statuses in every row; adding or moving a sender
  // means changing all rows.
  const senders = { viewer, waiting, removed, owner, stranger };
  /** The status for each of the senders, in their order; null where they have the right, which is tried elsewhere. */
  type Row = [
    what: string,
    statuses: (number | null)[],
    attempt: (api: CloudApi, sender: Teammate) => Promise<unknown>,
  ];
  // The `role` matters only where a vault or its participants are changed.
  // `uploadTeamEncryptionKey` gets the same object, always for the sender's own user.
  const keyFor = ({ userId }: Teammate, role: "Owner" | "Editor" = "Editor") => ({
    encrypted_for: userId,
    encrypted_key: key,
    role,
  });
  // Without `vaultIds` it grants the default vault alone. With them it also asks for Editor rights
  // in those vaults, which lets a row name a vault of another team.
  const grant = ({ userId }: Teammate, vaultIds: number[] = []) => ({
    user_id: userId,
    default_vault: { encrypted_key: key },
    vaults: vaultIds.map((id) => ({ id, encrypted_key: key, role: "Editor" as const })),
  });
  const newVault = (...keys: ReturnType<typeof keyFor>[]) => [{ name: "New", create_participant_keys: keys }];
  // Read a row by sender: "renaming" is [403, 404, 404, null, 404], so the viewer, who belongs to
  // Lab, is refused, the three who do not belong to it are told that it does not exist, and the
  // owner is not tried. A 200 may also mean that the request was accepted and had no effect: "a
  // role in another vault" sends Lab a membership id of the Team vault and must change nothing.
  // The rows for pushes are made once for each road.
  const rows: Row[] = [
    ["a second team", [400, 400, null, 200, 200], (api) => api.createTeam({ name: "Other" })],
    ["changing the team", [403, 403, 403, null, null], (api) => api.modifyTeam({ name: "Mine" })],
    ["leaving", [null, null, 200, 400, null], (api) => api.leaveTeam()],
    [
      "inviting",
      [null, 403, 403, null, null],
      (api) => api.inviteTeamMember({ email: "x@example.com", role: "Editor" }),
    ],
    [
      "inviting a teammate",
      [400, 403, 403, 400, null],
      (api) => api.inviteTeamMember({ email: waiting.email, role: "Editor" }),
    ],
    [
      "inviting an owner",
      [400, 400, 400, 400, 400],
      (api) => api.inviteTeamMember({ email: "x@example.com", role: "Owner" as never }),
    ],
    [
      "sending an invitation again at once",
      [429, 403, 403, 429, 404],
      (api) => api.resendTeamInvite(invite.id),
    ],
    ["the team's link", [200, 403, 403, 200, 200], (api) => api.generateInvitationLink()],
    ["who has the older encryption", [403, 403, 403, 200, 200], (api) => api.getTeamMemberStaleEncryption()],
    ["a member's picture", [200, 404, 404, 200, 404], (api) => api.getUserAvatar(editor.userId)],
    ["a member's public key", [200, 403, 403, 200, 404], (api) => api.getMemberPublicKey(editor.userId)],
    ["the devices' keys", [200, 403, 403, 200, 200], (api) => api.getAuthorizedKeys()],
    [
      "a new default key",
      [403, 403, 403, 400, 400],
      (api, sender) => api.uploadTeamEncryptionKey(keyFor(sender)),
    ],
    ["granting", [403, 403, 403, null, 404], (api) => api.grantAccessToVaults(grant(waiting))],
    ["granting twice", [403, 403, 403, 400, 404], (api) => api.grantAccessToVaults(grant(viewer, [labId]))],
    [
      "granting another team's vault",
      [403, 403, 403, 404, 404],
      (api) => api.grantAccessToVaults(grant(waiting, [stranger.vault("Team").id!])),
    ],
    ["declining", [403, 403, 403, null, 404], (api) => api.rejectAccessToVaults({ user_id: waiting.userId })],
    [
      "declining a member",
      [403, 403, 403, 400, 404],
      (api) => api.rejectAccessToVaults({ user_id: editor.userId }),
    ],
    [
      "a vault without the owner",
      [400, 403, 403, 400, 400],
      (api) => api.createVaults(newVault(keyFor(viewer))),
    ],
    [
      "a vault for who waits",
      [400, 403, 403, 400, 400],
      (api) => api.createVaults(newVault(keyFor(owner), keyFor(waiting))),
    ],
    [
      "a vault for a stranger",
      [404, 403, 403, 404, 404],
      (api) => api.createVaults(newVault(keyFor(owner), keyFor(stranger))),
    ],
    ["renaming", [403, 404, 404, null, 404], (api) => api.updateVault(labId, { vault: { name: "Mine" } })],
    ["the same name", [200, 404, 404, 200, 404], (api) => api.updateVault(labId, { vault: { name: "Lab" } })],
    [
      "a forbidden name",
      [403, 404, 404, 400, 404],
      (api) => api.updateVault(labId, { vault: { name: "Personal" } }),
    ],
    [
      "renaming the default vault",
      [403, 404, 404, 403, 404],
      (api) => api.updateVault(teamVaultId, { vault: { name: "Mine" } }),
    ],
    [
      "the log setting",
      [403, 404, 404, null, 404],
      (api) => api.updateVault(labId, { session_logs_settings: { enabled: false } }),
    ],
    [
      "a role",
      [403, 404, 404, null, 404],
      (api) =>
        api.updateVault(labId, {
          vault: { change_participants: [{ id: participant(viewer), role: "Editor" }] },
        }),
    ],
    [
      "a second owner",
      [403, 404, 404, 400, 404],
      (api) =>
        api.updateVault(labId, {
          vault: { name: "Undone", change_participants: [{ id: participant(viewer), role: "Owner" }] },
        }),
    ],
    [
      "a role in another vault",
      [200, 404, 404, 200, 404],
      (api) =>
        api.updateVault(labId, {
          vault: { change_participants: [{ id: participant(viewer, editor.vault("Team")), role: "Editor" }] },
        }),
    ],
    [
      "adding who has left",
      [403, 404, 404, 404, 404],
      (api) => api.updateVault(labId, { vault: { create_participant_keys: [keyFor(removed)] } }),
    ],
    [
      "replacing a key",
      [200, 404, 404, 200, 404],
      (api) => api.updateVault(labId, { vault: { create_participant_keys: [keyFor(editor)] } }),
    ],
    [
      "removing",
      [403, 404, 404, null, 404],
      (api) => api.updateVault(labId, { vault: { delete_participants: [{ id: participant(editor) }] } }),
    ],
    [
      "removing from the default vault",
      [403, 404, 404, 403, 404],
      (api) =>
        api.updateVault(teamVaultId, {
          vault: { delete_participants: [{ id: participant(editor, editor.vault("Team")) }] },
        }),
    ],
    ["deleting a vault", [403, 404, 404, null, 404], (api) => api.deleteVault(labId)],
    ["deleting the default vault", [403, 404, 404, 403, 404], (api) => api.deleteVault(teamVaultId)],
    ...Object.entries(roads).flatMap(([road, push]): Row[] => [
      [
        `${road}: a new record`,
        [403, 403, 403, 403, 403],
        (api) => push(api, { tag_set: [{ local_id: 1 }, { local_id: 2, ...inLab }] }),
      ],
      [
        `${road}: one for the default vault`,
        [403, 403, 403, null, null],
        (api) => push(api, { tag_set: [{ local_id: 1, is_shared: true }] }),
      ],
      [
        `${road}: changing`,
        [200, 200, 200, 200, 200],
        (api) => push(api, { group_set: [{ id: secret, content: "mine", ...inLab }] }),
      ],
      [
        `${road}: moving out`,
        [200, 200, 200, 200, 200],
        (api) =>
          push(api, {
            group_set: [
              { id: secret, content: "mine" },
              { id: own, content: "mine" },
            ],
          }),
      ],
      [
        `${road}: under another set`,
        [200, 200, 200, 200, 200],
        (api) => push(api, { tag_set: [{ id: secret }], delete_sets: { host_set: [own] } }),
      ],
      [
        `${road}: deleting`,
        [200, 200, 200, 200, 200],
        (api) => push(api, { delete_sets: { group_set: [secret, own] } }),
      ],
      [
        `${road}: relating`,
        [200, 400, 400, 400, 400],
        (api) => push(api, { host_set: [{ local_id: 1, group: secret }] }),
      ],
      [
        `${road}: relating to a personal record`,
        [400, 400, 400, 400, 400],
        (api) => push(api, { host_set: [{ local_id: 1, group: own }] }),
      ],
      [
        `${road}: a huge id`,
        [400, 400, 400, 400, 400],
        (api) => push(api, { tag_set: [{ id: Number.MAX_SAFE_INTEGER }] }),
      ],
      [
        `${road}: deleting a huge id`,
        [400, 400, 400, 400, 400],
        (api) => push(api, { delete_sets: { tag_set: [Number.MAX_SAFE_INTEGER] } }),
      ],
    ]),
  ];

  const { api } = editor.facade;
  // Gathers all that the editor can see of the team and its records. `now` and `time` are taken
  // out, as they can move on between two looks although no record has changed.
  const look = async () => {
    const { now: _, time: __, ...records } = await api.getDataSync({});
    const [{ team }, members, vaults, keys] = await Promise.all([
      api.bulkAccount(),
      api.getTeamMembers(),
      api.getAllVaults(),
      api.getVaultKeys(),
    ]);
    return { records, team, members, vaults, keys };
  };
  // Taken once for the whole table, so every row must leave the state as it found it. A row that
  // does change something fails, and so do the rows after it.
  const before = await look();
  for (const [what, statuses, attempt] of rows) {
    await t.test(what, async () => {
      const seen: (number | null)[] = [];
      for (const [index, sender] of Object.values(senders).entries()) {
        // A null is kept as it is and its attempt is not run, since a request that succeeds could
        // change the state that all the rows compare. The senders take turns, one request at a
        // time.
        seen.push(statuses[index]! && (await statusOf(attempt(sender.facade.api, sender))));
      }
      assert.deepEqual(seen, statuses);
      // The status alone would not be enough. A push that touches a record without the right to do
      // so is still answered with 200, as in "changing", and only this comparison shows that it
      // was ignored. It also catches half-done work: "a second owner" sends the name "Undone"
      // along with a refused role, and neither may stay.
      assert.deepEqual(await look(), before);
    });
  }

  // The push tries once more to overwrite `secret`. The viewer gets the stored content back, while
  // the other four find the id in `delete_sets`, which tells their device to drop the record.
  await t.test("what each of them reads", async () => {
    const read = async ({ facade: { api } }: Teammate) => {
      const answer = await roads.REST(api, { group_set: [{ id: secret, content: "mine" }] });
      return {
        records: contentsOf(answer),
        isNamedGone: answer.delete_sets?.group_set?.includes(secret) ?? false,
        tags: answer.tag_set,
        vaults: (await api.getAllVaults()).vaults.map(({ name }) => name),
        keys: (await api.getVaultKeys()).length,
        members: (await api.getTeamMembers()).results.length,
        invites: (await api.getTeamInvites()).results.length,
      };
    };
    // `tags` is undefined for every sender, because "a new record" pushes a personal tag together
    // with one for Lab. The whole push is refused with 403, so not even the personal tag may have
    // been stored.
    const none = {
      records: [],
      isNamedGone: true,
      tags: undefined,
      vaults: [],
      keys: 0,
      members: 0,
      invites: 0,
    };
    // What both the viewer and the owner see. They differ in records: the owner holds two keys,
    // Lab's among them, and yet does not get `secret`, since holding the key does not give the
    // right to read there.
    const inside = { ...none, vaults: ["Team", "Lab"], keys: 2, members: 3, invites: 1 };
    assert.deepEqual(await Promise.all(Object.values(senders).map(read)), [
      { ...inside, records: ["for all", "secret"], isNamedGone: false },
      { ...none, vaults: ["Team"], members: 1 },
      none,
      { ...inside, records: ["for all"] },
      { ...none, vaults: ["Team"], keys: 1 },
    ]);
    // The rows pushed and deleted the id `Number.MAX_SAFE_INTEGER`. A new record must still get an
    // id in the lower half of the range, so the refused ids have not pushed the numbering up.
    assert.ok((await plant(editor, "later")) < Number.MAX_SAFE_INTEGER / 2);
  });

  await t.test("a refused move tells nothing of what others say of the record", async () => {
    // The chain refers to a record of the same push as set name and local id, "sshconfig_set/1",
    // since neither has an id from the service yet.
    const sets = {
      sshconfig_set: [{ local_id: 1 }],
      hostchain_set: [{ local_id: 1, ssh_config: "sshconfig_set/1" }],
    };
    const { sshconfig_set } = await roads.REST(api, sets);
    const { id } = sshconfig_set!.find(({ local_id }) => local_id === 1)!;
    // Sent without `toLatest`, so the stranger does not claim to know the newest state. The answer
    // may only say that the id is gone: an entry in `newer_sets` would reveal that the record
    // exists and has been edited.
    const answer = await stranger.facade.api.sync({ sshconfig_set: [{ id }], last_synced: EPOCH });
    assert.deepEqual([answer.newer_sets, answer.delete_sets], [undefined, { sshconfig_set: [id] }]);
  });

  await t.test("a move that a device has not heard of is not undone by it", async () => {
    // Read before the group is planted, so it serves below as the time of a device that knows of
    // neither the group nor its move.
    const { now } = await ownerApi.getDataSync({});
    const id = await plant(editor, "moving", { is_shared: true });
    await owner.catchUp();
    // The owner could not read Lab's records until now. As an Editor there they may move the group
    // out again, so what is refused below is refused for its age and not for lack of rights.
    await owner.setRole("Lab", owner, "Editor");
    await roads.REST(api, { group_set: [{ id, content: "moved", ...inLab }] });
    const push = (updated_at: unknown) =>
      roads.REST(ownerApi, { group_set: [{ id, content: "stale", is_shared: true, updated_at }] });
    const find = ({ group_set }: SyncAnswer) => group_set!.find((group) => group.id === id)!;
    // The first push carries a time from before the move: the service keeps "moved" and names the
    // id in `newer_sets`. The second carries the time from that answer, which proves that the
    // sender has seen the move, so "stale" is taken and the group returns to the Team vault.
    const answer = await push(now);
    assert.deepEqual([find(answer).content, answer.newer_sets], ["moved", { group_set: [id] }]);
    const again = find(await push(find(answer).updated_at));
    assert.deepEqual([again.content, again.encrypted_with], ["stale", owner.vault("Team").encryptionKeyId]);
  });

  await t.test("the log settings are kept for a vault and for the personal one", async () => {
    // Of the three settings in the answer two are switched off here, Lab's and the editor's
    // personal one. The one that stays true belongs to the Team vault, which nobody touched.
    await ownerApi.updateVault(labId, { session_logs_settings: { enabled: false } });
    await api.updatePersonalVault({ session_logs_settings: { enabled: false } });
    assert.deepEqual(
      (await api.getAllVaults()).session_logs_settings.map(({ enabled }) => enabled),
      [false, true, false],
    );
  });

  await t.test("a record of a deleted vault is not brought back", async () => {
    // Has to stay the last subtest, as the ones before it still use Lab. The push afterwards names
    // no vault, so it would make the lost record a personal one if the service accepted it.
    await api.deleteVault(labId);
    const answer = await roads.REST(api, { group_set: [{ id: secret, content: "back" }] });
    assert.ok(!contentsOf(answer).includes("back") && answer.delete_sets!.group_set!.includes(secret));
  });
});

test("a record changes nothing outside its own vault, and holds up nothing that is pushed with it", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const viewer = await team.add("viewer", "Member");
  // Here the roles are crossed: the viewer may only read the Team vault but edits Notes, and the
  // owner reads Notes. So the viewer can write records that point to the team's, and the owner can
  // see the result.
  await viewer.createVault("Notes", [viewer, "Editor"], [owner, "Member"]);
  const inTeam = { is_shared: true };
  const inNotes = { encrypted_with: viewer.vault("Notes").encryptionKeyId };
  const { api } = owner.facade;
  /** Creates one record in each set, and gives their ids. */
  const create = async ({ facade }: Teammate, place: object, sets: Record<string, object>) => {
    // Every record gets the local id 1, which is enough because there is one in each set, and lets
    // the records refer to each other as "sshconfig_set/1" within a single push.
    const changes = Object.entries(sets).map(([set, record]) => [
      set,
      [{ local_id: 1, ...record, ...place }],
    ]);
    const answer = Object.entries(await roads.REST(facade.api, Object.fromEntries(changes)));
    // The answer also has fields that are not lists of records, and these are skipped. The record
    // just created is recognised by having a local id.
    return Object.fromEntries(
      answer.flatMap(([set, records]) =>
        Array.isArray(records) ? [[set, records.find(({ local_id }) => local_id)?.id]] : [],
      ),
    );
  };
  const settings = { ssh_config: "sshconfig_set/1", telnet_config: "telnetconfig_set/1" };
  // These lie in the Team vault, where the viewer can read them but may not change what they do.
  const theirs = await create(owner, inTeam, {
    sshconfig_set: {},
    telnetconfig_set: {},
    snippetspackage_set: {},
    snippet_set: { package: "snippetspackage_set/1" },
    group_set: settings,
    sshkey_set: {},
  });
  // These lie in Notes. The host and the chain already use the viewer's own settings, so that rows
  // can try to turn existing records towards the team's settings as well.
  const own = await create(viewer, inNotes, {
    identity_set: {},
    sshconfig_set: {},
    host_set: { ssh_config: settings.ssh_config },
    hostchain_set: { ssh_config: settings.ssh_config, hosts_chain: ["host_set/1"] },
  });
  const [ssh_config, telnet_config] = [theirs.sshconfig_set, theirs.telnetconfig_set];
  const [identity, relay] = [own.identity_set, own.host_set];
  const chain = { ssh_config, hosts_chain: [relay] };
  // A host that refers to three of the team's records at once. `cut` is the same host as the owner
  // should get it: stored, but with each of the three references set to null.
  const astray = { group: theirs.group_set, ssh_config, telnet_config };
  const cut = { group: null, ssh_config: null, telnet_config: null };

  /** What the viewer pushes, where to, and what the owner then gets of it. */
  const rows: [what: string, set: keyof Changes, record: object, place: object, seen?: object][] = [
    ...Object.entries({ "their own vault": inNotes, "the team's": inTeam, "the personal one": {} }).flatMap(
      ([vault, place]): typeof rows => [
        [`a chain from ${vault}`, "hostchain_set", chain, place],
        [`a login from ${vault}`, "sharedsshconfigidentity_set", { ssh_config, identity }, place],
        [
          `a Telnet login from ${vault}`,
          "sharedtelnetconfigidentity_set",
          { telnet_config, identity },
          place,
        ],
        [
          `a snippet's target from ${vault}`,
          "hostsnippet_set",
          { snippet: theirs.snippet_set, host: relay },
          place,
        ],
        [`a key's certificate from ${vault}`, "sshcertificate_set", { ssh_key: theirs.sshkey_set }, place],
      ],
    ),
    ["a user's own login in a shared vault", "sshconfigidentity_set", { ssh_config, identity }, inNotes],
    ["the same for Telnet", "telnetconfigidentity_set", { telnet_config, identity }, inNotes],
    [
      "a chain that served other settings before",
      "hostchain_set",
      { id: own.hostchain_set, ...chain },
      inNotes,
    ],
    ["a host that would log in like the team's", "host_set", astray, inNotes, cut],
    ["one with other settings before", "host_set", { id: relay, ...astray }, inNotes, cut],
    ["a group in theirs", "group_set", { parent_group: theirs.group_set }, inNotes, { parent_group: null }],
    ["a snippet", "snippet_set", { package: theirs.snippetspackage_set }, inNotes, { package: null }],
  ];
  for (const [road, push] of Object.entries(roads)) {
    for (const [what, set, record, place, seen] of rows) {
      await t.test(`${road}: ${what}`, async () => {
        // Taken anew for each row, so the owner's next answer holds only what this push has
        // changed and no leftovers of earlier rows.
        const { now } = await api.getDataSync({});
        // An innocent tag for Notes goes along with every doubtful record. It must arrive even
        // when its neighbour is dropped, which the length of 1 checks below.
        const tag_set = [{ local_id: ++lastLocalId, content: "beside it", ...inNotes }];
        // A record that exists already is named by its id alone; a local id is given only to new
        // ones.
        const changed = {
          [set]: [{ ...("id" in record ? {} : { local_id: ++lastLocalId }), ...record, ...place }],
        };
        await push(viewer.facade.api, { ...changed, tag_set }, now);
        const answer = await api.getDataSync({ last_synced: now });
        assert.equal(answer.tag_set?.length, 1);
        // Where `seen` is missing the expected value is undefined, so the set itself must be
        // absent from the answer. Otherwise only the fields named in `seen` are compared, and
        // others may be there too.
        assert.partialDeepStrictEqual(answer[set], seen && [seen]);
      });
    }
  }

  await t.test("the viewer's own login for the team's settings is theirs alone", async () => {
    // The same link is dropped when it is pushed into Notes, as a row above shows. As a personal
    // record it is accepted, and the owner never hears of it.
    const link = { sshconfigidentity_set: { ssh_config, identity } };
    assert.ok((await create(viewer, {}, link)).sshconfigidentity_set);
    assert.equal((await api.getDataSync({})).sshconfigidentity_set, undefined);
  });

  await t.test("groups that move together stay together, in whatever order they come", async () => {
    const parent_group = theirs.group_set!;
    const id = await plant(owner, "inner", { parent_group, ...inTeam });
    // Neither group names a vault, so both become personal. The inner one comes first, while its
    // parent still lies in the Team vault, and must not lose the parent because of that.
    const answer = await roads.REST(api, { group_set: [{ id, parent_group }, { id: parent_group }] });
    const inner = answer.group_set!.find((group) => group.id === id)!;
    assert.deepEqual([inner.encrypted_with, inner.parent_group], [undefined, { id: parent_group }]);
  });
});

// Reading the stored record anew for each mention would keep the service from everybody else for many minutes.
test("a push that names a huge record over and over is answered", async (t) => {
  const { api } = (await Teammate.signUp(t, await startTestCloud(t), "eve")).facade;
  const content = "x".repeat(10_000_000);
  const answer = await roads.REST(api, { hostchain_set: [{ local_id: 1, content }] });
  const { id } = answer.hostchain_set![0]!;
  const often = <Entry>(entry: Entry): Entry[] => Array(20_000).fill(entry);
  // 20,000 mentions of a record of 10,000,000 characters would mean reading 200 billion characters
  // for each of the two lists. Both kinds are wrong on purpose: the id under another set, and the
  // move to a team vault although no team was started here.
  const misplaced = { tag_set: often({ id }), hostchain_set: often({ id, is_shared: true }) };
  assert.equal((await roads.REST(api, misplaced, answer.now)).hostchain_set![0]!.content, content);
  assert.equal(await statusOf(roads.REST(api, { hostchain_set: [{ id, hosts_chain: often(1) }] })), 400);
});

test("what changes an account respects its team", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const bob = await team.add("bob");
  const { api } = bob.facade;
  const shared = await plant(owner, "shared", { is_shared: true });
  const own = await plant(bob, "own");

  await t.test(
    "a recovery keeps the key pair, and reseals only personal records where they lie",
    async () => {
      await api.sendVerificationCode();
      // Takes the code of eight digits out of the mail. If the text has none, `exec` gives null
      // and the test stops here.
      const [security_token] = /\d{8}/.exec(service.readMails()[0]!.text)!;
      const { data } = await bob.facade.auth.getDataFromNewPassword(password, true);
      // Neither content may be stored: the first object is the team's, and the second is bob's own
      // but asks to be moved into the team.
      const objects = [
        { set_name: "group_set" as const, id: shared, content: "taken" },
        { set_name: "group_set" as const, id: own, content: "moved", is_shared: true },
      ];
      const body = { ...data, security_token, objects };
      const personal_keyset = { public_key: "", encrypted_private_key: "" };
      // The recovery that brings a new key pair is refused, and must not use up the code: the next
      // line sends the same `security_token` and succeeds.
      assert.equal(await statusOf(api.accountRecovery({ ...body, personal_keyset })), 400);
      // The recovery returns a new token, which `api` needs for the read below and for the next
      // subtest.
      api.updateApiToken((await api.accountRecovery(body)).token);
      assert.deepEqual(contentsOf(await api.getDataSync({})), ["own", "shared"]);
    },
  );

  await t.test("a team that requires a second factor syncs only with one", async () => {
    await owner.facade.api.modifyTeam({ two_factor_auth: true });
    const { id } = (await api.bulkAccount()).team!;
    // A function, so that the same four ways to get at the data are tried before and after bob
    // enables the second factor: reading, pushing over each road, and subscribing to the team's
    // channel.
    const attempts = () =>
      Promise.all(
        [
          api.getDataSync({}),
          roads.REST(api, {}),
          roads.socket(api, {}),
          api.getSubscriptionToken(`$teams:team_${id}`),
        ].map(statusOf),
      );
    assert.deepEqual(await attempts(), [403, 403, 403, 403]);
    const { secret } = await api.registerUserTotp();
    const { token } = await bob.facade.getSecurityToken(password);
    await api.enableTwoFactorAuth({ security_token: token, otp_token: codeAt(secret, Date.now()) });
    assert.deepEqual(await attempts(), [200, 200, 200, 200]);
  });
});

test("whoever joins or leaves misses no change, however far the clocks had run apart", async (t) => {
  const service = await startTestCloud(t);
  const { owner, grant } = await startTeam(t, service);
  const bob = await Teammate.signUp(t, service, "bob");
  // A hundred empty pushes move the account's time forward without creating anything, and the
  // `now` that follows is far ahead of accounts that have done little.
  const runAhead = async ({ facade }: Teammate) => {
    for (let count = 0; count < 100; count++) await roads.REST(facade.api, {});
    return (await facade.api.getDataSync({})).now;
  };
  const since = async (last_synced?: string) => contentsOf(await bob.facade.api.getDataSync({ last_synced }));
  // Bob is ahead of the owner when he joins. If the times were simply compared, the group that the
  // owner plants later could seem older than bob's last sync and be left out.
  const beforeJoining = await runAhead(bob);
  await owner.facade.api.inviteTeamMember({ email: bob.email, role: "Editor" });
  await followLatestLink(service, bob.email);
  await grant(bob);
  await plant(owner, "shared", { is_shared: true });
  assert.deepEqual(await since(beforeJoining), ["shared"]);
  // The other way round: the team is now ahead of bob. He syncs with the team's time after
  // leaving, and must still get his own new group, but no longer the shared one.
  const beforeLeaving = await runAhead(owner);
  await bob.facade.api.leaveTeam();
  await plant(bob, "own");
  assert.deepEqual(await since(beforeLeaving), ["own"]);
});

test("what others say of records that the service has lost counts only where they may edit these", async (t) => {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service);
  const [editor, viewer] = [await add("editor"), await add("viewer", "Member")];
  const { owner: stranger } = await startTeam(t, service, "stranger");
  const inTeam = { is_shared: true };
  const destroy = (group_set: number[]) => ({ delete_sets: { group_set } });
  const claim = (ids: number[]) => ({ group_set: ids.map((id) => ({ id, content: "mine" })) });
  // Counts up ids that the service has not given out itself, a new one for each row, so that every
  // row is about a record unknown to the service.
  let lastId = 100;
  const rows: [
    what: string,
    sender: Teammate,
    say: (ids: number[]) => Changes,
    place: object,
    kept: boolean,
  ][] = [
    ["a viewer deletes them", viewer, destroy, inTeam, true],
    ["a viewer takes them", viewer, claim, inTeam, true],
    ["a stranger deletes them", stranger, destroy, inTeam, true],
    ["a stranger deletes personal ones", stranger, destroy, {}, true],
    ["an editor deletes them", editor, destroy, inTeam, false],
  ];
  for (const [what, { facade }, say, place, isKept] of rows) {
    await t.test(what, async () => {
      const id = ++lastId;
      const lost = { last_synced: EPOCH, names_lost: true };
      // The sender speaks first, before the owner has sent the record back. The service must judge
      // the claim with nothing stored, and then decide whether the owner's copy still counts.
      await facade.api.sync({ ...say([id]), ...lost });
      await owner.facade.api.sync({ group_set: [{ id, content: what, ...place }], ...lost });
      const answer = await owner.facade.api.getDataSync({});
      // The content is the row's own title, so a record kept by an earlier row cannot be mistaken
      // for this one.
      assert.equal(contentsOf(answer).includes(what), isKept);
    });
  }
  // The viewer's claim is not lost either: the viewer still reads "mine", although the owner's
  // record of the same row was kept.
  const taken = await viewer.facade.api.getDataSync({});
  assert.ok(contentsOf(taken).includes("mine"));

  await t.test("an editor takes a viewer's personal one, which the service has not lost", async () => {
    const own = { local_id: 1, content: "own", edit: { mark: "own", age: 0 } };
    const { group_set } = await viewer.facade.api.sync({ group_set: [own], last_synced: EPOCH });
    const { id } = group_set!.find(({ local_id }) => local_id === 1)!;
    const claimed = { group_set: [{ id, content: "claimed", ...inTeam }] };
    // `names_lost` is no licence to take any id: this one is still stored and belongs to the
    // viewer, so the editor's claim must leave it alone.
    await editor.facade.api.sync({ ...claimed, last_synced: EPOCH, names_lost: true });
    const answer = await viewer.facade.api.getDataSync({});
    assert.equal(answer.group_set!.find((group) => group.id === id)?.content, "own");
  });
});
