import assert from "node:assert/strict";
import { cpSync } from "node:fs";
import { dirname } from "node:path";
import { type TestContext, test } from "node:test";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import { Identity } from "#shared/records/identity.ts";
import { LegacyHostChain } from "#shared/records/legacy-host-chain.ts";
import type { ProxyFields } from "#shared/records/proxy.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { WorkspaceTerminal } from "#shared/workspaces/workspace-terminal.ts";
import { LocalCryptoSystem } from "../../encryption/local-crypto-system.ts";
import { actAtRandom, drawNumbers, makeHost } from "../test-actions.ts";
import { TestCloud } from "../test-cloud.ts";
import {
  describeRecords,
  openStore,
  type StoreFolder,
  storeFolder,
  syncOptions,
  TEAM_VAULT,
  TestDevice,
} from "../test-device.ts";

const schemas = ["v3", "v5"] as const;
const SEEDS = Number(process.env.SEEDS ?? 10);

async function openDevices(t: TestContext, schema: (typeof schemas)[number]) {
  const cloud = new TestCloud(t);
  const options = syncOptions(schema);
  const [here, there] = [
    await TestDevice.open(t, "here", cloud, options),
    await TestDevice.open(t, "there", cloud, options),
  ];
  return { cloud, here, there };
}

/** What a user sees of hosts and groups. */
function show({ store }: TestDevice) {
  const hosts = store.getHosts().map((host) => {
    const { port, identity } = host.getMergedSshConfig();
    return [host.label, host.group?.label, host.is_shared, port, identity.password, host.tags.join()].join();
  });
  const groups = store
    .getGroups()
    .map(({ label, parentGroups }) => [label, ...parentGroups.map((each) => each.label)]);
  return { hosts: hosts.sort(), groups: groups.map(String).sort() };
}

/** Syncs until neither device has changes left; both must then hold the same records. */
async function settle(...devices: TestDevice[]): Promise<void> {
  for (let round = 0; round < 4; round++) for (const device of devices) await device.sync();
  const [first, ...others] = devices.map((device) => ({
    ...describeRecords(device.store),
    shown: show(device),
  }));
  for (const other of others) assert.deepEqual(other, first);
  for (const { store } of devices) {
    for (const collection of Object.values(store.collections)) {
      if ("hasUnsyncedEntities" in collection)
        assert.equal(collection.hasUnsyncedEntities(), false, collection.name);
    }
  }
}

const find = ({ store }: TestDevice, label: string) => store.getHosts().find((host) => host.label === label);

