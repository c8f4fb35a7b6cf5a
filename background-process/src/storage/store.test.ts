import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { type TestContext, test } from "node:test";
import { noImportCounts } from "#shared/import/import-counts.ts";
import { rawEntitiesOf } from "#shared/import/raw-entities.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import { Identity } from "#shared/records/identity.ts";
import { LegacyHostChain } from "#shared/records/legacy-host-chain.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SshConfig } from "#shared/records/ssh-config.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { SessionLogCleaner } from "../history/session-log-cleaner.ts";
import { referencesIn } from "./relations/reference.ts";
import { relationsOf } from "./schema/collection-definitions.ts";
import { Store } from "./store.ts";
import type { MakeImporter } from "./store-parts.ts";
import { openStore, type StoreFolder, storeFolder, TEAM_VAULT } from "./test-device.ts";

const localKey = LocalCryptoSystem.generateEncryptionKey();
const cryptor = new LocalCryptoSystem(localKey);

async function makeStore(t: TestContext) {
  const folder = storeFolder(t);
  const store = await openStore(t, folder, cryptor);
  const reopen = () => {
    store.database.close();
    return openStore(t, folder, cryptor);
  };
  return { store, folder, reopen };
}

/** How many records of each kind there are. */
const countRecords = (store: Store) =>
  Object.fromEntries(store.cs.filter(({ length }) => length > 0).map(({ name, length }) => [name, length]));

const hidden = (username: string) => ({ is_visible: false, username, password: `password of ${username}` });

/** Runs the child until it has printed this many lines, then kills it in the middle of its work. */
async function killAfter(
  lineCount: number,
  { databasePath, logs }: StoreFolder,
  task: string,
): Promise<void> {
  const child = spawn(
    process.execPath,
    [import.meta.resolve("./store.child.ts").slice(7), databasePath, logs, localKey, task],
    {
      stdio: ["ignore", "pipe", "inherit"],
    },
  );
  const exited = once(child, "exit");
  let lines = 0;
  for await (const _ of createInterface(child.stdout)) if (++lines === lineCount) child.kill("SIGKILL");
  await exited;
  assert.ok(lines >= lineCount, "The child has ended by itself.");
}

function assertNoLooseEnds(store: Store): void {
  for (const { name, models } of store.cs) {
    for (const { attributes } of models) {
      for (const [relation, into] of Object.entries(relationsOf[name])) {
        for (const reference of referencesIn(attributes[relation])) {
          assert.ok(store.collections[into].findById(reference), `${name}.${relation}`);
        }
      }
    }
  }
}

test("saved records survive a kill, and no file contains a secret in the clear", async (t) => {
  const folder = storeFolder(t);
  await killAfter(1, folder, "save");
  const files = readdirSync(dirname(folder.databasePath)).map((name) =>
    join(dirname(folder.databasePath), name),
  );
  const content = files.map((file) => readFileSync(file, "latin1")).join();
  const secrets = [
    "keychain password",
    "proxy password",
    "hidden password",
    "hidden user",
    "host label",
    "tag one",
  ];
  assert.deepEqual(
    secrets.filter((secret) => content.includes(secret)),
    [],
  );
  assert.deepEqual(
    [dirname(folder.databasePath), ...files].map((path) => statSync(path).mode & 0o777),
    [0o700, ...files.map(() => 0o600)],
  );

  const store = await openStore(t, folder, cryptor);
  const host = store.getHosts().find(({ label }) => label === "host label")!;
  const { port, identity, proxy, host_chain } = host.getMergedSshConfig();
  assert.deepEqual(
    [
      port,
      identity.username,
      identity.password,
      proxy?.identity?.password,
      host_chain?.displayLabel,
      host.tags,
    ],
    [2200, "hidden user", "hidden password", "proxy password", "jump.example", ["tag one", "tag two"]],
  );
  assert.equal(host.group?.getMergedSshConfig().identity.password, "keychain password");
  assertNoLooseEnds(store);
});

