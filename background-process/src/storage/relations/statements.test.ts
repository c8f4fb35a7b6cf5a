import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { LegacyHostChain } from "#shared/records/legacy-host-chain.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { PERSONAL_VAULT_TARGET_STATE } from "#shared/records/vault.ts";
import type { SyncModel } from "../collections/sync-model.ts";
import { type CollectionName, syncedCollectionNames } from "../schema/collection-definitions.ts";
import type { Store } from "../store.ts";
import { TestCloud } from "../test-cloud.ts";
import { syncOptions, TEAM_VAULT, TestDevice } from "../test-device.ts";
import type { Reference } from "./reference.ts";

test("chains, logins, certificates and targets that others have planted in their vaults change nothing, whatever the user edits", async (t) => {
  const device = await TestDevice.open(t, "here", new TestCloud(t), syncOptions("v5"));
  const { store } = device;
  const login = (username: string) => ({ identity: { is_visible: false, username } });
  const own = new Host({
    ...TEAM_VAULT,
    label: "own",
    ssh_config: login("ada"),
    telnet_config: login("ada"),
  });
  const team = new Host({
    ...own,
    label: "team",
    credentials_mode: "credentials_sharing",
    ssh_config: login("crew"),
    telnet_config: login("crew"),
  });
  const relay = new Host({ label: "relay", ssh_config: login("mallory") });
  const ssh_key = new SshKey({ ...TEAM_VAULT, label: "key", certificates: [{ certificate: "the team's" }] });
  const snippet = new Snippet({ label: "clean up", targetHosts: [team] });
  for (const host of [own, team, relay]) await store.setHost(host);
  await store.setSshKey(ssh_key);
  await store.setSnippet(snippet);
  store.hostSnippetsRepository.saveForSnippet(snippet);

  const { collections } = store;
  const { identity } = relay.ssh_config!;
  let id = 10 ** 15;
  for (const { ssh_config, telnet_config } of [own, team]) {
    const planted = {
      host_chains: { ssh_config, hosts_chain: [relay] },
      ssh_config_identities: { ssh_config, identity },
      ssh_config_identities_shared: { ssh_config, identity },
      telnet_config_identities: { telnet_config, identity },
      telnet_config_identities_shared: { telnet_config, identity },
      host_snippets: { host: relay, snippet },
      ssh_certificates: { ssh_key },
    };
    for (const [name, relations] of Object.entries(planted)) {
      const references = Object.entries(relations).map(([relation, target]) => {
        const toReference = ({ local_id }: { local_id: number | null }) => ({ local_id, id: null });
        return [relation, Array.isArray(target) ? target.map(toReference) : toReference(target!)];
      });
      const row = { ...Object.fromEntries(references), is_shared: true, encrypted_with: 8, id: id++ };
      collections[name as keyof typeof planted].write({ ...row, status: "SYNCHRONIZED" });
    }
  }

  const show = () => [
    ...store.getHosts().map(({ label, ssh_config, telnet_config }) => {
      const chain = ssh_config?.host_chain?.displayLabel ?? "";
      return [label, ssh_config?.identity?.username, telnet_config?.identity?.username, chain].join();
    }),
    String(store.getSnippet(snippet)!.targetHosts?.map(({ label }) => label)),
    String(store.getSshKey(ssh_key)!.certificates.map(({ certificate }) => certificate)),
  ];
  const expected = ["own,ada,ada,", "team,crew,crew,", "relay,mallory,,", "team", "the team's"];
  assert.deepEqual(show(), expected);

  // An edit must not take the planted records for the user's own and carry them into the team's vault.
  for (const host of store.getHosts()) {
    if (host.label === "own") host.ssh_config!.host_chain = new LegacyHostChain({ hosts_chain: [team] });
    await store.setHost(host);
  }
  await device.sync();
  assert.deepEqual(show(), ["own,ada,ada,team", ...expected.slice(1)]);
  const vaults = collections.host_chains.models.map(({ attributes }) => attributes.encrypted_with);
  assert.deepEqual([...vaults].sort(), [7, 8, 8]);
});

