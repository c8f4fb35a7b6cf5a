import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { LocalCryptoSystem } from "../../encryption/local-crypto-system.ts";
import { openStore, storeFolder, TEAM_VAULT } from "../test-device.ts";

const makeStore = (t: TestContext) =>
  openStore(t, storeFolder(t), new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey()));

const _idsOf = (records: readonly { local_id?: number | null }[]) =>
  new Set(records.map(({ local_id }) => local_id ?? null));

test("tags with the same label look like one to the user, and each vault has its own", async (t) => {
  const store = await makeStore(t);
  const { tagsRepository, tagHostsRepository } = store;
  const own = new Host({ tags: ["b", "a"] });
  const shared = new Host({ ...TEAM_VAULT, tags: ["a"] });
  for (const host of [own, shared]) await store.setHost(host);
  assert.deepEqual([tagsRepository.count(), tagsRepository.countUniqueTags()], [3, 2]);
  assert.deepEqual(
    tagsRepository.getUniqueTags(({ is_shared }) => !is_shared),
    [
      { label: "a", canEdit: true },
      { label: "b", canEdit: true },
    ],
  );

  await store.setHost(store.getHost(own)!.clone({ ...TEAM_VAULT, tags: ["a", "c"] }));
  assert.deepEqual(store.getHost(own)?.tags, ["a", "c"]);
  assert.equal(tagHostsRepository.countShared(), 3);
  tagsRepository.upsertBy({ previousValue: "a", newValue: "renamed" }, ({ is_shared }) => is_shared === true);
  assert.deepEqual([store.getHost(own)?.tags, store.getHost(shared)?.tags], [["renamed", "c"], ["renamed"]]);
  tagsRepository.deleteBy("renamed", () => true);
  assert.deepEqual([store.getHost(own)?.tags, tagHostsRepository.count()], [["c"], 1]);
  tagsRepository.upsertBy({ previousValue: "unknown", newValue: "new" }, () => true);
  assert.equal(tagsRepository.queryByLabel("new").length, 1);
});

test("templates resolve their hosts and drop deleted ones", async (t) => {
  const folder = storeFolder(t);
  const cryptor = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());
  const store = await openStore(t, folder, cryptor);
  const hosts = [new Host({ address: "one" }), new Host({ address: "two" })];
  for (const host of hosts) await store.setHost(host);
  const local = { protocol: "local" as const, startupSnippet: { script: "top", startupScript: "top" } };
  const save = (workspaceTerminals: object[]) => {
    const template = { ...new WorkspaceTemplate({ label: "template", workspaceTerminals }) };
    store.workspaceTemplatesRepository.save(template);
    return template;
  };
  save([...hosts.map((host) => ({ host })), local]);
  const single = save([{ host: hosts[0] }]);
  store.workspaceTemplatesRepository.set(single, { label: "unreadable" });
  store.collections.workspace_templates.modifySome(
    ({ local_id }) => local_id === single.local_id,
    () => ({ workspaceTerminals: "damaged" }),
  );
  store.workspaceTemplatesRepository.set(
    { local_id: null },
    { label: "without terminals", workspaceTerminals: [] },
  );
  store.database.close();

  const reopened = await openStore(t, folder, cryptor);
  const { workspaceTemplatesRepository } = reopened;
  assert.equal(workspaceTemplatesRepository.count(), 2);
  const addressesOf = () =>
    workspaceTemplatesRepository
      .getMappedWorkspaceTemplates()
      .map(({ workspaceTerminals }) => workspaceTerminals.map(({ host }) => host?.address ?? "local"));
  assert.deepEqual(addressesOf(), [["one", "two", "local"]]);
  await reopened.deleteHosts([hosts[0]!]);
  assert.deepEqual(addressesOf(), [["two", "local"]]);
});

test("a group keeps one cloud account, and a host one latest activity", async (t) => {
  const store = await makeStore(t);
  const group = new Group({
    cloud_config: { cloudType: "aws", accessKeyId: "id", secretAccessKey: "s", region: "eu" },
  });
  await store.setGroup(group);
  const host = new Host({ group, cloud_instance_id: "i-1" });
  await store.setHost(host);
  const stored = store.getGroup(group)!;
  assert.ok(stored.cloud_config?.cloudType === "aws" && stored.cloud_config.secretAccessKey === "s");
  await store.setGroup(stored.clone({ cloud_config: { cloudType: "azure", tenant_id: "tenant" } }));
  assert.deepEqual(
    [store.getGroup(group)?.cloud_config?.cloudType, store.cloudConfigRepository.length],
    ["azure", 1],
  );
  await store.setGroup(store.getGroup(group)!.clone({ cloud_config: null }));
  assert.equal(store.cloudConfigRepository.length, 0);

  for (const latest_used_protocol of ["ssh", "telnet"] as const) {
    await store.setHostLatestActivity(new HostLatestActivity({ host, latest_used_protocol }));
  }
  const [activity, ...others] = store.hostLatestActivitiesRepository.getAll();
  assert.deepEqual([activity?.latest_used_protocol, others], ["telnet", []]);
});