test("a host is saved completely or not at all, whenever the process is killed", async (t) => {
  const folder = storeFolder(t);
  for (let round = 0; round < 6; round++) {
    await killAfter(1 + Math.floor(Math.random() * 60), folder, "change");
    const store = await openStore(t, folder, cryptor);
    for (const { label, address, tags, ssh_config } of store.getHosts()) {
      const { port, identity, proxy } = ssh_config!;
      const parts = [address, tags.join(), port, identity?.username, identity?.password, proxy?.hostname];
      assert.deepEqual(new Set([...parts, proxy?.identity?.username].map(String)), new Set([label]));
    }
    const hostCount = store.hostsRepository.count();
    const { hosts, ssh_configs, proxies, identities, ssh_config_identities } = countRecords(store);
    assert.deepEqual(
      [hosts, ssh_configs, proxies, ssh_config_identities, identities],
      [hostCount, hostCount, hostCount, hostCount, 2 * hostCount],
    );
    assertNoLooseEnds(store);
    store.database.close();
  }
});

test("shared credentials become personal with their host", async (t) => {
  const { store } = await makeStore(t);
  const host = new Host({
    ...TEAM_VAULT,
    credentials_mode: "credentials_sharing",
    ssh_config: { identity: hidden("root"), proxy: { hostname: "proxy", identity: hidden("proxy") } },
  });
  await store.setHost(host);
  const vaults = () =>
    [...store.collections.identities.models].map(({ attributes }) => attributes.encrypted_with);
  assert.deepEqual(vaults(), [7, 7]);
  assert.equal(store.sharedSshConfigIdentitiesRepository.count(), 1);

  await store.setHost(
    store.getHost(host)!.clone({ is_shared: false, encrypted_with: null, credentials_mode: null }),
  );
  assert.deepEqual(vaults(), [null, null]);
  assert.equal(store.sharedSshConfigIdentitiesRepository.count(), 0);
  assert.equal(store.getHost(host)?.ssh_config?.identity?.password, "password of root");

  // Members of a team can each have their own login for a shared host.
  await store.setHost(
    store.getHost(host)!.clone({ ...TEAM_VAULT, credentials_mode: "no_credentials_sharing" }),
  );
  assert.deepEqual(vaults(), [null, null]);
  assert.equal(store.sshConfigIdentitiesRepository.countShared(), 0);
  assert.equal(store.getHost(host)!.ssh_config!.identity?.username, "root");
});

test("a full disk refuses a save and leaves everything as it was", async (t) => {
  const { store, reopen } = await makeStore(t);
  const host = new Host({ label: "old", address: "old", tags: ["old"], ssh_config: { port: 1 } });
  await store.setHost(host);
  const { connection } = store.database;
  const { page_count } = connection.prepare("PRAGMA page_count").get()!;
  connection.exec(`PRAGMA max_page_count = ${page_count}`);

  // The settings and the identity are written before the host itself, which then does not fit.
  const label = "x".repeat(100_000);
  const ssh_config = { port: 2, identity: hidden("root") };
  const changed = store.getHost(host)!.clone({ label, tags: ["new"], ssh_config });
  const added = new Host({ label, ssh_config });
  for (const refused of [changed, added]) {
    await assert.rejects(store.setHost(refused), /full/);
    assert.deepEqual([refused.ssh_config!.local_id, refused.ssh_config!.identity!.local_id], [null, null]);
  }
  for (const current of [store, await reopen()]) {
    const [only, ...others] = current.getHosts();
    assert.deepEqual(
      [only?.label, only?.tags, only?.ssh_config?.port, others.length],
      ["old", ["old"], 1, 0],
    );
    assertNoLooseEnds(current);
  }
});

