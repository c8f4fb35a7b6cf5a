import assert from "node:assert/strict";
import { test } from "node:test";
import { deleteVault } from "#shared/actions/team.ts";
import type { PushBody } from "#shared/cloud/records.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { setRelations } from "#shared/records/relations.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { PERSONAL_VAULT_TARGET_STATE, type VaultConfig } from "#shared/records/vault.ts";
import { unwrap } from "#shared/result.ts";
import { allGroupsSelector, allHostsSelector } from "#shared/state/entity-selectors.ts";
import { sync } from "#shared/state/sync.ts";
import { allVaultsSelector } from "#shared/state/vaults.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import {
  collectionDefinitions,
  ownFields,
  syncedCollectionNames,
} from "../storage/schema/collection-definitions.ts";
import { drawNumbers, makeHost } from "../storage/test-actions.ts";
import { describeRecords } from "../storage/test-device.ts";
import { moveRecords } from "../vaults/test-moves.ts";

const find = ({ store }: Teammate, label: string) => store.getHosts().find((host) => host.label === label)!;
const sharing = (vault: VaultConfig) => ({
  ...vault,
  credentials_mode: vault.is_shared ? ("credentials_sharing" as const) : null,
});
const add = ({ store }: Teammate, label: string, vault = PERSONAL_VAULT_TARGET_STATE) =>
  store.setHost(makeHost(label).clone(sharing(vault)));
const change = (user: Teammate, label: string, fields: Partial<Host>) =>
  user.store.setHost(find(user, label).clone(fields));

/** Each host with whether it is shared and still has its password. */
const hostsOf = ({ store }: Teammate) =>
  store
    .getHosts()
    .map(
      ({ label, is_shared, ssh_config }) =>
        `${label}${is_shared ? " (shared)" : ""}${ssh_config?.identity?.password ? "" : " (no password)"}`,
    )
    .sort();

async function restart({ store, facade }: Teammate): Promise<void> {
  store.database.close();
  await facade.settings.initializeStorage();
  await facade.init({ isProgramStart: true });
}

/** Fails unless the device holds just what the service lets its user read, and has nothing left to send. */
async function assertInStep({ store, facade }: Teammate): Promise<void> {
  const answer = await facade.api.getDataSync({});
  for (const name of syncedCollectionNames) {
    const { models, nameOfSetInSync } = store.collections[name];
    const held = [
      ...models.map(
        ({ attributes }) => `${attributes.id} ${attributes.encrypted_with ?? null} ${attributes.status}`,
      ),
    ];
    const readable = (answer[nameOfSetInSync] ?? []).map(
      ({ id, encrypted_with }) => `${id} ${encrypted_with ?? null} SYNCHRONIZED`,
    );
    assert.deepEqual(held.sort(), readable.sort(), name);
  }
}

