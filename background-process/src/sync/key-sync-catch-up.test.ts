import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { Proxy } from "#shared/records/proxy.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { email, password, TestDevice } from "../account/test-account.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { makeHost } from "../storage/test-actions.ts";
import { moveRecords } from "../vaults/test-moves.ts";

const switchKeySync = ({ facade }: TestDevice, synchronize_key: boolean) =>
  facade.synchronization.userSettings.push({ synchronize_key });

const configOf = ({ facade }: TestDevice, label = "host") =>
  facade.store
    .getHosts()
    .find((host) => host.label === label)!
    .getMergedSshConfig();

async function editPassword({ facade: { store } }: TestDevice): Promise<void> {
  const host = store.getHosts()[0]!.clone();
  host.ssh_config!.identity!.password = "edited";
  await store.setHost(host);
}

/** Both devices have a host with its password, and then key sync goes off. */
async function startWithoutKeySync(t: TestContext, schema: "v3" | "v5") {
  const service = await startTestCloud(t);
  const there = await TestDevice.start(t, "there", service);
  await there.facade.auth.signUp({ email, password });
  service.setAccount(email, { schema });
  await there.signIn();
  const here = await TestDevice.start(t, "here", service);
  await here.signIn();
  await here.facade.store.setHost(makeHost("host"));
  const syncBoth = async () => {
    for (const device of [here, there, here]) await device.sync();
  };
  await syncBoth();
  await switchKeySync(here, false);
  await syncBoth();
  const newcomer = async (fields = {}) => {
    const third = await TestDevice.start(t, "third", service);
    await third.signIn(fields);
    await third.sync();
    return third;
  };
  return { service, here, there, syncBoth, newcomer };
}

test("what was changed while key sync was off reaches the other device after", async (t) => {
  const { service, here, there, syncBoth } = await startWithoutKeySync(t, "v5");
  await editPassword(here);
  const proxy = { hostname: "proxy", identity: { is_visible: false, username: "gate" } };
  await here.facade.store.setHost(new Host({ label: "behind", ssh_config: { proxy } }));
  await here.facade.store.setSshKey(new SshKey({ label: "key", private_key: "secret" }));
  await syncBoth();
  // Sending everything must not make the other device's stale keys count as edited.
  await there.facade.syncAllData(await there.facade.auth.updateUserProfile());
  await switchKeySync(here, true);
  await here.sync();
  // The other device learns of the switch in a sync that fails before it has caught up.
  service.answerNext("getDataSync", 500);
  await assert.rejects(there.sync(), { status: 500 });
  await syncBoth();
  for (const device of [here, there]) {
    const keys = device.facade.store.getSshKeys().map(({ label }) => label);
    const found = [
      configOf(device).identity.password,
      configOf(device, "behind").proxy?.identity?.username,
      keys,
    ];
    assert.deepEqual(found, ["edited", "gate", ["key"]]);
  }
});

const typed = (username: string) => new Identity({ is_visible: false, username, password: "secret" });

async function editProxy({ facade: { store } }: TestDevice, changes: Partial<Proxy>): Promise<void> {
  const host = store.getHosts()[0]!.clone();
  host.ssh_config!.proxy = new Proxy({ ...host.ssh_config!.proxy, ...changes });
  await store.setHost(host);
}

const setProxyLogin = (device: TestDevice, identity: Identity | null) =>
  editProxy(device, { hostname: "proxy", identity });

function assertProxy(devices: TestDevice[], hostname: string, username: string): void {
  for (const device of devices) {
    const { proxy } = configOf(device);
    assert.deepEqual([proxy?.hostname, proxy?.identity?.username], [hostname, username]);
  }
}

test("a proxy's login that was typed in while key sync was off outlasts the former one", async (t) => {
  const { here, there, syncBoth } = await startWithoutKeySync(t, "v5");
  const setLogin = async (username: string) => {
    await setProxyLogin(here, typed(username));
    await syncBoth();
  };
  await switchKeySync(here, true);
  await syncBoth();
  await setLogin("former");
  await switchKeySync(here, false);
  await syncBoth();
  await setLogin("new");
  await switchKeySync(here, true);
  // The other device still has the former login, and the service has none.
  for (let round = 0; round < 2; round++) await there.sync();
  await syncBoth();
  for (const device of [here, there]) assert.equal(configOf(device).proxy?.identity?.username, "new");
});

for (const first of ["here", "there"] as const)
  test(`of two logins that a proxy was given while key sync was off the later one counts, if the device ${first} syncs first`, async (t) => {
    const { syncBoth, ...devices } = await startWithoutKeySync(t, "v5");
    const { here, there } = devices;
    t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
    await setProxyLogin(there, typed("older"));
    await syncBoth();
    t.mock.timers.tick(60_000);
    await setProxyLogin(here, typed("newer"));
    await syncBoth();
    await switchKeySync(here, true);
    await devices[first].sync();
    await syncBoth();
    await syncBoth();
    for (const device of [here, there]) assert.equal(configOf(device).proxy?.identity?.username, "newer");
  });