test("deleting a record deletes what it owns and leaves no dangling reference", async (t) => {
  const { store } = await makeStore(t);
  const key = new SshKey({ label: "key", private_key: "private", certificates: [{ certificate: "signed" }] });
  await store.setSshKey(key);
  const keychain = new Identity({ is_visible: true, username: "admin", ssh_key: key });
  await store.setIdentity(keychain);
  const snippet = new Snippet({ script: "uptime" });
  await store.setSnippet(snippet);
  const [outer, jump] = [
    new Group({ label: "outer", cloud_config: { cloudType: "aws" } }),
    new Host({ address: "jump" }),
  ];
  await store.setGroup(outer);
  const inner = new Group({
    label: "inner",
    parent_group: outer,
    telnet_config: { identity: hidden("telnet") },
  });
  await store.setGroup(inner);
  await store.setHost(jump);
  const makeHost = (group: Group) =>
    new Host({
      group,
      tags: ["tag"],
      ssh_config: {
        identity: hidden("root"),
        startup_snippet: snippet,
        proxy: { identity: keychain },
        host_chain: { hosts_chain: [jump] },
      },
    });
  const [first, second] = [makeHost(inner), makeHost(inner)];
  for (const host of [first, second]) await store.setHost(host);
  await store.setSnippet(snippet.clone({ targetHosts: [first] }));
  await store.setPortForwardingRule(new PortForwardingRule({ host: first, local_port: 1 }));
  assert.equal(store.getPortForwardingRules()[0]?.status, "disconnected");

  // Replacing the settings deletes what the old ones owned.
  await store.setHost(store.getHost(second)!.clone({ ssh_config: { identity: keychain } }));
  assert.deepEqual(countRecords(store), {
    ssh_keys: 1,
    identities: 3,
    snippets: 1,
    proxies: 1,
    ssh_configs: 2,
    telnet_configs: 1,
    groups: 2,
    hosts: 3,
    tags: 1,
    taghosts: 2,
    host_snippets: 1,
    pf_rules: 1,
    host_chains: 1,
    ssh_config_identities: 2,
    telnet_config_identities: 1,
    ssh_certificates: 1,
    aws_configs: 1,
  });
  assertNoLooseEnds(store);

  await store.deleteHosts([jump]);
  assert.equal(store.getHost(first)?.ssh_config?.host_chain, null);
  await store.deleteSshKey(key);
  await store.deleteSnippet(snippet);
  assert.equal(store.getHost(second)?.ssh_config?.identity?.ssh_key, null);
  await store.deleteIdentity(keychain);
  assertNoLooseEnds(store);
  assert.deepEqual(
    [store.getHost(second)?.ssh_config?.identity, store.getHost(first)?.ssh_config?.identity?.username],
    [null, "root"],
  );
  await store.deleteGroup(outer);
  assert.deepEqual(countRecords(store), { tags: 1 });
});

test("a replaced record is deleted with everything that it owned", async (t) => {
  const { store } = await makeStore(t);
  const settings = { identity: hidden("root"), proxy: { identity: hidden("proxy") } };
  const group = new Group({ ssh_config: settings });
  await store.setGroup(group);
  const changed = store.getGroup(group)!;
  changed.ssh_config!.proxy!.identity = new Identity(hidden("other"));
  await store.setGroup(changed);
  const { ssh_configs, proxies, identities } = countRecords(store);
  assert.deepEqual([ssh_configs, proxies, identities], [1, 1, 2]);
  await store.setGroup(store.getGroup(group)!.clone({ ssh_config: null }));
  assert.deepEqual(countRecords(store), { groups: 1 });
});

test("a certificate that was cleared in a key's form is gone, and the other one stays", async (t) => {
  const { store } = await makeStore(t);
  const certificates = [{ certificate: "cleared" }, { certificate: "kept" }];
  const key = new SshKey({ private_key: "private", certificates });
  await store.setSshKey(key);
  const stored = store.getSshKey(key)!;
  await store.setSshKey(stored.clone({ certificates: stored.certificates.slice(1) }));
  assert.deepEqual(
    store.getSshKey(key)!.certificates.map(({ certificate }) => certificate),
    ["kept"],
  );
});

test("saving a stale copy neither revives deleted records nor links to them", async (t) => {
  const { store } = await makeStore(t);
  const identity = new Identity({ is_visible: true, username: "admin" });
  await store.setIdentity(identity);
  const target = new Host({ address: "target" });
  await store.setHost(target);
  const host_chain = { hosts_chain: [target] };
  const host = new Host({ ssh_config: { identity, host_chain }, telnet_config: { identity } });
  const snippet = new Snippet({ script: "uptime", targetHosts: [target] });
  await store.deleteIdentity(identity);
  await store.deleteHosts([target]);
  await store.setHostLatestActivity(new HostLatestActivity({ host: target, latest_used_identity: identity }));
  await store.setHost(host);
  await store.setSnippet(snippet);
  assertNoLooseEnds(store);
  assert.deepEqual(countRecords(store), { snippets: 1, ssh_configs: 1, telnet_configs: 1, hosts: 1 });
});