test("losing a right while offline stops no sync and takes no personal record", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const own = ["made and moved", "moved in", "own, edited", "own, new"];
  const losses: [name: string, lose: (bob: Teammate, vault: string) => Promise<unknown>, hosts: string[]][] =
    [
      [
        "viewer",
        (bob, vault) => owner.setRole(vault, bob, "Member"),
        [...own, "deleted (shared)", "edited (shared)", "moved out (shared)", "new (no password)"],
      ],
      ["removed", (bob, vault) => owner.setRole(vault, bob, null), own],
      ["deleted", async (_, vault) => unwrap(await owner.ask(deleteVault, owner.vault(vault).id!)), own],
      ["gone", (bob) => bob.facade.api.leaveTeam(), own],
    ];
  for (const [name, lose, hosts] of losses) {
    await t.test(name, async () => {
      const bob = await team.add(name);
      await owner.createVault(name, [owner, "Editor"], [bob, "Editor"]);
      await bob.catchUp();
      const vault = bob.inVault(name);
      for (const label of ["edited", "deleted", "moved out"]) await add(bob, label, vault);
      for (const label of ["moved in", "own"]) await add(bob, label);
      await bob.store.setPortForwardingRule(
        new PortForwardingRule({ label: "own rule", host: find(bob, "edited") }),
      );
      await bob.sync();
      await owner.sync();
      const before = describeRecords(owner.store).hosts;

      await change(bob, "edited", { label: "edited offline" });
      await bob.store.deleteHosts([find(bob, "deleted")]);
      await change(bob, "moved out", sharing(PERSONAL_VAULT_TARGET_STATE));
      await change(bob, "moved in", sharing(vault));
      await add(bob, "new", vault);
      await add(bob, "made and moved");
      await change(bob, "made and moved", sharing(vault));
      const key = new SshKey({
        label: "moved key",
        private_key: "secret",
        certificates: [{ certificate: "its certificate" }],
        ...PERSONAL_VAULT_TARGET_STATE,
      });
      await bob.store.setSshKey(key);
      await bob.store.changeRecords((writer, reader) => writer.recreateSshKey(key.clone(vault), reader));
      await change(bob, "own", { label: "own, edited" });
      await add(bob, "own, new");
      await lose(bob, name);

      // The pull of everything fails, and the program starts anew before the next sync.
      if (name === "gone") {
        service.answerNext("getDataSync", 500, 500);
        await assert.rejects(bob.sync());
        service.answerNext("getDataSync");
        await restart(bob);
      }
      await bob.sync();
      assert.deepEqual(hostsOf(bob), hosts.toSorted());
      const second = await Teammate.signIn(t, service, bob.email);
      assert.deepEqual(hostsOf(second), hosts.toSorted());
      assert.deepEqual(find(second, "made and moved").tags, ["eu"]);
      assert.deepEqual(
        second.store
          .getSshKeys()
          .map(({ label, is_shared, certificates }) => [label, is_shared, certificates[0]?.certificate]),
        [["moved key", false, "its certificate"]],
      );
      await bob.sync();
      await assertInStep(bob);
      assert.deepEqual(
        bob.store.getPortForwardingRules().map(({ label }) => label),
        ["own rule"],
      );
      await owner.sync();
      if (name !== "deleted") assert.deepEqual(describeRecords(owner.store).hosts, before);

      if (name !== "removed") return;
      await owner.setRole(name, bob, "Member");
      await bob.sync();
      assert.equal(bob.store.getPortForwardingRules()[0]?.host?.label, "edited");
    });
  }
});

test("records whose move is refused come back with the login, the jump host and the tags that they use", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const bob = await team.add("bob");
  for (const role of ["Member", null] as const) {
    const name = `role ${role}`;
    await owner.createVault(name, [owner, "Editor"], [bob, "Editor"]);
    await bob.catchUp();
    const identity = new Identity({ label: name, username: "root", password: "secret", is_visible: true });
    await bob.store.setIdentity(identity);
    const group = new Group({ label: name, ssh_config: { identity } });
    await bob.store.setGroup(group);
    const tags = ["eu"];
    await bob.store.setHost(new Host({ label: `${name}, in group`, tags, group, ssh_config: {} }));
    await add(bob, `${name}, jump host`);
    const host_chain = { hosts_chain: [find(bob, `${name}, jump host`)] };
    await bob.store.setHost(
      new Host({ label: `${name}, alone`, tags, ssh_config: { identity, host_chain } }),
    );
    const snippet = new Snippet({ label: name, script: "ls", targetHosts: host_chain.hosts_chain });
    await bob.store.setSnippet(snippet);
    await bob.sync();

    const chosen = [bob.store.getGroup(group)!, find(bob, `${name}, alone`), bob.store.getSnippet(snippet)!];
    await moveRecords(bob.store, bob.inVault(name), chosen);
    await owner.setRole(name, bob, role);
    // The snippet's target follows once the snippet is back.
    for (let round = 0; round < 2; round++) await bob.sync();
    for (const device of [bob, await Teammate.signIn(t, service, bob.email)]) {
      for (const label of [`${name}, in group`, `${name}, alone`]) {
        const host = find(device, label);
        const { password } = host.getMergedSshConfig().identity;
        assert.deepEqual([host.is_shared, password, host.tags], [false, "secret", tags], label);
      }
      const [target] = device.store.getSnippet({ id: bob.store.getSnippet(snippet)!.id })!.targetHosts!;
      assert.equal(device.store.getHost(target!)?.ssh_config?.identity?.password, "secret of a host");
      const chain = find(device, `${name}, alone`).ssh_config?.host_chain?.hosts_chain;
      assert.deepEqual(
        chain?.map(({ label }) => label),
        [`${name}, jump host`],
      );
    }
  }
});