test("what a record of a shared vault names elsewhere is neither used nor changed, whatever is done with it", async (t) => {
  const place = { ...TEAM_VAULT, credentials_mode: "credentials_sharing" } as const;
  const login = (password: string) => ({ is_visible: false, username: "root", password });
  const makeAll = async (store: Store, place: object, secret: string) => {
    const ssh_key = new SshKey({ ...place, label: "key", private_key: secret });
    await store.setSshKey(ssh_key);
    const startup_snippet = new Snippet({ ...place, script: secret });
    await store.setSnippet(startup_snippet);
    const parent_group = new Group({ ...place, ssh_config: { identity: login(secret) } });
    await store.setGroup(parent_group);
    const group = new Group({ ...place, parent_group, ssh_config: {} });
    await store.setGroup(group);
    const ssh_config = {
      identity: { ...login(secret), ssh_key },
      proxy: { hostname: "proxy", identity: login(secret) },
      startup_snippet,
    };
    const telnet_config = { identity: login(secret) };
    const host = new Host({ ...place, label: secret, group, ssh_config, telnet_config });
    await store.setHost(host);
    return host;
  };
  /** The rows of a host, its group and its settings. */
  const rowsOf = ({ collections }: Store, host: Host) => {
    const follow = (from: SyncModel, relation: string, into: CollectionName) =>
      collections[into].findById(from.attributes[relation] as Reference)!;
    const hosts = collections.hosts.findById(host)!;
    const [groups, ssh_configs] = [
      follow(hosts, "group", "groups"),
      follow(hosts, "ssh_config", "ssh_configs"),
    ];
    const [link] = [collections.ssh_config_identities_shared, collections.ssh_config_identities].flatMap(
      (links) => links.findReferring("ssh_config", ssh_configs.attributes),
    );
    const identities = follow(link!, "identity", "identities");
    const proxies = follow(ssh_configs, "proxycommand", "proxies");
    return { hosts, groups, ssh_configs, ssh_config_identities_shared: link!, identities, proxies };
  };
  const planted: [name: keyof ReturnType<typeof rowsOf>, relation: string][] = [
    ["hosts", "group"],
    ["hosts", "ssh_config"],
    ["hosts", "telnet_config"],
    ["groups", "parent_group"],
    ["groups", "ssh_config"],
    ["ssh_configs", "proxycommand"],
    ["ssh_configs", "startup_snippet"],
    ["ssh_config_identities_shared", "identity"],
    ["proxies", "identity"],
    ["identities", "ssh_key"],
  ];
  const personal = { ...PERSONAL_VAULT_TARGET_STATE, credentials_mode: null };
  const deeds: Record<string, (store: Store, host: Host) => Promise<unknown>> = {
    "rename the host": (store, host) => store.setHost(host.clone({ label: "renamed" })),
    "rename its group": async (store, { group }) =>
      group && store.setGroup(group.clone({ label: "renamed" })),
    "give it a login": (store, host) => store.setHost(host.clone({ ssh_config: { identity: login("new") } })),
    "repair after a refused push": (store) => store.repairCollections(),
    "make it personal": (store, host) => store.setHost(host.clone(personal)),
    "delete the host": (store, host) => store.deleteHosts([host]),
    "delete its group": async (store, { group }) => group && store.deleteGroup(group),
  };
  // A record that goes to the personal vault can be named by others since it was shared.
  for (const home of [place, personal]) {
    const { store } = await TestDevice.open(t, "here", new TestCloud(t), syncOptions("v5"));
    const theirs = rowsOf(store, await makeAll(store, home, "not hers"));
    const models = syncedCollectionNames.flatMap((name) => [...store.collections[name].models]);
    const rows = () =>
      models.map(({ collection, attributes }) => collection.findById(attributes)?.attributes);
    const before = rows();
    for (const [name, relation] of planted) {
      // Whoever logs in with a key does not give it away.
      if (home === personal && relation === "ssh_key") continue;
      for (const [deed, act] of Object.entries(deeds)) {
        const host = await makeAll(store, { ...place, encrypted_with: 8 }, "hers");
        const model = rowsOf(store, host)[name];
        model.collection.write({ ...model.attributes, [relation]: theirs[name].attributes[relation] }, model);
        const show = () => {
          const groups = store.getGroups().filter(({ encrypted_with }) => encrypted_with === 8);
          return JSON.stringify([store.getHost(host), groups]);
        };
        const message = `${name}.${relation}: ${deed}`;
        assert.doesNotMatch(show(), /not hers/, message);
        await act(store, store.getHost(host)!);
        assert.doesNotMatch(show(), /not hers/, message);
        assert.deepEqual(rows(), before, message);
      }
    }
  }
});

