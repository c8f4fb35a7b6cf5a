import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { logout, type UnsentData } from "#shared/actions/account.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { followLatestLink, startTeam, Teammate } from "#testing/team.ts";
import { email, password, TestDevice } from "../account/test-account.ts";
import { ServiceProcess } from "../account/test-service-process.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import type { Store } from "../storage/store.ts";
import { makeHost } from "../storage/test-actions.ts";
import { describeRecords } from "../storage/test-device.ts";

const HOUR = 60 * 60 * 1000;

const storeOf = ({ facade }: Pick<TestDevice, "facade">) => facade.store as Store;
const find = (device: Pick<TestDevice, "facade">, id: number) => storeOf(device).getHost({ id })!;
const edit = (device: Pick<TestDevice, "facade">, id: number, changes: object) =>
  storeOf(device).setHost(find(device, id).clone(changes));

/** Devices whose clocks are wrong by hours. The service runs in a process of its own, with the right time. */
function useClocks(t: TestContext) {
  const now = () => performance.timeOrigin + performance.now();
  t.mock.timers.enable({ apis: ["Date"], now: now() });
  return {
    set: (hoursWrong: number, hoursAgo = 0) => t.mock.timers.setTime(now() + (hoursWrong - hoursAgo) * HOUR),
  };
}

test("edits made on devices that were offline are merged, whichever syncs first", async (t) => {
  const service = await ServiceProcess.start(t);
  const clocks = useClocks(t);
  const [first, second, third] = [
    await TestDevice.start(t, "first", service),
    await TestDevice.start(t, "second", service),
    await TestDevice.start(t, "third", service),
  ];
  const wrong = new Map([
    [first, 0],
    [second, 30],
    [third, -9000],
  ]);
  const sync = async (device: TestDevice) => {
    clocks.set(wrong.get(device)!);
    await device.sync();
  };
  await first.signUp();
  for (const device of [second, third]) await device.signIn();

  for (const order of [
    [first, second, third],
    [third, second, first],
    [second, first, third],
  ]) {
    const host = new Host({ label: "old", address: "old", ssh_config: { port: 1 } });
    await storeOf(first).setHost(host);
    for (const device of [first, second, third]) await sync(device);
    const { id } = storeOf(first).getHost(host)!;

    clocks.set(wrong.get(first)!, 3);
    await edit(first, id!, { address: "first", backspace: "first" });
    clocks.set(wrong.get(second)!, 2);
    await edit(second, id!, { address: "second", label: "second" });
    clocks.set(wrong.get(third)!, 1);
    await edit(third, id!, { ssh_config: { ...find(third, id!).ssh_config, port: 3 } });
    for (const device of [...order, ...order]) await sync(device);

    for (const device of order) {
      const { label, address, backspace, ssh_config } = find(device, id!);
      assert.deepEqual([label, address, backspace, ssh_config?.port], ["second", "second", "first", 3]);
      assert.equal(device.facade.store.syncApiService.hasUnsyncedEntities(), false);
      assert.deepEqual(describeRecords(device.facade.store), describeRecords(first.facade.store));
    }
  }

  // A later edit makes those of other fields no younger, also where another device makes it.
  const id = storeOf(first).getHosts()[0]!.id!;
  for (const [round, { editor, before = [], order }] of [
    { editor: second, order: [first, second] },
    { editor: second, order: [second, first] },
    { editor: second, before: [second], order: [second, first] },
    { editor: third, order: [second, third, first] },
    { editor: third, before: [second, third], order: [third, first] },
  ].entries()) {
    clocks.set(wrong.get(second)!, 3);
    await edit(second, id, { label: `older ${round}` });
    for (const device of before) await sync(device);
    clocks.set(wrong.get(editor)!, 1);
    await edit(editor, id, { address: `latest ${round}` });
    clocks.set(wrong.get(first)!, 2);
    await edit(first, id, { label: `newer ${round}` });
    for (const device of [...order, first, second, third]) await sync(device);
    for (const device of [first, second, third]) {
      const { label, address } = find(device, id);
      assert.deepEqual([label, address], [`newer ${round}`, `latest ${round}`]);
    }
  }

  // Nor does an edit make what it leaves as it is older, if the clock was wrong only then.
  clocks.set(wrong.get(second)!, 3);
  await edit(second, id, { address: "older" });
  clocks.set(wrong.get(third)!, 2);
  await edit(third, id, { address: "newer" });
  for (const device of [third, first]) await sync(device);
  clocks.set(-9000);
  await edit(first, id, { label: "set back" });
  for (const device of [first, second, third, first]) await sync(device);
  for (const device of [first, second, third]) {
    const { label, address } = find(device, id);
    assert.deepEqual([label, address], ["set back", "newer"]);
  }
});