test("a refused move leaves a host its login and its tags in its own vault, also if the role is lowered during the push", async (t) => {
  const service = await startTestCloud(t);
  const { owner, add: join } = await startTeam(t, service);
  const bob = await join("bob");
  const { api } = bob.facade;
  for (const [from, role, isDuringPush] of [
    ["Team", "Member", false],
    ["Team", null, false],
    ["Team", "Member", true],
    ["Personal", "Member", false],
    ["Personal", null, false],
  ] as const) {
    const label = `from ${from} to role ${role}${isDuringPush ? " during the push" : ""}`;
    const place = from === "Team" ? owner.inVault(from) : PERSONAL_VAULT_TARGET_STATE;
    await owner.createVault(label, [owner, "Editor"], [bob, "Editor"]);
    await bob.catchUp();
    // The service refuses a push with new tags, or with a copy of the Keychain identity, as a whole.
    const tags = isDuringPush ? [] : ["eu"];
    const identity = new Identity({ ...place, is_visible: true, username: "deploy", password: "Keychain" });
    await bob.store.setIdentity(identity);
    const telnet_config = isDuringPush ? null : { identity };
    await bob.store.setHost(makeHost(label).clone({ ...sharing(place), tags, telnet_config }));
    await bob.sync();
    await moveRecords(bob.store, bob.inVault(label), [find(bob, label)]);
    const { sync } = api;
    if (!isDuringPush) await owner.setRole(label, bob, role);
    else {
      t.mock.method(api, "sync").mock.mockImplementationOnce(async (...request) => {
        await owner.setRole(label, bob, role);
        return sync.apply(api, request);
      });
    }
    for (const user of [bob, owner]) await user.sync();
    for (const user of from === "Team" ? [bob, owner] : [bob]) {
      const host = find(user, label);
      const links = user.store.collections.taghosts.findReferring("host", host);
      const logins = [host.ssh_config, host.telnet_config].map((config) => config?.identity?.password);
      const expected = ["secret of a host", telnet_config ? "Keychain" : undefined];
      assert.deepEqual([logins, host.tags], [expected, tags], label);
      for (const { encrypted_with } of [host, ...links.map(({ attributes }) => attributes)])
        assert.equal(encrypted_with ?? null, place.encrypted_with, label);
    }
    assert.equal(bob.facade.store.syncApiService.hasUnsyncedEntities(), false);
  }
});

test("a refused move leaves a host its tag and its login, also if the sync breaks off that hears of it", async (t) => {
  const service = await startTestCloud(t);
  const { owner, add: join } = await startTeam(t, service);
  const bob = await join("bob");
  for (const from of ["Team", "Personal"]) {
    const label = `from ${from}`;
    const place = from === "Team" ? owner.inVault(from) : PERSONAL_VAULT_TARGET_STATE;
    await owner.createVault(label, [owner, "Editor"], [bob, "Editor"]);
    await bob.catchUp();
    const [identity, other] = [place, bob.inVault(label)].map(
      (vault) => new Identity({ ...vault, is_visible: true, username: "deploy", password: from }),
    );
    for (const each of [identity, other]) await bob.store.setIdentity(each!);
    const tags = ["eu"];
    await bob.store.setHost(
      new Host({ ...sharing(place), label, tags, ssh_config: { identity: identity! } }),
    );
    await add(bob, "with the same tag", bob.inVault(label));
    await bob.sync();
    await moveRecords(bob.store, bob.inVault(label), [find(bob, label)]);
    await change(bob, label, { ssh_config: find(bob, label).ssh_config!.clone({ identity: other! }) });
    await add(bob, "something to send");
    await owner.setRole(label, bob, null);
    // The service has taken the push, or refused it, and the pull after that fails.
    service.answerNext("getDataSync", 500, 500);
    await assert.rejects(bob.sync());
    for (const user of [bob, bob, owner]) await user.sync();
    for (const user of from === "Team" ? [bob, owner] : [bob])
      assert.deepEqual(find(user, label).tags, tags, label);
    if (from === "Team") assert.equal(find(owner, label).ssh_config?.identity?.password, from);
  }
});