test("a proxy's login that was removed stays so when a device comes that had an older one", async (t) => {
  const { here, there, syncBoth } = await startWithoutKeySync(t, "v5");
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  for (const device of [there, here]) {
    await setProxyLogin(device, typed("typed in"));
    await syncBoth();
  }
  await switchKeySync(here, true);
  await here.sync();
  t.mock.timers.tick(60_000);
  await setProxyLogin(here, null);
  await syncBoth();
  await syncBoth();
  for (const device of [here, there]) assert.equal(configOf(device).proxy?.identity, null);
});

test("a proxy's login reaches the other device though a move in the same push has to wait", async (t) => {
  const service = await startTestCloud(t);
  const { owner: here } = await startTeam(t, service);
  const there = await Teammate.signIn(t, service, here.email);
  const syncBoth = async () => {
    for (const device of [here, there, here, there]) await device.sync();
  };
  const moving = ({ store }: Teammate) => store.getHosts().find(({ label }) => label === "moving")!;
  await switchKeySync(here.device, false);
  await syncBoth();
  const proxy = { hostname: "proxy", identity: { is_visible: false, username: "gate" } };
  await here.store.setHost(new Host({ label: "behind", ssh_config: { proxy } }));
  await here.store.setHost(makeHost("moving"));
  await syncBoth();

  await moveRecords(here.store, here.inVault("Team"), [moving(here)]);
  await switchKeySync(here.device, true);
  service.answerNext("sync", 500);
  await assert.rejects(here.sync());
  const { ssh_config } = moving(there);
  await there.store.setHost(moving(there).clone({ ssh_config: { ...ssh_config, port: 2201 } }));
  await there.sync();
  await syncBoth();
  for (const device of [here, there]) {
    assert.equal(configOf(device.device, "behind").proxy?.identity?.username, "gate");
    assert.deepEqual([moving(device).is_shared, moving(device).ssh_config?.port], [true, 2201]);
  }
});

test("a device that was off gets what was sent before it caught up", async (t) => {
  const { here, there, syncBoth } = await startWithoutKeySync(t, "v5");
  await editPassword(here);
  await switchKeySync(here, true);
  await here.sync();
  await switchKeySync(here, false);
  await there.sync();
  await switchKeySync(there, true);
  await syncBoth();
  assert.equal(configOf(there).identity.password, "edited");
});

test("keys that the service has under a former password are sent again", async (t) => {
  const { here, newcomer } = await startWithoutKeySync(t, "v3");
  const newPassword = "battery staple";
  await here.facade.passwordChanges.changePassword({ oldPassword: password, newPassword });
  await switchKeySync(here, true);
  await here.sync();
  assert.equal(configOf(await newcomer({ password: newPassword })).identity.password, "secret of a host");
});

test("keys that the service has in the older form of an account that has moved on are sent again", async (t) => {
  const { service, here } = await startWithoutKeySync(t, "v3");
  service.setAccount(email, { schema: "v5" });
  await switchKeySync(here, true);
  await here.sync();
  const { identity_set } = await here.facade.api.getDataSync({});
  assert.deepEqual(
    identity_set?.map(({ content }) => typeof content),
    ["string"],
  );
});

/** Here the logins are replaced, and key sync goes off before the other device hears more than that the former ones are gone. */
async function replaceLogins(t: TestContext, schema: "v3" | "v5") {
  const devices = await startWithoutKeySync(t, schema);
  const { here, there, syncBoth } = devices;
  await switchKeySync(here, true);
  const { store } = here.facade;
  const host = store.getHosts()[0]!.clone({ telnet_config: {} });
  const group = new Group({ label: "group", ssh_config: {} });
  const mine = new Identity({ is_visible: true, label: "mine" });
  const setLogins = async (name: string) => {
    for (const config of [host.ssh_config, host.telnet_config, group.ssh_config])
      config!.identity = typed(name);
    await store.setHost(host);
    await store.setGroup(group);
    const former = mine.ssh_key;
    mine.ssh_key = new SshKey({ label: name, private_key: name });
    await store.setSshKey(mine.ssh_key);
    await store.setIdentity(mine);
    if (former) await store.deleteSshKey(former);
  };
  await setLogins("former");
  await syncBoth();
  await setLogins("new");
  await here.sync();
  await switchKeySync(here, false);
  for (let round = 0; round < 2; round++) await there.sync();
  return { ...devices, ownLogin: { id: mine.id } };
}

for (const schema of ["v3", "v5"] as const)
  test(`logins that were replaced before key sync went off are on all devices after, in schema ${schema}`, async (t) => {
    const { here, there, syncBoth, ownLogin } = await replaceLogins(t, schema);
    const { store } = there.facade;
    await store.setIdentity(store.getIdentity(ownLogin)!.clone({ label: "renamed" }));
    await switchKeySync(here, true);
    for (const device of [there, here, there]) await device.sync();
    await syncBoth();
    for (const { facade } of [here, there]) {
      const [host, group] = [facade.store.getHosts()[0]!, facade.store.getGroups()[0]!];
      const logins = [host.ssh_config, host.telnet_config, group.ssh_config].map(
        (config) => config?.identity?.username,
      );
      const { label, ssh_key } = facade.store.getIdentity(ownLogin)!;
      assert.deepEqual([...logins, label, ssh_key?.label], ["new", "new", "new", "renamed", "new"]);
    }
  });

