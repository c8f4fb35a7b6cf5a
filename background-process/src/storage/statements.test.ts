import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { LegacyHostChain } from "#shared/records/legacy-host-chain.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { TestCloud } from "./test-cloud.ts";
import { syncOptions, TEAM_VAULT, TestDevice } from "./test-device.ts";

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
  await here.store.changeRecords((relations) => {
    relations.setGroup(Object.assign(here.store.getGroups()[0]!, TEAM_VAULT));
    relations.setHost(Object.assign(find(here), TEAM_VAULT));
  });
  const moved = [true, "group", 2200, "jump"];
  assert.deepEqual(await show(), [moved, moved]);
});