test("an edit survives a restart, and a new password on another device", async (t) => {
  const service = await ServiceProcess.start(t);
  const here = await TestDevice.start(t, "here", service);
  const there = await TestDevice.start(t, "there", service);
  await here.signUp();
  const host = new Host({ label: "old", address: "old" });
  await storeOf(here).setHost(host);
  await here.sync();
  await there.signIn();
  await there.sync();
  const { id } = storeOf(here).getHost(host)!;

  await edit(there, id!, { label: "there" });
  there.facade.store.database.close();
  await there.facade.settings.initializeStorage();
  await there.facade.init({ isProgramStart: true });
  await edit(here, id!, { address: "here" });
  await here.facade.passwordChanges.changePasswordWithSecurityToken(password, "battery staple");
  await here.sync();
  await assert.rejects(there.sync());
  await there.signIn({ username: email, password: "battery staple" });
  await there.sync();
  await here.sync();
  for (const device of [here, there]) {
    const { label, address } = find(device, id!);
    assert.deepEqual([label, address], ["there", "here"]);
  }
});

test("an edit follows its record into another vault, and does not bring back a deleted one", async (t) => {
  const service = await ServiceProcess.start(t);
  const { owner } = await startTeam(t, service);
  const other = await Teammate.signIn(t, service, owner.email);
  const hosts = ["moved", "deleted"].map((label) => new Host({ label, address: "old" }));
  for (const host of hosts) await owner.store.setHost(host);
  await owner.sync();
  await other.sync();
  const [moved, deleted] = hosts.map((host) => owner.store.getHost(host)!.id!);

  await edit(owner, moved!, { ...owner.inVault("Team"), credentials_mode: "credentials_sharing" });
  await owner.store.deleteHosts([{ id: deleted! }]);
  await owner.sync();
  await edit(other, moved!, { address: "new", ssh_config: { port: 2222 } });
  await edit(other, deleted!, { address: "new" });
  for (const device of [other, owner, other]) await device.sync();
  for (const device of [other, owner]) {
    const { address, is_shared, credentials_mode, ssh_config } = find(device, moved!);
    assert.deepEqual(
      [address, is_shared, credentials_mode, ssh_config?.port, ssh_config?.is_shared],
      ["new", true, "credentials_sharing", 2222, true],
    );
    assert.equal(device.store.getHosts().length, 1);
    assert.equal(device.facade.store.syncApiService.hasUnsyncedEntities(), false);
  }
});

test("after a reset, the new account gets the latest state of each record, whichever device comes first", async (t) => {
  const service = await ServiceProcess.start(t);
  const [fresh, stale] = [
    await TestDevice.start(t, "fresh", service),
    await TestDevice.start(t, "stale", service),
  ];
  const clocks = useClocks(t);
  await fresh.signUp();
  clocks.set(0, 2);
  const hosts = ["first", "second"].map(
    (label) => new Host({ label, address: "old", ssh_config: { port: 1 } }),
  );
  for (const host of hosts) await storeOf(fresh).setHost(host);
  clocks.set(0);
  await fresh.sync();
  await stale.signIn();
  await stale.sync();
  clocks.set(0, 1);
  const [{ ssh_config, ...first }] = storeOf(fresh).getHosts() as [Host];
  await edit(fresh, first.id!, { address: "new", ssh_config: { ...ssh_config, port: 2 } });
  clocks.set(0);
  await fresh.sync();

  for (const order of [
    [fresh, stale],
    [stale, fresh],
  ]) {
    await fresh.facade.api.resetPassword(email);
    await followLatestLink(service, email);
    await order[0]!.facade.auth.signUp({ email, password });
    for (const device of order) {
      await device.signIn();
      await device.sync();
    }
    await order[0]!.sync();
    for (const device of order) {
      const states = storeOf(device)
        .getHosts()
        .map((host) => [host.label, host.address, host.ssh_config?.port])
        .sort();
      assert.deepEqual(states, [
        ["first", "new", 2],
        ["second", "old", 1],
      ]);
    }
  }
});

test("a team's owner who resets the account keeps what the device holds of the team", async (t) => {
  const service = await ServiceProcess.start(t);
  const { owner, add } = await startTeam(t, service);
  const bob = await add("bob");
  const identity = { is_visible: false, username: "root", password: "team password" };
  const place = { credentials_mode: "credentials_sharing", ...owner.inVault("Team") } as const;
  const group = new Group({ label: "servers", ...place });
  await owner.store.setGroup(group);
  const host = { label: "web", address: "a", tags: ["eu"], ssh_config: { identity }, ...place };
  await owner.store.setHost(new Host({ ...host, group: owner.store.getGroup(group)! }));
  await owner.sync();

  await owner.facade.api.resetPassword(owner.email);
  await followLatestLink(service, owner.email);
  await assert.rejects(owner.ask(logout, {}), ({ unsent }: { unsent: UnsentData }) => {
    assert.deepEqual(
      unsent.map(({ count, singular }) => `${count} ${singular}`),
      ["1 host", "1 group"],
    );
    return true;
  });
  await owner.facade.auth.signUp({ email: owner.email, password });
  await owner.device.signIn({ username: owner.email });
  await owner.sync();
  const other = await Teammate.signIn(t, service, owner.email);
  for (const { store } of [owner, other]) {
    const hosts = store.getHosts().map(({ label, is_shared, tags, ssh_config, group }) => {
      return [label, is_shared, tags, ssh_config?.identity?.password, group?.label];
    });
    assert.deepEqual(hosts, [["web", false, ["eu"], "team password", "servers"]]);
  }

  // The team goes on for the others, who have the records themselves and no copies.
  await owner.store.deleteHosts(owner.store.getHosts());
  await owner.sync();
  await bob.catchUp();
  const kept = bob.store.getHosts().map(({ label, ssh_config }) => [label, ssh_config?.identity?.password]);
  assert.deepEqual(kept, [["web", "team password"]]);
});