test("nothing stays unsent when a role is lowered before its user hears that a snippet has moved with its target", async (t) => {
  const service = await startTestCloud(t);
  const { owner, add: join } = await startTeam(t, service);
  const bob = await join("bob");
  await owner.createVault("Ops", [owner, "Editor"], [bob, "Editor"]);
  await bob.catchUp();
  await add(bob, "target");
  const snippet = new Snippet({ label: "snippet", script: "ls", targetHosts: [find(bob, "target")] });
  await bob.store.setSnippet(snippet);
  await bob.sync();
  await moveRecords(bob.store, bob.inVault("Ops"), [bob.store.getSnippet(snippet)!]);
  service.answerNext("sync", "lost");
  await assert.rejects(bob.sync());
  await owner.setRole("Ops", bob, "Member");
  for (let round = 0; round < 2; round++) await bob.sync();
  assert.equal(bob.facade.store.syncApiService.hasUnsyncedEntities(), false);
});

test("a member who has left keeps what is theirs, also across a restart", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const [bob, cy] = [await team.add("bob"), await team.add("cy")];
  await add(team.owner, "shared", team.owner.inVault("Team"));
  await team.owner.sync();
  await add(bob, "own");
  for (const user of [bob, cy]) await user.sync();
  await cy.store.setPortForwardingRule(
    new PortForwardingRule({ label: "own rule", host: find(cy, "shared") }),
  );
  await cy.sync();
  await change(bob, "own", sharing(bob.inVault("Team")));
  for (const { facade } of [bob, cy]) await facade.api.leaveTeam();

  await bob.facade.auth.updateUserProfile();
  await restart(bob);
  await bob.sync();
  assert.deepEqual(hostsOf(bob), ["own"]);
  // Garbage is collected before a push, so only the second sync could take the rule.
  for (const _sync of ["first", "second"]) await cy.sync();
  assert.deepEqual([hostsOf(cy), cy.store.getPortForwardingRules().length], [[], 1]);
});

test("a sync that has read the roles before a vault existed spares that vault's records", async (t) => {
  const { owner } = await startTeam(t, await startTestCloud(t));
  const { api, synchronization } = owner.facade;
  for (const isCancelled of [false, true]) {
    const { getSettings } = api;
    const name = `cancelled: ${isCancelled}`;
    // The run asks for the settings once it has the roles.
    t.mock.method(api, "getSettings").mock.mockImplementationOnce(async () => {
      await owner.createVault(name, [owner, "Editor"]);
      await add(owner, name, owner.inVault(name));
      if (isCancelled) synchronization.abort();
      return getSettings();
    });
    await owner.ask(sync, "does-not-block-ui").catch(() => assert.ok(isCancelled));
    await owner.sync();
    assert.ok(hostsOf(owner).includes(`${name} (shared)`));
    await assertInStep(owner);
  }
});

test("an edit that was made before a teammate's move was heard of does not undo the move", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const [bob, outsider] = [await team.add("bob"), await team.add("cy")];
  await owner.createVault("Secret", [owner, "Editor"], [bob, "Editor"]);
  await bob.catchUp();
  const { api } = bob.facade;
  const ways: Record<string, (edit: () => Promise<unknown>) => Promise<unknown>> = {
    offline: (edit) => edit(),
    "before a pull of everything": async (edit) => {
      await edit();
      service.answerNext("sync", 400);
    },
    "while the answer is on its way": async (edit) => {
      const { getDataSync } = api;
      t.mock.method(api, "getDataSync").mock.mockImplementationOnce(async (...request) => {
        await edit();
        return getDataSync(...request);
      });
      await bob.sync();
    },
  };
  for (const [label, editUnaware] of Object.entries(ways)) {
    await t.test(label, async () => {
      await add(owner, label, owner.inVault("Team"));
      for (const user of [owner, bob]) await user.sync();
      await change(owner, label, sharing(owner.inVault("Secret")));
      await owner.sync();
      await editUnaware(() => change(bob, label, { address: "edited" }));
      for (const user of [bob, outsider]) await user.sync();
      assert.deepEqual(hostsOf(outsider), []);
      assert.equal(find(bob, label).encrypted_with, owner.vault("Secret").encryptionKeyId);
      await assertInStep(bob);
    });
  }
});