for (const schema of schemas) {
  test(`two devices exchange everything that belongs to a host, in schema ${schema}`, async (t) => {
    const { cloud, here, there } = await openDevices(t, schema);
    const group = new Group({
      label: "group",
      ssh_config: { port: 2200, env_variables: [{ name: "LANG", value: "C" }], proxy: { hostname: "proxy" } },
    });
    await here.store.setGroup(group);
    const jump = new Host({ label: "jump", address: "192.0.2.9" });
    await here.store.setHost(jump);
    const host = makeHost("host", group);
    host.ssh_config!.host_chain = new LegacyHostChain({ hosts_chain: [jump] });
    await here.store.setHost(host);
    const shared = new Host({
      ...TEAM_VAULT,
      credentials_mode: "credentials_sharing",
      label: "team host",
      telnet_config: { identity: { is_visible: false, username: "team", password: "secret of a team" } },
    });
    await here.store.setHost(shared);
    await here.store.setSnippet(
      new Snippet({ label: "snippet", script: "echo secret of a script", targetHosts: [host] }),
    );
    await settle(here, there);

    const received = find(there, "host")!;
    const settings = received.getMergedSshConfig();
    assert.deepEqual(
      [
        settings.port,
        settings.proxy?.hostname,
        settings.env_variables,
        settings.identity.password,
        received.tags,
      ],
      [2222, "proxy", [{ name: "LANG", value: "C" }], "secret of a host", ["eu"]],
    );
    assert.deepEqual(
      there.store.getConnectionPath(received).map(({ label }) => label),
      ["jump", "host"],
    );
    assert.equal(find(there, "team host")?.telnet_config?.identity?.password, "secret of a team");
    assert.equal(there.store.snippetsRepository.count(), 1);

    // A cleared port must not be restored from content that was received earlier.
    received.ssh_config!.port = null;
    await there.store.setHost(received);
    await settle(there, here);
    assert.equal(find(here, "host")!.getMergedSshConfig().port, 2200);
    // Encrypted text can hold four letters by chance, but no quote.
    assert.doesNotMatch(cloud.received.join(), /secret of|"root|192\.0\.2/);
  });

  test(`changes made while a response is in flight are kept, in schema ${schema}`, async (t) => {
    const { here, there } = await openDevices(t, schema);
    const [edited, deleted, stable] = [makeHost("edited"), makeHost("deleted"), makeHost("stable")];
    for (const host of [edited, deleted, stable]) await here.store.setHost(host);
    await here.sync({
      async meanwhile() {
        edited.label = "edited since";
        await here.store.setHost(edited);
        await here.store.deleteHosts([deleted]);
      },
    });
    assert.ok(find(here, "edited since") && !find(here, "deleted"));
    await settle(here, there);
    assert.deepEqual(
      there.store
        .getHosts()
        .map(({ label }) => label)
        .sort(),
      ["edited since", "stable"],
    );

    // The same for records that the cloud has known for long, and for changes that others have made meanwhile.
    const theirs = find(there, "stable")!;
    theirs.label = "changed there";
    await there.store.setHost(theirs);
    await there.sync();
    const ours = find(here, "stable")!;
    await here.sync({
      async meanwhile() {
        ours.address = "192.0.2.77";
        await here.store.setHost(ours);
      },
    });
    assert.equal(here.store.getHost(ours)?.address, "192.0.2.77");
    await settle(here, there);
    assert.equal(there.store.getHost(theirs)?.address, "192.0.2.77");
  });

  test(`a lost response neither duplicates new records nor revives deleted ones, in schema ${schema}`, async (t) => {
    const { here, there } = await openDevices(t, schema);
    const [kept, deleted] = [makeHost("kept", new Group({ label: "group" })), makeHost("deleted")];
    await here.store.setGroup(kept.group!);
    for (const host of [kept, deleted]) await here.store.setHost(host);
    await here.sync({ isAnswerLost: true });
    await there.sync();
    assert.equal(there.store.getHosts().length, 2);
    await here.restart();
    await here.store.deleteHosts([deleted]);
    await here.store.setHost(makeHost("later"));
    await settle(here, there);
    assert.deepEqual(
      there.store
        .getHosts()
        .map(({ label, group }) => [label, group?.label])
        .sort(),
      [
        ["kept", "group"],
        ["later", undefined],
      ],
    );
  });

  test(`a refused push loses no pending changes and brings no deleted record back, in schema ${schema}`, async (t) => {
    const { here, there } = await openDevices(t, schema);
    const group = new Group({ label: "group" });
    await here.store.setGroup(group);
    const jump = makeHost("jump");
    for (const host of [makeHost("old"), jump]) await here.store.setHost(host);
    await settle(here, there);
    await there.store.deleteGroup(there.store.getGroups()[0]!);
    await there.store.deleteHosts([find(there, "jump")!]);
    await there.sync();

    const deleted = makeHost("deleted before the answer came");
    await here.store.setHost(deleted);
    await here.sync({ isAnswerLost: true });
    const unsent = makeHost("deleted before it was sent");
    unsent.ssh_config!.host_chain = new LegacyHostChain({ hosts_chain: [jump] });
    await here.store.setHost(unsent);
    here.buildPush();
    await here.store.deleteHosts([deleted, unsent]);

    // This device still has the deleted group, so its push refers to a record that is gone.
    await here.store.setHost(makeHost("new", group));
    const old = find(here, "old")!;
    old.label = "old, renamed";
    await here.store.setHost(old);
    await settle(here, there);
    assert.deepEqual(
      there.store
        .getHosts()
        .map(({ label, group }) => [label, group])
        .sort(),
      [
        ["new", null],
        ["old, renamed", null],
      ],
    );
  });
}

test("a second edit of a known record, made while the first is being pushed, survives the answer", async (t) => {
  const { here, there } = await openDevices(t, "v5");
  await here.store.setHost(makeHost("host"));
  await here.sync();
  await here.store.setHost(find(here, "host")!.clone({ label: "first" }));
  await here.sync({ meanwhile: () => here.store.setHost(find(here, "first")!.clone({ label: "second" })) });
  await settle(here, there);
  assert.ok(find(there, "second"));
});

test("a restored copy of the data undoes nothing that was changed after it was made", async (t) => {
  const cloud = new TestCloud(t);
  const [folder, backup] = [storeFolder(t), storeFolder(t)];
  const cryptor = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());
  const open = async (place: StoreFolder) =>
    new TestDevice("here", await openStore(t, place, cryptor), cloud, syncOptions("v5"));
  const here = await open(folder);
  const there = await TestDevice.open(t, "there", cloud, syncOptions("v5"));
  await here.store.setHost(makeHost("old"));
  await settle(here, there);
  const edit = (label: string, changes: object) => here.store.setHost(find(here, label)!.clone(changes));
  await edit("old", { label: "edited before" });
  await here.store.setHost(makeHost("not sent yet"));
  here.store.database.connection.exec("PRAGMA wal_checkpoint(TRUNCATE)");
  cpSync(dirname(folder.databasePath), dirname(backup.databasePath), { recursive: true });

  const labels = ["edited before", "not sent yet"];
  for (const label of labels) await edit(label, { address: "edited after" });
  await here.sync();
  const restored = await open(backup);
  await settle(restored, there, here);
  assert.deepEqual(
    there.store.getHosts().map(({ label, address }) => [label, address]),
    labels.map((label) => [label, "edited after"]),
  );
});

