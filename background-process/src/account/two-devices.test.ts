import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { changeUsername, confirmEmail, login } from "#shared/actions/account.ts";
import { Group } from "#shared/records/group.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { getSyncKeysAndIdentities, sync, toggleSyncKeysAndIdentities } from "#shared/state/sync.ts";
import { followLatestLink, Teammate } from "#testing/team.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import type { Store } from "../storage/store.ts";
import { actAtRandom, drawNumbers, makeHost } from "../storage/test-actions.ts";
import { describeRecords } from "../storage/test-device.ts";
import { CancelledSyncError } from "../sync/sync-service.ts";
import { email, password, TestDevice } from "./test-account.ts";
import { ServiceProcess } from "./test-service-process.ts";

/** Syncs until no device has changes left; all devices must then hold the same records. */
async function settle(...devices: TestDevice[]): Promise<void> {
  for (let round = 0; round < 3; round++) for (const device of devices) await device.sync();
  const [first, ...others] = devices.map(({ facade }) => describeRecords(facade.store));
  for (const other of others) assert.deepEqual(other, first);
  for (const { facade } of devices) assert.equal(facade.store.syncApiService.hasUnsyncedEntities(), false);
}

const labelsOf = ({ facade }: Pick<TestDevice, "facade">) =>
  facade.store
    .getHosts()
    .map(({ label }) => label)
    .sort();

for (const isSocket of [false, true]) {
  test(`devices end equal, whatever happens while they sync over ${isSocket ? "the sync socket" : "REST"}`, async (t) => {
    const service = await startTestCloud(t);
    const here = await TestDevice.start(t, "here", service);
    await here.signUp();
    service.setAccount(email, { features: { websocket_sync: isSocket } });
    const there = await TestDevice.start(t, "there", service);
    await there.signIn();
    const draw = drawNumbers(7);
    for (let step = 0; step < 60; step++) {
      const device = draw(3) ? here : there;
      const store = device.facade.store as Store;
      if (draw(3)) await actAtRandom(store, draw, { isInTeam: false });
      else if (draw(5) === 0) service.answerNext(isSocket ? "sync-socket" : "sync", "lost");
      // The sync is not awaited: the next change happens while it runs, and the next sync cancels it.
      const running = device.sync().catch((error) => error);
      if (draw(2)) await delay(draw(20));
      if (draw(2)) await running;
    }
    await settle(here, there);
    assert.ok(labelsOf(here).length > 0);
  });
}

test("a service that is killed at any moment neither loses nor duplicates records", async (t) => {
  const service = await ServiceProcess.start(t);
  const here = await TestDevice.start(t, "here", service);
  await here.signUp();
  const there = await TestDevice.start(t, "there", service);
  await there.signIn();
  const store = here.facade.store as Store;
  const expected: string[] = [];
  for (let round = 0; round < 12; round++) {
    const group = new Group({ label: `group ${round}` });
    await store.setGroup(group);
    for (let number = 0; number < 20; number++) {
      const label = `${round}-${number}`;
      expected.push(label);
      await store.setHost(makeHost(label, group));
    }
    const running = here.sync().catch((error) => error);
    await delay(Math.random() * 60);
    await service.kill();
    await running;
    await service.restart();
  }
  await settle(here, there);
  assert.deepEqual([labelsOf(here), labelsOf(there)], [expected.sort(), expected.sort()]);
});

test("after a refused push the device pulls, repairs and sends its pending changes again", async (t) => {
  const service = await startTestCloud(t);
  const here = await TestDevice.start(t, "here", service);
  await here.signUp();
  const store = here.facade.store as Store;
  const [edited, deleted] = [makeHost("edited"), makeHost("deleted")];
  for (const host of [edited, deleted]) await store.setHost(host);
  await here.sync();
  edited.label = "edited since";
  await store.setHost(edited);
  await store.deleteHosts([deleted]);
  await store.setHost(makeHost("new"));
  service.answerNext("sync", 400);
  await here.sync();
  const there = await TestDevice.start(t, "there", service);
  await there.signIn();
  await settle(here, there);
  assert.deepEqual(labelsOf(there), ["edited since", "new"]);
});

