import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { crashReporting } from "#shared/logger/logger.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import { CryptoError, orRaise } from "../../encryption/crypto-error.ts";
import { SyncApiService } from "../../sync/sync-api-service.ts";
import { TestCloud } from "../test-cloud.ts";
import { syncOptions, TEAM_VAULT, TestDevice } from "../test-device.ts";
import type { ReceivedRecord } from "../wire/received-record.ts";
import type { SyncCollection } from "./sync-collection.ts";

const options = syncOptions("v5");
const personal: VaultConfig = { is_shared: false, encrypted_with: null };
const sealV5 = (content: object, vault = personal) =>
  options.cryptor.encryptV5(JSON.stringify(content), vault) as string;

async function open(t: TestContext, changes = {}) {
  const device = await TestDevice.open(t, "here", new TestCloud(t), syncOptions("v5", changes));
  const { store } = device;
  const receive = (collection: SyncCollection, ...records: ReceivedRecord[]) => {
    const data = records.map((record) => orRaise(collection.decryptDataFromBackend(record, options)));
    collection.saveSyncData({ data }, store.collections, device.options.syncKeysAndIdentities);
  };
  return { device, store, collections: store.collections, receive };
}

const statusesOf = (collection: SyncCollection) =>
  Object.fromEntries(
    [...collection.models].map(({ attributes }) => [attributes.id ?? "new", attributes.status]),
  );

test("unknown fields that other clients wrote into a record are sent back with it", async (t) => {
  const { device, store, collections, receive } = await open(t);
  const content = sealV5({ version: 4, label: "host", address: "192.0.2.1", theirs: [1], port: "no port" });
  receive(collections.hosts, { id: 1, content, hardware: "unknown" });
  await store.setHost(store.getHosts()[0]!.clone({ label: "renamed" }));
  const [pushed] = device.buildPush()!.body.host_set!;
  const opened = JSON.parse(orRaise(options.cryptor.decryptV5(pushed!.content as string, personal)));
  assert.deepEqual([opened.version, opened.theirs, opened.label], [4, [1], "renamed"]);
  assert.ok(!("label" in pushed!) && !("local_id" in pushed!) && !("status" in pushed!));
});

test("a field that both have changed keeps the later edit, by what its device can tell of the time", async (t) => {
  const { store, collections } = await open(t);
  const { hosts } = collections;
  const receive = (edit_mark: string, edited_at: number, content: object) => {
    const record = { id: 1, edit_mark, edited_at, content: sealV5(content) };
    const data = [orRaise(hosts.decryptDataFromBackend(record, options))];
    hosts.saveSyncData({ data, clockLead: 0 }, collections, true);
    return store.getHosts()[0]!.label;
  };
  const [before, after] = [-60_000, 60_000];
  for (const [since, edit, expected] of [
    [after, { mark: "theirs", ages: { label: 120_000, others: 0 } }, "ours"],
    [after, { mark: "theirs", ages: { address: 0, others: 120_000 } }, "ours"],
    [after, { mark: "theirs", ages: { label: 0, others: 120_000 } }, "theirs"],
    [after, undefined, "theirs"],
    // A device that knows no such ages has sent back those of an earlier edit.
    [after, { mark: "earlier", ages: { label: 120_000 } }, "theirs"],
    // Nobody can claim to have changed a field after the last edit that the service has seen.
    [before, { mark: "theirs", ages: { label: -120_000 } }, "ours"],
    [before, { mark: "theirs", ages: { label: "never", others: null } }, "ours"],
    [before, { mark: "theirs", ages: null }, "ours"],
  ] as const) {
    const time = Date.now();
    receive("first", time - 3_600_000, { label: "old" });
    await store.setHost(store.getHosts()[0]!.clone({ label: "ours" }));
    assert.equal(receive("theirs", time + since, { label: "theirs", edit }), expected);
    hosts.clearData();
  }
});