test("what another device has deleted takes along what only this one keeps of it", async (t) => {
  const { here, there } = await openDevices(t, "v5");
  const { store } = here;
  await store.setGroup(
    new Group({ label: "cloud", cloud_config: { cloudType: "azure", tenant_id: "tenant" } }),
  );
  await store.setHost(makeHost("host"));
  const host = find(here, "host")!;
  await store.setHostLatestActivity(new HostLatestActivity({ host, latest_used_protocol: "ssh" }));
  const workspaceTerminals = [new WorkspaceTerminal({ host })];
  store.workspaceTemplatesRepository.save(new WorkspaceTemplate({ label: "work", workspaceTerminals }));
  await settle(here, there);
  const local = [
    store.hostLatestActivitiesRepository,
    store.workspaceTemplatesRepository,
    store.cloudConfigRepository,
  ];
  const count = () => local.map(({ length }) => length);
  assert.deepEqual(count(), [1, 1, 1]);

  await there.store.deleteHosts([find(there, "host")!]);
  await there.store.deleteGroup(there.store.getGroups()[0]!);
  await there.sync();
  await here.sync();
  assert.deepEqual(count(), [0, 0, 0]);
});

test("a record that was deleted before its maker heard of its creation stays deleted", async (t) => {
  const { here, there } = await openDevices(t, "v5");
  const group = new Group({ label: "group" });
  await here.store.setGroup(group);
  await here.store.setHost(makeHost("host", group));
  await here.sync({ isAnswerLost: true });
  await there.sync();
  await there.store.deleteGroup(there.store.getGroups()[0]!);
  await there.sync();
  await here.store.setHost(find(here, "host")!.clone({ label: "edited since", tags: ["new"] }));
  await here.store.setHost(makeHost("later", group));
  await settle(here, there);
  assert.deepEqual(show(there), {
    hosts: [["later", undefined, false, 2222, "secret of a host", "eu"].join()],
    groups: [],
  });
});