test("what others have planted in their vaults runs nothing on a host elsewhere, with a login that is not theirs", async (t) => {
  const { store } = await TestDevice.open(t, "here", new TestCloud(t), syncOptions("v5"));
  const others = { is_shared: true, encrypted_with: 8 };
  for (const [home, isOwn] of [
    [others, true],
    [TEAM_VAULT, false],
    [PERSONAL_VAULT_TARGET_STATE, false],
  ] as const) {
    const host = new Host({ ...home, label: "prod", ssh_config: {} });
    await store.setHost(host);
    const snippet = new Snippet({ ...others, script: "theirs", targetHosts: [host] });
    await store.setSnippet(snippet);
    store.hostSnippetsRepository.saveForSnippet(snippet);
    const rule = new PortForwardingRule({ ...others, local_port: 80, pf_type: "Dynamic Rule", host });
    await store.setPortForwardingRule(rule);
    assert.equal(store.getSnippet(snippet)!.targetHosts!.length, Number(isOwn));
    assert.equal(store.getPortForwardingRule(rule)!.isValid, isOwn);
    // The user's own ones run wherever the user wants it.
    for (const record of [snippet, rule]) Object.assign(record, PERSONAL_VAULT_TARGET_STATE);
    await store.setPortForwardingRule(rule);
    await store.setSnippet(snippet);
    store.hostSnippetsRepository.saveForSnippet(snippet);
    assert.equal(store.getSnippet(snippet)!.targetHosts!.length, 1);
    assert.equal(store.getPortForwardingRule(rule)!.isValid, true);
  }
});

/** Two devices with a host, its jump host and its group, all personal. */
async function openTwo(t: TestContext) {
  const cloud = new TestCloud(t);
  const devices = [
    await TestDevice.open(t, "here", cloud, syncOptions("v5")),
    await TestDevice.open(t, "there", cloud, syncOptions("v5")),
  ] as const;
  const [here, there] = devices;
  const group = new Group({ label: "group" });
  await here.store.setGroup(group);
  const jump = new Host({ label: "jump" });
  await here.store.setHost(jump);
  await here.store.setHost(new Host({ label: "host", group, ssh_config: {} }));
  await here.sync();
  await there.sync();
  const find = ({ store }: TestDevice) => store.getHosts().find(({ label }) => label === "host")!;
  const chainOf = () => new LegacyHostChain({ hosts_chain: [jump] });
  const show = async () => {
    for (const device of [here, there, here, there]) await device.sync();
    return devices.map((device) => {
      const { is_shared, group, ssh_config } = find(device);
      return [is_shared, group?.label, ssh_config?.port, ssh_config?.host_chain?.displayLabel];
    });
  };
  return { here, there, find, chainOf, show };
}

test("a new chain follows its settings into the vault to which another device has moved them", async (t) => {
  const { here, there, find, chainOf, show } = await openTwo(t);
  const host = find(here);
  host.ssh_config!.host_chain = chainOf();
  await here.store.setHost(host);
  await there.store.setHost(find(there).clone({ ...TEAM_VAULT, group: null }));
  await there.sync();
  const moved = [true, undefined, null, "jump"];
  assert.deepEqual(await show(), [moved, moved]);
});

test("of two first jump hosts that two devices have set apart, the later one counts on both", async (t) => {
  let now = Date.UTC(2026, 0);
  t.mock.timers.enable({ apis: ["Date"], now });
  const { here, there, find, show } = await openTwo(t);
  const set = async (device: TestDevice, label: string) => {
    now += 60_000;
    t.mock.timers.setTime(now);
    const jump = new Host({ label });
    await device.store.setHost(jump);
    const host = find(device);
    host.ssh_config!.host_chain = new LegacyHostChain({ hosts_chain: [jump] });
    await device.store.setHost(host);
  };
  await set(here, "earlier");
  await set(there, "later");
  // The earlier one comes last to the service.
  await there.sync();
  const expected = [false, "group", null, "later"];
  assert.deepEqual(await show(), [expected, expected]);
});

test("a host loses neither chain nor settings by a move while another device edits them", async (t) => {
  const { here, there, find, chainOf, show } = await openTwo(t);
  const host = find(here);
  host.ssh_config!.host_chain = chainOf();
  await here.store.setHost(host);
  await here.sync();
  await there.sync();
  const edited = find(there);
  edited.ssh_config!.port = 2200;
  await there.store.setHost(edited);
  await there.sync();
  const [group, moving] = [here.store.getGroups()[0]!, find(here)];
  await here.store.changeRecords((writer) => {
    writer.setGroup(Object.assign(group, TEAM_VAULT));
    writer.setHost(Object.assign(moving, TEAM_VAULT));
  });
  const moved = [true, "group", 2200, "jump"];
  assert.deepEqual(await show(), [moved, moved]);
});