test("settings that the service has written in clear are not taken", async (t) => {
  const { collections } = await open(t);
  const planted = { id: 1, mosh_server_command: "touch planted", agent_forwarding: true, port: 23 };
  const cases = [
    ["v5", { content: sealV5({}) }, [undefined, undefined, undefined]],
    ["v3", { content: sealV5({ port: 22, agent_forwarding: false }) }, [undefined, false, 22]],
    // An interrupted migration leaves records without content.
    ["v5", {}, [undefined, undefined, 23]],
    ["v3", {}, ["touch planted", true, 23]],
  ] as const;
  for (const [schema, sealed, expected] of cases) {
    const record = { ...planted, ...sealed };
    const opened = orRaise(collections.ssh_configs.decryptDataFromBackend(record, syncOptions(schema)));
    assert.deepEqual([opened.mosh_server_command, opened.agent_forwarding, opened.port], expected);
  }
});

test("a locally changed record keeps its references to records that have not arrived yet", async (t) => {
  const { device, store, collections, receive } = await open(t);
  receive(collections.hosts, { id: 1, content: sealV5({ address: "old" }), group: { id: 50 } });
  receive(collections.host_chains, { id: 9, hosts_chain: [{ id: 99 }, { id: 1 }] });
  await store.setHost(store.getHosts()[0]!.clone({ address: "new" }));
  collections.host_chains.markAsUpdateFailed({ vaultKeyIds: new Set() });
  const { host_set, hostchain_set } = device.buildPush()!.body;
  assert.deepEqual([host_set![0]!.group, hostchain_set![0]!.hosts_chain], [50, [99, 1]]);
  receive(collections.groups, { id: 50 });
  assert.equal(store.getHosts()[0]?.group?.id, 50);
});

test("a value that cannot be decrypted keeps the stored one, and a missing key rejects the whole response", async (t) => {
  const { store, collections, receive } = await open(t);
  const sealV3 = (text: string) => options.cryptor.encryptV3(text, personal) as string;
  receive(collections.hosts, { id: 1, label: sealV3("label"), address: sealV3("address") });
  t.after(crashReporting.start(() => {}));
  receive(collections.hosts, { id: 1, label: "AwAAAA==", address: sealV3("new address"), ip_version: 6 });
  const [host] = store.getHosts();
  assert.deepEqual([host?.label, host?.address, host?.ip_version], ["label", "new address", "AUTO"]);

  const unknownVault = { is_shared: true, encrypted_with: 99 };
  const failures: ReceivedRecord[] = [
    { id: 2, label: sealV3("label"), ...unknownVault },
    { id: 2, content: sealV5({ label: "label" }), ...unknownVault },
    { id: 2, content: sealV5([]) },
    { id: 2, content: "AwAAAA==" },
  ];
  for (const record of failures) {
    const failure = collections.hosts.decryptDataFromBackend(record, options);
    assert.ok(CryptoError.is(failure) && failure.errorContext?.[0]?.id === 2);
  }
});

test("a record's vault is determined by its key, whatever its other fields say", async (t) => {
  const { store, collections, receive } = await open(t);
  receive(collections.groups, {
    id: 1,
    encrypted_with: 7,
    credentials_mode: "credentials_sharing",
    content: sealV5({}, TEAM_VAULT),
  });
  assert.equal(store.getGroups()[0]?.is_shared, true);
  // A response without a credentials mode keeps the stored one; a personal record has none.
  receive(collections.groups, { id: 1, encrypted_with: 7, content: sealV5({}, TEAM_VAULT) });
  assert.equal(store.getGroups()[0]?.credentials_mode, "credentials_sharing");
  await store.setGroup(new Group({ ...TEAM_VAULT, label: "own" }));
  for (const schema of ["v3", "v5"] as const) {
    const push = orRaise(collections.groups.buildPushData(syncOptions(schema), collections));
    const [pushed] = push.updatedEntities;
    assert.deepEqual([pushed?.encrypted_with, "is_shared" in pushed!], [7, false]);
  }
  receive(collections.groups, { id: 1, ...personal, credentials_mode: "multikey", content: sealV5({}) });
  assert.equal(store.getGroups()[0]?.credentials_mode, null);
});