test("new records that a pull has duplicated are merged again, keeping the changes to both copies", async (t) => {
  const { here, there } = await openDevices(t, "v5");
  const group = new Group({ label: "group" });
  await here.store.setGroup(group);
  for (const label of ["changed", "deleted", "left"]) await here.store.setHost(makeHost(label, group));
  await here.sync({ isAnswerLost: true });
  here.pullAll();
  const [changed, deleted] = ["changed", "deleted"].map(
    (label) => here.store.getHosts().findLast((host) => host.label === label)!,
  );
  assert.equal(here.store.getHosts().length, 6);
  assert.notEqual(changed!.group?.local_id, group.local_id);
  await here.sync({
    async meanwhile() {
      await here.store.setHost(changed!.clone({ label: "changed since" }));
      await here.store.deleteHosts([deleted!]);
      await here.store.setHost(makeHost("later", changed!.group));
    },
  });
  // The user deleted one of the two copies.
  const expected = ["changed since", "deleted", "later", "left"];
  const { children_hosts } = here.store.getGroupTreeRecursively(group)!;
  assert.deepEqual(children_hosts.map(({ label }) => label).sort(), expected);
  await settle(here, there);
  assert.equal(there.store.getGroups().length, 1);
  assert.deepEqual(
    there.store
      .getHosts()
      .map(({ label }) => label)
      .sort(),
    expected,
  );
});

test("a proxy's new login outlasts an edit by a device without key sync, and whoever still has the former one", async (t) => {
  const { cloud, here, there } = await openDevices(t, "v5");
  const options = syncOptions("v5", { syncKeysAndIdentities: false });
  const apart = await TestDevice.open(t, "apart", cloud, options);
  const editProxy = async (device: TestDevice, changes: Partial<ProxyFields>) => {
    const host = find(device, "host")!.clone();
    Object.assign(host.ssh_config!.proxy!, changes);
    await device.store.setHost(host);
    await device.sync();
  };
  const loginAs = (username: string) => new Identity({ is_visible: false, username });
  const proxy = { hostname: "proxy", identity: loginAs("former") };
  await here.store.setHost(new Host({ label: "host", ssh_config: { proxy } }));
  for (const device of [here, there]) await device.sync();
  await editProxy(here, { identity: loginAs("new") });
  await apart.sync();
  await editProxy(apart, { hostname: "edited" });
  for (let round = 0; round < 2; round++) await there.sync();
  await settle(here, there);
  const { hostname, identity } = find(here, "host")!.ssh_config!.proxy!;
  assert.deepEqual([hostname, identity?.username], ["edited", "new"]);
});

test("a response that does not fit on the disk is treated as lost", async (t) => {
  const { here, there } = await openDevices(t, "v5");
  // Certificates come last in the response, after the rest has been written.
  const certificates = [{ certificate: "x".repeat(1_000_000) }];
  await there.store.setSshKey(new SshKey({ label: "key", certificates }));
  await there.sync();
  const [kept, deleted] = [makeHost("kept"), makeHost("deleted")];
  for (const host of [kept, deleted]) await here.store.setHost(host);
  const { connection } = here.store.database;
  const { page_count } = connection.prepare("PRAGMA page_count").get()!;
  const limitPages = (count: number) => connection.exec(`PRAGMA max_page_count = ${count}`);
  const fullDisk = here.sync({
    async meanwhile() {
      await here.store.deleteHosts([deleted]);
      limitPages(Number(page_count) + 50);
    },
  });
  await assert.rejects(fullDisk, /full/);
  limitPages(1_000_000);
  await settle(here, there);
  assert.deepEqual(
    there.store.getHosts().map(({ label }) => label),
    ["kept"],
  );
});

for (const schema of schemas) {
  test(`whatever two devices do and whichever responses are lost, they converge, in schema ${schema}`, async (t) => {
    for (let seed = 1; seed <= SEEDS; seed++) {
      await t.test(`seed ${seed}`, async (run) => {
        const draw = drawNumbers(seed);
        const { here, there } = await openDevices(run, schema);
        for (let step = 0; step < 40; step++) {
          const device = draw(2) ? here : there;
          if (draw(4) > 0) await actAtRandom(device.store, draw);
          else
            await device.sync({
              meanwhile: () => actAtRandom(device.store, draw),
              isAnswerLost: draw(4) === 0,
            });
          if (draw(8) === 0) await device.restart();
        }
        await settle(here, there);
      });
    }
  });
}
