import assert from "node:assert/strict";
import { test } from "node:test";
import { crashReporting } from "#shared/logger/logger.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { VaultKeyMap } from "../encryption/vault-key-map.ts";
import { TestCloud } from "../storage/test-cloud.ts";
import { syncOptions, TEAM_VAULT, TestDevice } from "../storage/test-device.ts";
import { fixAfterPermissionDowngrade } from "./permission-downgrade.ts";

const rolesOf = (role: string) =>
  syncOptions("v5", { vaultRoles: new VaultKeyMap([[TEAM_VAULT.encrypted_with, role]]) });

test("changes made to a vault before the user's role was lowered are only kept as far as the new role allows", async (t) => {
  const reports: string[] = [];
  t.after(crashReporting.start(({ message }) => void reports.push(message)));
  const device = await TestDevice.open(t, "here", new TestCloud(t), syncOptions("v5"));
  const { store } = device;
  await store.setGroup(new Group({ ...TEAM_VAULT, label: "known" }));
  await device.sync();
  await store.setGroup(new Group({ ...TEAM_VAULT, label: "new" }));
  const [known, fresh] = store.getGroups();
  const save = (label: string, fields: object) =>
    store.setHost(new Host({ label, ...TEAM_VAULT, ...fields }));
  await save("in known", { group: known });
  await save("in new", { group: fresh });
  await save("own", { is_shared: false, encrypted_with: null });
  const identity = { username: "root", password: "secret", is_visible: false };
  await save("sharing", { credentials_mode: "credentials_sharing", ssh_config: { identity } });
  const show = () => store.getHosts().map(({ label, group }) => [label, group?.label ?? null]);

  const before = show();
  fixAfterPermissionDowngrade(store, rolesOf("Editor"));
  assert.deepEqual([show(), reports], [before, []]);

  fixAfterPermissionDowngrade(store, rolesOf("Member"));
  assert.deepEqual(show(), [
    ["in known", null],
    ["in new", "new"],
    ["own", null],
    ["sharing", null],
  ]);
  assert.equal(store.sharedSshConfigIdentitiesRepository.count(), 0);
  const identities = [...store.collections.identities.models].map(({ attributes, collection }) =>
    collection.show(attributes),
  );
  const kept = identities.find(({ is_visible }) => is_visible)!;
  assert.deepEqual([kept.label, kept.password, kept.is_shared], ["Identity for sharing", "secret", false]);
  assert.match(String(reports), /invalid shared config identities/);

  assert.deepEqual(
    store.getHosts().filter(({ is_shared, credentials_mode }) => is_shared || credentials_mode),
    [],
  );

  for (const { local_id } of store.getHosts())
    if (store.getHost({ local_id })!.label !== "own") await store.deleteHosts([{ local_id }]);
  await save("unseen", { group: known });
  fixAfterPermissionDowngrade(store, { ...rolesOf(""), startedAt: 0 });
  assert.deepEqual(show(), [
    ["own", null],
    ["unseen", "known"],
  ]);
  // In a custom vault, the team's owner sees no records.
  fixAfterPermissionDowngrade(store, rolesOf("Owner"));
  assert.deepEqual(
    [show(), store.getGroups().map(({ label }) => label)],
    [[["own", null]], ["known", "new"]],
  );
});

test("a new record that was deleted before its response came is forgotten once its vault is closed", async (t) => {
  const device = await TestDevice.open(t, "here", new TestCloud(t), syncOptions("v5"));
  const { store } = device;
  await store.setHost(new Host({ label: "brief", ...TEAM_VAULT }));
  await device.sync({ isAnswerLost: true });
  await store.deleteHosts(store.getHosts());
  assert.ok(device.buildPush());
  fixAfterPermissionDowngrade(store, rolesOf("Member"));
  assert.equal(device.buildPush(), undefined);
});