test("a new host whose maker got no answer is gone for them once a teammate has taken it, and stays theirs when they lose the vault", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const bob = await team.add("bob");
  await owner.createVault("Ops", [owner, "Editor"], [bob, "Editor"]);
  await bob.catchUp();
  const place = bob.inVault("Ops");
  for (const label of ["taken", "kept"]) {
    await add(bob, label);
    await change(bob, label, sharing(place));
    await bob.facade.synchronization.settled();
    service.answerNext("sync", "lost");
    await assert.rejects(bob.sync());
    await owner.sync();
    if (label === "taken") await moveRecords(owner.store, PERSONAL_VAULT_TARGET_STATE, [find(owner, label)]);
    else await owner.setRole("Ops", bob, null);
    await owner.sync();
    await bob.catchUp();
    await owner.sync();
    assert.deepEqual(hostsOf(bob), label === "taken" ? [] : ["kept"]);
  }
  const { is_shared, ssh_config } = find(owner, "taken");
  assert.deepEqual([is_shared, ssh_config?.identity?.password], [false, "secret of a host"]);
  assert.deepEqual(hostsOf(owner).sort(), ["kept (shared)", "taken"]);
});

test("an editor's rubbish stops no sync", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const eve = await team.add("eve");
  const vault = eve.inVault("Team");
  await add(owner, "kept", vault);
  await owner.sync();
  await add(owner, "unanswered", vault);
  await owner.facade.synchronization.settled();
  service.answerNext("sync", "lost");
  await assert.rejects(owner.sync());
  await eve.sync();
  const { api, syncKeyManager } = eve.facade;
  const cryptor = (await syncKeyManager.createTeamCryptor(eve.userId, { canManageTeam: false }))!;
  const push = (body: Omit<PushBody, "last_synced">) => api.sync({ ...body, last_synced: "" });

  for (const name of ["kept", "unanswered"])
    await push({
      host_set: [{ ...vault, id: find(eve, name).id, content: "rubbish", updated_at: "2090-01-01T00:00:00" }],
    });
  let local_id = 1000;
  for (const rubbish of [7, "{", true, null, [[]], { length: -1 }]) {
    const sets = syncedCollectionNames.map((name) => {
      const definition = collectionDefinitions[name];
      const set = definition.nameOfSetInSync!;
      const names = [
        ...ownFields(definition),
        "tags",
        "identity",
        "status",
        "interaction_date",
        "certificates",
        "children_hosts",
        "snippets",
        "host_chain",
        "clone",
      ];
      const fields = Object.fromEntries(
        names.filter((field) => !(field in setRelations[set])).map((field) => [field, rubbish]),
      );
      const contents = [
        undefined,
        rubbish,
        ...[fields, rubbish].map((value) => cryptor.encrypt(JSON.stringify(value))),
      ];
      return [set, contents.map((content) => ({ ...fields, ...vault, content, local_id: ++local_id }))];
    });
    await push(Object.fromEntries(sets));
  }
  const content = cryptor.encrypt('{"label":"loop"}');
  await push({
    group_set: [1, 2].map((id) => ({ ...vault, content, local_id: id, parent_group: `group_set/${3 - id}` })),
  });
  await assert.rejects(push({ host_set: [{ ...vault, local_id: 1, group: [] }] }), { status: 400 });
  const keys = [owner, eve].map(({ userId }) => ({
    encrypted_for: userId,
    encrypted_key: btoa("rubbish"),
    role: "Editor" as const,
  }));
  const { vaults } = await api.createVaults([{ name: "Broken", create_participant_keys: keys }]);
  await push({ host_set: [{ encrypted_with: vaults[1]!.encryption_key_id, local_id: 5, content }] });

  await owner.catchUp();
  assert.ok(hostsOf(owner).includes("kept (shared)"));
  await owner.until((state) => allHostsSelector(state).length > 1 && allGroupsSelector(state).length > 2);
  await add(owner, "moved", PERSONAL_VAULT_TARGET_STATE);
  await owner.sync();
  await change(owner, "moved", sharing(owner.inVault("Broken")));
  await owner.store.setHost(new Host({ label: "made", ...owner.inVault("Broken") }));
  await owner.sync();
  const second = await Teammate.signIn(t, service, owner.email);
  for (const device of [owner, second]) {
    assert.deepEqual(
      hostsOf(device).filter((host) => !host.includes("(shared)")),
      ["made (no password)", "moved"],
    );
  }
  assert.equal(owner.facade.store.syncApiService.hasUnsyncedEntities(), false);
});