/** Two devices of one account. */
async function startTwoDevices(t: TestContext) {
  const service = await startTestCloud(t);
  const here = await TestDevice.start(t, "here", service);
  const there = await TestDevice.start(t, "there", service);
  await here.signUp();
  await there.signIn();
  return [here, there, service] as const;
}

test("the next log-in on another device names the account's new e-mail address", async (t) => {
  const [here, there] = await startTwoDevices(t);
  const { token } = await here.facade.getSecurityToken(password);
  await here.facade.auth.changeUsername("ada@example.org", token);
  await there.sync();
  assert.equal(there.facade.settings.getDeprecatedUserStr(), "ada@example.org");
});

test("a newer sync replaces the running one", async (t) => {
  const service = await startTestCloud(t);
  const here = await TestDevice.start(t, "here", service);
  await here.signUp();
  const profile = await here.facade.auth.updateUserProfile();
  service.answerNext("getSettings", "silence");
  const first = here.facade.sync(profile).catch((error) => error);
  while (service.countWaiting("getSettings") > 0) await delay(5, undefined, { signal: t.signal });
  await here.facade.sync(profile);
  assert.ok((await first) instanceof CancelledSyncError);
});

test("account-wide settings reach all devices, and the latest change wins", async (t) => {
  const [here, there, service] = await startTwoDevices(t);
  const sync = async ({ facade }: TestDevice, changes?: object) =>
    (await facade.sync(await facade.auth.updateUserProfile(), changes))?.settingsChanges;
  for (const device of [here, there]) await sync(device);
  assert.equal(await sync(here), undefined);

  assert.equal((await sync(here, { color_scheme: "first" }))?.color_scheme, "first");
  assert.equal((await sync(there, { color_scheme: "too late" }))?.color_scheme, "first");
  assert.equal((await sync(there, { color_scheme: "second" }))?.color_scheme, "second");
  // A newer sync replaces the one that has fetched the settings.
  service.answerNext("getDataSync", "silence");
  const replaced = sync(here).catch((error) => error);
  while (service.countWaiting("getDataSync") > 0) await delay(5, undefined, { signal: t.signal });
  assert.equal((await sync(here))?.color_scheme, "second");
  assert.ok((await replaced) instanceof CancelledSyncError);
  assert.equal(await sync(here), undefined);

  await here.facade.store.setSshKey(new SshKey({ label: "key", private_key: "secret" }));
  const labels = () => there.facade.store.getSshKeys().map(({ label }) => label);
  await here.facade.synchronization.userSettings.push({ synchronize_key: false });
  for (const device of [here, there]) await sync(device);
  assert.deepEqual(labels(), []);
  await there.facade.synchronization.userSettings.push({ synchronize_key: true });
  for (const device of [here, there]) await sync(device);
  assert.deepEqual(labels(), ["key"]);
});

test("key sync that is switched during a sync stays as the user has switched it", async (t) => {
  const service = await startTestCloud(t);
  const user = await Teammate.signUp(t, service, "ada");
  const other = await Teammate.signIn(t, service, user.email);
  await other.ask(toggleSyncKeysAndIdentities, true);

  const { api } = user.facade;
  const [reached, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const pull = api.getDataSync;
  t.mock.method(api, "getDataSync", async (...request: Parameters<typeof pull>) => {
    reached.resolve();
    await released.promise;
    return pull.apply(api, request);
  });
  const running = user.ask(sync, "does-not-block-ui");
  await reached.promise;
  await user.ask(toggleSyncKeysAndIdentities, false);
  released.resolve();
  await running;
  assert.equal(getSyncKeysAndIdentities(user.state), false);
});

test("nobody gets a device's records with the former address of its user", async (t) => {
  const service = await startTestCloud(t);
  const user = await Teammate.signUp(t, service, "ada");
  const other = await Teammate.signIn(t, service, user.email);
  await other.store.setHost(makeHost("hers"));
  const username = "lovelace@example.com";
  await user.ask(changeUsername, { username, password });
  await user.ask(confirmEmail, undefined);
  await followLatestLink(service, username);
  await Teammate.signUp(t, service, "ada");

  await assert.rejects(other.ask(login, { ...other.login, isReLogin: true }), { message: /another account/ });
  assert.deepEqual(labelsOf(other), ["hers"]);
});
