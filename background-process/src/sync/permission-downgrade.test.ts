import assert from "node:assert/strict";
import { test } from "node:test";
import { crashReporting } from "#shared/logger/logger.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { VaultKeyMap } from "../encryption/vault-key-map.ts";
import { TestCloud } from "../storage/test-cloud.ts";
import { syncOptions, TEAM_VAULT, TestDevice } from "../storage/test-device.ts";
import { fixAfterPermissionDowngrade } from "./permission-downgrade.ts";

const rolesOf = (role: string) => new VaultKeyMap([[TEAM_VAULT.encrypted_with, role]]);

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

  fixAfterPermissionDowngrade(store, rolesOf(""));
  assert.deepEqual([show(), store.getGroups().map(({ label }) => label)], [[["own", null]], ["known"]]);
});