test("two groups that contain each other are shown with one of them on top", async (t) => {
  const { store } = await makeStore(t);
  const { collections } = store;
  const data = [
    { id: 20, label: "older", parent_group: { id: 30 } },
    { id: 30, label: "newer", parent_group: { id: 20 } },
    { id: 40, label: "below", parent_group: { id: 30 } },
  ];
  collections.groups.saveSyncData({ data }, collections, true);
  collections.hosts.saveSyncData({ data: [{ id: 1, label: "host", group: { id: 40 } }] }, collections, true);
  assertNoLooseEnds(store);
  const chainOf = ({ label, parentGroups }: Group) =>
    [label, ...parentGroups.map((group) => group.label)].join(" < ");
  assert.deepEqual(store.getGroups().map(chainOf), ["older", "newer < older", "below < newer < older"]);
  const newer = store.getGroups()[1]!;
  const tree = store.getGroupTreeRecursively(newer)!;
  assert.deepEqual([tree.children_groups.length, tree.children_hosts.length], [2, 1]);
  await store.deleteGroup(newer);
  assert.deepEqual(store.getGroups().map(chainOf), ["older"]);
});

test("saving an unchanged record marks nothing for the next push", async (t) => {
  const { store } = await makeStore(t);
  const { collections } = store;
  const host = new Host({
    label: "host",
    tags: ["tag"],
    ssh_config: { identity: hidden("root"), proxy: {} },
  });
  await store.setHost(host);
  const synced = [collections.hosts, collections.ssh_configs, collections.identities, collections.proxies];
  for (const collection of synced) {
    collection.modifySome(
      () => true,
      ({ local_id }) => ({ id: 100 + local_id, status: "SYNCHRONIZED" }),
    );
  }
  const pending = () =>
    synced.filter((collection) => collection.hasUnsyncedEntities()).map(({ name }) => name);
  await store.setHost(store.getHost(host)!);
  assert.deepEqual(pending(), []);
  await store.setHost(store.getHost(host)!.clone({ label: "renamed" }));
  assert.deepEqual(pending(), ["hosts"]);
});

test("an identity and a key that move to another vault are replaced everywhere", async (t) => {
  const { store } = await makeStore(t);
  const key = new SshKey({ private_key: "private" });
  await store.setSshKey(key);
  const identity = new Identity({ is_visible: true, username: "admin", ssh_key: key });
  await store.setIdentity(identity);
  const host = new Host({ ssh_config: { identity, proxy: { identity } }, telnet_config: { identity } });
  await store.setHost(host);

  const recreateIdentity = (moved: Identity) =>
    store.changeRecords((writer, reader) => writer.recreateIdentity(moved, reader));
  const copy = await recreateIdentity(identity.clone(TEAM_VAULT));
  const keyCopy = await store.changeRecords((writer, reader) =>
    writer.recreateSshKey(key.clone(TEAM_VAULT), reader),
  );
  assert.ok(copy?.local_id !== identity.local_id && keyCopy?.local_id !== key.local_id);
  const { ssh_config, telnet_config } = store.getHost(host)!;
  for (const used of [ssh_config?.identity, ssh_config?.proxy?.identity, telnet_config?.identity]) {
    assert.deepEqual(
      [used?.local_id, used?.encrypted_with, used?.ssh_key?.local_id],
      [copy!.local_id, 7, keyCopy!.local_id],
    );
  }
  assert.equal(await recreateIdentity(identity), null);
  assert.deepEqual([store.identitiesRepository.count(), store.sshKeysRepository.count()], [1, 1]);
});

test("an import reuses the user's own keys and reports what it saved", async (t) => {
  const { databasePath, logs } = storeFolder(t);
  const imported = [new SshKey({ private_key: "new" }), new Host({ address: "imported" })] as const;
  const counts = { ...noImportCounts(), numberOfKeys: 1, numberOfIgnoredKeys: 1 };
  const makeImporter: MakeImporter = (keys, adapter) => ({
    importEntities: async () => {
      assert.deepEqual([...keys.keys()], ["own"]);
      await adapter.saveSshKey(imported[0]);
      await adapter.saveHost(imported[1]);
      const chain = new LegacyHostChain({ hosts_chain: [{ address: "jump", id: 5 }] });
      await adapter.saveHostChain(chain, imported[1].ssh_config!);
      return counts;
    },
  });
  imported[1].ssh_config = new SshConfig();
  const store = new Store({ databasePath, makeImporter }, new SessionLogCleaner(logs));
  t.after(() => store.database.close());
  await store.initWithCryptor(cryptor);
  await store.setSshKey(new SshKey({ private_key: " own\n" }));
  await store.setSshKey(new SshKey({ ...TEAM_VAULT, private_key: "shared" }));
  assert.deepEqual(await store.importEntities(rawEntitiesOf({}), null), { ...counts, entities: imported });
  assert.equal(store.getHost(imported[1])?.ssh_config?.host_chain?.hosts_chain[0]?.id, 5);
});