test("personal keys and identities stay on the device while key sync is off", async (t) => {
  const { device, store, collections, receive } = await open(t, { syncKeysAndIdentities: false });
  await store.setSshKey(new SshKey({ private_key: "own", certificates: [{ certificate: "own" }] }));
  await store.setSshKey(new SshKey({ ...TEAM_VAULT, private_key: "shared" }));
  const identity = { is_visible: false, username: "root" };
  for (const place of [{}, { ...TEAM_VAULT, credentials_mode: "no_credentials_sharing" as const }])
    await store.setHost(
      new Host({ ...place, ssh_config: { identity, proxy: { hostname: "proxy", identity } } }),
    );
  receive(collections.ssh_certificates, { id: 1, content: sealV5({ certificate: "received" }) });
  assert.equal(store.sshCertificatesRepository.count(), 1);
  const { delete_sets: _, ...sets } = device.buildPush()!.body;
  const sizes = Object.entries(sets).filter(([, records]) => records.length > 0);
  assert.deepEqual(Object.fromEntries(sizes.map(([set, records]) => [set, records.length])), {
    sshkey_set: 1,
    proxy_set: 2,
    sshconfig_set: 2,
    host_set: 2,
  });
  // A null would come back, and take the login from the proxy here.
  for (const record of [...sets.proxy_set!, ...sets.sshconfig_set!]) assert.ok(!("identity" in record));
  const resealed = new SyncApiService(store).getReEncryptedData(collections.hosts.cryptor, false);
  assert.deepEqual(
    resealed.map((record) => [record.set_name, "identity" in record]),
    [
      ["proxy_set", false],
      ["host_set", false],
    ],
  );
});

test("only records of vaults that the user can open are resent", async (t) => {
  const { store, collections, receive } = await open(t);
  receive(collections.groups, { id: 1 }, { id: 2, ...TEAM_VAULT }, { id: 3, is_shared: true });
  const mark = (...keyIds: (number | null)[]) => {
    collections.groups.markAsUpdateFailed({ vaultKeyIds: new Set(keyIds) });
    return statusesOf(collections.groups);
  };
  assert.deepEqual(mark(), { 1: "UPDATE_FAILED", 2: "SYNCHRONIZED", 3: "SYNCHRONIZED" });
  assert.deepEqual(mark(7, null), { 1: "UPDATE_FAILED", 2: "UPDATE_FAILED", 3: "UPDATE_FAILED" });

  // A user who has left the team loses its records without deleting them for the others.
  await store.deleteGroup({ id: 2 });
  await store.removeSharedLocalData();
  assert.deepEqual(statusesOf(collections.groups), { 1: "UPDATE_FAILED" });
  const push = collections.groups.buildPushData(options, collections);
  assert.ok(!CryptoError.is(push) && push.deletedEntities.length === 0);
});

test("a deletion that the server refuses is undone, and a new record is tracked until the server responds", async (t) => {
  const { device, store, collections, receive } = await open(t);
  const { groups } = collections;
  const answer = { data: [{ id: 1, label: "refused" }] };
  receive(groups, { id: 1 });
  await store.deleteGroup({ id: 1 });
  groups.saveSyncData(answer, collections, true);
  assert.equal(groups.length, 0, "it has not been asked yet");
  const { sent } = orRaise(groups.buildPushData(options, collections));
  groups.saveSyncData({ ...answer, sent }, collections, true);
  assert.deepEqual(statusesOf(groups), { 1: "SYNCHRONIZED" });

  // The service may already have a record whose response never came. Resending it yields the id to delete it by.
  const group = new Group({ label: "new" });
  await store.setGroup(group);
  device.buildPush();
  await store.deleteGroup(group);
  assert.equal(device.buildPush()!.body.group_set?.length, 1);
  await store.repairCollections();
  assert.equal(device.buildPush()!.body.group_set?.length, 1, "another record may have been refused");
  await store.repairCollections();
  assert.equal(device.buildPush(), undefined, "after a second refusal it is not sent for ever");
});