for (const first of ["here", "there"] as const)
  test(`what is done without key sync to a host that has lost its login counts, if the device ${first} syncs first`, async (t) => {
    const { syncBoth, ...devices } = await replaceLogins(t, "v5");
    const { store } = devices.there.facade;
    const group = store.getGroups()[0]!.clone();
    group.ssh_config!.identity = typed("typed in since");
    await store.setGroup(group);
    await store.deleteHosts(store.getHosts());
    await syncBoth();
    await switchKeySync(devices.here, true);
    await devices[first].sync();
    // Only the deleted host had such a link. The other device may never come back to clear it away.
    assert.equal(devices[first].facade.store.collections.telnet_config_identities.length, 0);
    await syncBoth();
    await syncBoth();
    for (const { facade } of [devices.here, devices.there]) {
      assert.equal(facade.store.getGroups()[0]!.ssh_config?.identity?.username, "typed in since");
      assert.equal(facade.store.collections.telnet_config_identities.length, 0);
    }
  });

test("a host that was taken off its login while key sync was off stays so", async (t) => {
  const { here, there, syncBoth } = await startWithoutKeySync(t, "v5");
  await switchKeySync(here, true);
  const setLogin = async ({ facade: { store } }: TestDevice, identity: Identity | null) => {
    const host = store.getHosts()[0]!.clone();
    host.ssh_config!.identity = identity;
    await store.setHost(host);
  };
  await setLogin(here, new Identity({ is_visible: true, label: "mine", username: "me" }));
  await syncBoth();
  assert.equal(configOf(there).identity.username, "me");
  await switchKeySync(here, false);
  await syncBoth();
  await setLogin(there, null);
  await switchKeySync(here, true);
  await syncBoth();
  await syncBoth();
  for (const { facade } of [here, there])
    assert.equal(facade.store.getHosts()[0]!.ssh_config?.identity ?? null, null);
});

test("a proxy's login that was typed in while key sync was off outlasts an edit of the proxy that is not sent yet", async (t) => {
  const { here, there, syncBoth } = await startWithoutKeySync(t, "v5");
  await switchKeySync(here, true);
  await setProxyLogin(here, typed("former"));
  await syncBoth();
  await switchKeySync(here, false);
  await syncBoth();
  await setProxyLogin(here, typed("new"));
  await here.sync();
  await editProxy(here, { hostname: "edited" });
  await switchKeySync(there, true);
  await there.sync();
  await syncBoth();
  assertProxy([here, there], "edited", "new");
});

test("a proxy's new login is not taken away by a device that has missed it and edited the proxy", async (t) => {
  const { here, there, syncBoth } = await startWithoutKeySync(t, "v5");
  await switchKeySync(here, true);
  await setProxyLogin(here, typed("former"));
  await syncBoth();
  await setProxyLogin(here, typed("new"));
  await here.sync();
  await switchKeySync(here, false);
  // The proxy goes up without its login.
  await editProxy(here, { hostname: "moved" });
  await here.sync();
  await editProxy(there, { hostname: "edited offline" });
  await switchKeySync(here, true);
  await there.sync();
  await syncBoth();
  assertProxy([here, there], "edited offline", "new");
});

test("a proxy's login that was chosen from the Keychain just before key sync went off stays chosen", async (t) => {
  const { here, there, syncBoth } = await startWithoutKeySync(t, "v5");
  await switchKeySync(here, true);
  const choose = async (username: string) => {
    const identity = new Identity({ is_visible: true, label: username, username });
    await here.facade.store.setIdentity(identity);
    await setProxyLogin(here, identity);
  };
  await choose("former");
  await syncBoth();
  await choose("new");
  await here.sync();
  await switchKeySync(here, false);
  await there.sync();
  await editProxy(here, { hostname: "edited" });
  await here.sync();
  await switchKeySync(there, true);
  await there.sync();
  await syncBoth();
  assertProxy([here, there], "edited", "new");
});

test("a proxy's login that was taken off without key sync does not come back from a device that was off meanwhile", async (t) => {
  const { here, syncBoth } = await startWithoutKeySync(t, "v5");
  await switchKeySync(here, true);
  const identity = new Identity({ is_visible: true, label: "mine", username: "me" });
  await here.facade.store.setIdentity(identity);
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  await setProxyLogin(here, identity);
  await syncBoth();
  await switchKeySync(here, false);
  await here.sync();
  t.mock.timers.tick(60_000);
  await setProxyLogin(here, null);
  await here.sync();
  await switchKeySync(here, true);
  await here.sync();
  for (let round = 0; round < 2; round++) await syncBoth();
  assert.equal(configOf(here).proxy?.identity ?? null, null);
});