test("a service put back from a backup gets again what it has lost, once a device edits that", async (t) => {
  const service = await ServiceProcess.start(t);
  const { owner, add } = await startTeam(t, service);
  const bob = await add("bob");
  await owner.store.setHost(makeHost("old"));
  await owner.sync();
  const putBack = await service.backUp(t);

  const place = { ...owner.inVault("Team"), credentials_mode: "credentials_sharing" } as const;
  const group = new Group({ ...place, label: "group" });
  await owner.store.setGroup(group);
  for (const label of ["shared", "other"]) await owner.store.setHost(makeHost(label, group).clone(place));
  for (const label of ["personal", "left"]) await owner.store.setHost(makeHost(label));
  const old = owner.store.getHosts().find(({ label }) => label === "old")!;
  await owner.store.setHost(old.clone({ label: "old, edited" }));
  for (const user of [owner, bob]) await user.sync();
  await putBack();

  for (const [user, name] of [
    [bob, "shared"],
    [owner, "personal"],
  ] as const) {
    const host = user.store.getHosts().find(({ label }) => label === name)!;
    await user.store.setHost(host.clone({ label: `${name}, edited` }));
    await user.sync();
  }
  const laptop = await Teammate.signIn(t, service, owner.email);
  const describe = ({ store }: Teammate) =>
    store
      .getHosts()
      .map(({ label, group, tags, ssh_config }) => [
        label,
        group?.label,
        tags,
        ssh_config?.identity?.password,
      ])
      .sort();
  const password = "secret of a host";
  const shared = ["other", "shared, edited"].map((label) => [label, "group", ["eu"], password]);
  const personal = ["left", "old, edited", "personal, edited"].map((label) => [
    label,
    undefined,
    ["eu"],
    password,
  ]);
  assert.deepEqual(describe(bob), shared);
  for (const device of [owner, laptop]) assert.deepEqual(describe(device), [...shared, ...personal].sort());
});

test("lost records that name each other, or that only others may send, hold up no sync", async (t) => {
  const service = await ServiceProcess.start(t);
  const { owner, add } = await startTeam(t, service);
  const [bob, viewer] = [await add("bob"), await add("viewer", "Member")];
  const team = [owner, bob, viewer];
  const putBack = await service.backUp(t);

  const place = owner.inVault("Team");
  const find = (label: string) => owner.store.getGroups().find((group) => group.label === label)!;
  for (const label of ["inner", "outer"]) await owner.store.setGroup(new Group({ ...place, label }));
  await owner.store.setGroup(find("inner").clone({ parent_group: find("outer") }));
  for (const label of ["kept", "deleted"])
    await owner.store.setHost(makeHost(label, find("inner")).clone(place));
  for (const user of team) await user.sync();
  await putBack();

  const ownLogin = { is_visible: false, username: "viewer", password: "own" };
  const [seen] = viewer.store.getHosts().filter(({ label }) => label === "kept");
  await viewer.store.setHost(seen!.clone({ ssh_config: { ...seen!.ssh_config, identity: ownLogin } }));
  await bob.store.deleteHosts(bob.store.getHosts().filter(({ label }) => label === "deleted"));
  await owner.store.setHost(makeHost("new", find("inner")).clone(place));
  for (const user of [viewer, bob, owner, viewer, bob]) await user.sync();
  const laptop = await Teammate.signIn(t, service, viewer.email);
  for (const { store } of [owner, bob, laptop]) {
    const hosts = store
      .getHosts()
      .map(({ label, group }) => [label, group?.label, group?.parent_group?.label]);
    assert.deepEqual(hosts.sort(), [
      ["kept", "inner", "outer"],
      ["new", "inner", "outer"],
    ]);
  }
  const logins = laptop.store
    .getHosts()
    .map(({ label, ssh_config }) => [label, ssh_config?.identity?.username]);
  assert.equal(new Map(logins as [string, string][]).get("kept"), "viewer");
});

test("a device pulls everything once after its program has been updated to another way of syncing", async (t) => {
  const service = await startTestCloud(t);
  const ada = await Teammate.signUp(t, service, "ada");
  await ada.store.setHost(makeHost("host"));
  await ada.sync();
  const { hosts } = ada.store.collections;
  const syncWithout = async () => {
    hosts.hardDestroy([...hosts.models]);
    await ada.sync();
    return hosts.length;
  };
  LocalStorage.setDeprecatedLastSyncVersion(1);
  assert.deepEqual([await syncWithout(), await syncWithout()], [1, 0]);
});