test("a repair unlinks deleted targets and keeps those that may still arrive", async (t) => {
  const { store, collections, receive } = await open(t);
  receive(collections.groups, { id: 1 });
  receive(
    collections.hosts,
    { id: 2, group: { id: 1 } },
    { id: 3, group: { id: 50 } },
    { id: 4, group: { id: 1 } },
  );
  receive(collections.pf_rules, { id: 5, host: { id: 2 } }, { id: 6, host: { id: 60 } });
  receive(collections.ssh_configs, { id: 7 }, { id: 8 });
  receive(collections.host_chains, { id: 9, ssh_config: { id: 7 }, hosts_chain: [{ id: 2 }, { id: 4 }] });
  receive(collections.host_chains, { id: 10, ssh_config: { id: 8 }, hosts_chain: [{ id: 2 }] });
  receive(collections.proxies, { id: 11 });
  receive(collections.ssh_configs, { id: 7, ...TEAM_VAULT, proxycommand: { id: 11 } });
  collections.groups.saveSyncData({ data: [], deletedIds: [1] }, collections, true);
  collections.hosts.saveSyncData({ data: [], deletedIds: [2] }, collections, true);

  // Pending records must not refer to anything that the service does not know either.
  receive(collections.hosts, { id: 12, group: { id: 70 } });
  collections.hosts.modifySome(
    ({ id }) => id === 12,
    () => ({ status: "UPDATE_FAILED" }),
  );

  await store.repairCollections();
  assert.equal(collections.hosts.findByRemoteId(12)?.attributes.group, null);
  assert.deepEqual(statusesOf(collections.hosts), {
    12: "UPDATE_FAILED",
    3: "SYNCHRONIZED",
    4: "UPDATE_FAILED",
  });
  assert.deepEqual(statusesOf(collections.pf_rules), { 6: "SYNCHRONIZED" });
  assert.deepEqual(statusesOf(collections.host_chains), { 9: "UPDATE_FAILED" });
  assert.equal([...collections.proxies.models][0]?.attributes.encrypted_with, 7);

  // The group arrives later than the host inside it.
  receive(collections.groups, { id: 50 });
  assert.equal(store.getHosts()[0]?.group?.id, 50);
  collections.groups.saveSyncData({ data: [], deletedIds: [50] }, collections, true);
  await store.repairCollections();
  assert.equal(collections.hosts.findByRemoteId(3)?.attributes.group, null);
});

test("shared records that predate credentials modes keep sharing credentials as before", async (t) => {
  const { store, collections, receive } = await open(t);
  receive(
    collections.groups,
    { id: 1, ...TEAM_VAULT, credentials_mode: "multikey" },
    { id: 2, ...TEAM_VAULT },
  );
  receive(collections.ssh_configs, { id: 3, ...TEAM_VAULT });
  receive(collections.ssh_config_identities_shared, { id: 4, ...TEAM_VAULT, ssh_config: { id: 3 } });
  receive(
    collections.hosts,
    { id: 5, ...TEAM_VAULT, group: { id: 1 } },
    { id: 6, ...TEAM_VAULT, group: { id: 2 }, ssh_config: { id: 3 } },
    { id: 7, ...TEAM_VAULT },
    { id: 8 },
  );
  await store.migrateCollectionsAfterInit();
  assert.deepEqual(
    store.getHosts().map(({ credentials_mode }) => credentials_mode),
    ["multikey", "credentials_sharing", "no_credentials_sharing", null],
  );
  assert.equal(collections.hosts.hasUnsyncedEntities(), false);
});