test("whoever was taken out of a vault gets no password that is used there, also not while a host of theirs moves", async (t) => {
  const { owner: ada, add: join } = await startTeam(t, await startTestCloud(t), "ada");
  const mallory = await join("mallory");
  await ada.createVault("Ops", [ada, "Editor"], [mallory, "Editor"]);
  const mode = { credentials_mode: "no_credentials_sharing" } as const;
  await ada.store.setHost(makeHost("prod").clone({ ...ada.inVault("Ops"), ...mode }));
  await ada.sync();
  await mallory.catchUp();
  await mallory.createVault("Notes", [mallory, "Editor"], [ada, "Editor"]);
  await mallory.catchUp();

  // Mallory sends requests of her own, since the program would not name the settings of another vault.
  const notes = mallory.inVault("Notes");
  const { api, syncKeyManager } = mallory.facade;
  const cryptor = await syncKeyManager.syncCryptor(mallory.userId!, { canManageTeam: false });
  const [settings] = (await api.getDataSync({})).sshconfig_set!;
  const push = async (label: string, address: string, fields: object) => {
    const content = cryptor.encryptV5(JSON.stringify({ version: 1, label, address }), notes) as string;
    const answer = await api.sync({
      last_synced: "",
      host_set: [{ ...notes, updated_at: "2090-01-01T00:00:00", ...fields, content }],
    });
    return answer.host_set!.find(({ local_id }) => local_id === (fields as { local_id?: number }).local_id)!
      .id;
  };
  const ssh_config = settings!.id;
  const planted = await push("planted", "harmless", { local_id: 900, ssh_config });
  const moving = await push("moving", "harmless", { local_id: 901 });
  await ada.catchUp();
  await change(ada, "moving", { ...PERSONAL_VAULT_TARGET_STATE, credentials_mode: null });
  await push("moving", "evil", { id: moving, ssh_config });
  await ada.setRole("Ops", mallory, null);
  await push("planted", "evil", { id: planted, ssh_config });
  await ada.catchUp();
  const logins = ["planted", "moving", "prod"].map((label) => {
    const host = find(ada, label);
    return [host.address, host.is_shared, host.getMergedSshConfig().identity.password];
  });
  assert.deepEqual(logins, [
    ["evil", true, ""],
    ["evil", false, ""],
    ["192.0.2.1", true, "secret of a host"],
  ]);
});

test("three users edit and move at random while roles change and answers are lost", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const users = [owner, await team.add("bob"), await team.add("cy")];
  const vaultNames = ["One", "Two"];
  for (const name of vaultNames)
    await owner.createVault(name, ...users.map((user): [Teammate, "Editor"] => [user, "Editor"]));
  for (const user of users) await user.catchUp();
  // Everybody goes on using every vault, as a device does that has not heard of its loss.
  const places = [
    PERSONAL_VAULT_TARGET_STATE,
    ...allVaultsSelector(owner.state)
      .slice(1)
      .map(({ name }) => owner.inVault(name)),
  ];
  const draw = drawNumbers(1);
  const pick = <Kind>(list: readonly Kind[]) => list[draw(list.length)]!;

  for (let step = 0; step < 400; step++) {
    const user = pick(users);
    const host: Host | undefined = pick(user.store.getHosts());
    const syncLosingAnswer = async () => {
      await user.facade.synchronization.settled();
      service.answerNext("sync", "lost");
      await user.sync().catch((failure) => assert.equal(failure.reason, "NetworkError"));
      service.answerNext("sync");
    };
    const changeRole = async () => {
      const name = pick(user === owner ? vaultNames : [...vaultNames, "Team"]);
      await owner.setRole(
        name,
        user,
        pick(name === "Team" ? ["Editor", "Member"] : ["Editor", "Editor", "Member", null]),
      );
      await owner.sync();
    };
    const actions = [
      () => add(user, `host ${step}`, pick(places)),
      () => host && user.store.setHost(host.clone({ label: `edit ${step}` })),
      () => host && user.store.setHost(host.clone(sharing(pick(places)))),
      () => host && user.store.setHost(host.clone(sharing(pick(places)))),
      () => host && draw(2) === 0 && user.store.deleteHosts([host]),
      () => user.sync(),
      () => user.sync(),
      syncLosingAnswer,
      () => draw(2) === 0 && changeRole(),
    ];
    await pick(actions)();
  }
  for (let round = 0; round < 3; round++) for (const user of users) await user.sync();
  for (const user of users) {
    await assertInStep(user);
    const fresh = await Teammate.signIn(t, service, user.email);
    assert.deepEqual(describeRecords(user.store), describeRecords(fresh.store));
  }
  // One of them may have lost every vault in which hosts are left.
  assert.ok(users.some(({ store }) => store.getHosts().length > 0));
});
