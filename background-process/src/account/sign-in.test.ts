import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { changeUsername, emailSignUp, login, logout, type UnsentData } from "#shared/actions/account.ts";
import { inviteTeamMember, modifyTeam } from "#shared/actions/team.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { getSyncKeysAndIdentities, toggleSyncKeysAndIdentities } from "#shared/state/sync.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { followLatestLink, startTeam, Teammate } from "#testing/team.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { makeHost } from "../storage/test-actions.ts";
import { moveRecords } from "../vaults/test-moves.ts";
import { getDeviceToken, setDeviceToken } from "./device-info.ts";
import { email, password, TestDevice } from "./test-account.ts";

/** A device's own line to a service. It can lead to another one later, to which the device has then moved. */
async function startMovableLine<Service extends { address: string }>(t: TestContext, from: Service) {
  const portOf = ({ address }: { address: string }) => Number(new URL(address).port);
  const line = await startTcpRelay(t, portOf(from));
  return {
    service: { ...from, address: `http://127.0.0.1:${line.port}` },
    moveTo(next: { address: string }) {
      line.redirect(portOf(next));
      line.cut();
    },
  };
}

const labelsOf = ({ facade }: TestDevice) => facade.store.getHosts().map(({ label }) => label);

test("the password's hash is not sent for a user who is known to have schema v5", async (t) => {
  const service = await startTestCloud(t);
  const here = await TestDevice.start(t, "here", service);
  const other = "bob@example.com";
  await here.facade.auth.signUp({ email: other, password });
  await here.signUp();
  for (const each of [email, other]) service.setAccount(each, { schema: "v3" });
  for (const operation of ["login", "getSecurityToken"]) service.answerNext(operation, 418);

  const { account } = await here.facade.auth.updateUserProfile();
  assert.equal(account.feature_toggles?.encryption_schema, "v5");
  await assert.rejects(here.signIn({ username: email.toUpperCase() }), { name: "SafeToLogError" });
  await assert.rejects(here.facade.getSecurityToken(password), { name: "SafeToLogError" });
  // Only these two get as far as the older sign-in.
  await assert.rejects(here.signIn({ username: other }), { status: 418 });
  LocalStorage.setDeprecatedEncryptionSchema("v3");
  await here.signIn();
});

test("a log-in's answer cannot take a known account back to schema v3", async (t) => {
  const service = await startTestCloud(t);
  const here = await TestDevice.start(t, "here", service);
  await here.signUp();
  const login = { username: email, password };
  const { credentials, bulk_account } = await here.facade.auth.login(login);
  // With another id, the device also forgets what it knew of the user.
  const account = { ...bulk_account.account, user_id: 999, feature_toggles: { encryption_schema: "v3" } };
  t.mock.method(here.facade.gRPCApi, "login", async () => ({ credentials, bulk_account: { account } }));

  const answer = await here.facade.auth.login(login);
  assert.equal(answer.bulk_account.account.feature_toggles?.encryption_schema, "v5");
});

test("signing in as somebody else leaves none of the first account's records", async (t) => {
  const service = await startTestCloud(t);
  const here = await TestDevice.start(t, "here", service);
  await here.signUp();
  await here.facade.store.setHost(makeHost("sent"));
  await here.sync();
  await here.facade.store.setHost(makeHost("unsent"));
  await here.signIn();
  assert.equal(labelsOf(here).length, 2);

  const username = "bob@example.com";
  await here.facade.auth.signUp({ email: username, password });
  await here.signIn({ username });
  assert.equal(here.facade.store.syncApiService.hasSyncableEntities(), false);
});

test("a reset by a new address that was never confirmed leaves the device's records to the new account", async (t) => {
  const service = await startTestCloud(t);
  const user = await Teammate.signUp(t, service, "ada@former-job.example");
  const { device, facade } = user;
  await facade.store.setHost(makeHost("kept"));
  await device.sync();
  const username = "ada@home.example";
  await user.ask(changeUsername, { username, password });
  await facade.api.resetPassword(username);
  await followLatestLink(service, username);
  await facade.auth.signUp({ email: username, password });
  await device.signIn({ username });
  assert.deepEqual(labelsOf(device), ["kept"]);
});

for (const isFirst of [false, true]) {
  const place = isFirst ? "first" : "later";
  test(`whoever moves to another service, and is the ${place} there, takes along what the devices hold`, async (t) => {
    const [own, shared] = [await startTestCloud(t), await startTestCloud(t)];
    const { service, moveTo } = await startMovableLine(t, own);
    const ada = await Teammate.signUp(t, service, "ada");
    const laptop = await Teammate.signIn(t, service, ada.email);
    const comeTo = async (next: { address: string }) => {
      moveTo(next);
      await ada.ask(login, { ...ada.login, isReLogin: true });
      await ada.sync();
    };
    await ada.ask(toggleSyncKeysAndIdentities, false);
    await ada.store.setSshKey(new SshKey({ label: "key", private_key: "secret" }));
    await ada.store.setHost(makeHost("host"));
    for (const device of [ada, laptop]) await device.sync();
    await laptop.store.setHost(laptop.store.getHosts()[0]!.clone({ address: "unsent" }));
    if (!isFirst) {
      const bob = await Teammate.signUp(t, shared, "bob");
      // Older services have given each first account the same id.
      for (const { facade } of [ada, laptop]) await facade.settings.setDeprecatedUserId(bob.userId);
    }
    moveTo(shared);

    // The service fails once the account is made, and the user goes back for a while.
    shared.answerNext("setKeyPair", 500);
    await assert.rejects(ada.ask(emailSignUp, { email: ada.email, password }));
    for (const next of isFirst ? [own, shared] : [shared]) await comeTo(next);
    setDeviceToken(laptop.store.databaseMetadataRepository.getDeviceToken());
    await assert.rejects(laptop.ask(logout, {}), ({ unsent }: { unsent: UnsentData }) => {
      assert.deepEqual([unsent[0]?.count, unsent[0]?.singular], [1, "host"]);
      return true;
    });
    await laptop.ask(login, { ...laptop.login, isReLogin: true });
    await laptop.sync();
    const phone = await Teammate.signIn(t, shared, ada.email);
    for (const { device } of [ada, laptop, phone]) assert.deepEqual(labelsOf(device), ["host"]);
    assert.deepEqual(
      [ada, phone].map(({ state, store }) => [getSyncKeysAndIdentities(state), store.getSshKeys().length]),
      [
        [false, 1],
        [false, 0],
      ],
    );

    // Both know the host by now, but not its latest address.
    for (const next of isFirst ? [own, shared] : []) {
      const [host] = ada.store.getHosts();
      await ada.store.setHost(host!.clone({ address: next.address }));
      await comeTo(next);
      await laptop.ask(login, { ...laptop.login, isReLogin: true });
      await laptop.sync();
      const { store } = await Teammate.signIn(t, next, ada.email);
      assert.deepEqual(
        store.getHosts().map(({ address }) => address),
        [next.address],
      );
    }
  });
}

test("a device that moves to an account on another service leaves that account's settings alone", async (t) => {
  const [own, shared] = [await startTestCloud(t), await startTestCloud(t)];
  const { service, moveTo } = await startMovableLine(t, own);
  const ada = await Teammate.signUp(t, shared, "ada");
  await ada.ask(toggleSyncKeysAndIdentities, false);
  const laptop = await Teammate.signUp(t, service, "ada");
  // The laptop's settings are the newer ones.
  for (const isOn of [false, true]) await laptop.ask(toggleSyncKeysAndIdentities, isOn);
  moveTo(shared);
  await laptop.ask(login, { ...laptop.login, isReLogin: true });
  for (const device of [laptop, ada]) {
    await device.sync();
    assert.equal(getSyncKeysAndIdentities(device.state), false);
  }
});

for (const end of ["it is switched on there", "the whole account is off for a while"])
  test(`a device that syncs no keys stays alone with that in an account whose other devices do, until ${end}`, async (t) => {
    const [own, shared] = [await startTestCloud(t), await startTestCloud(t)];
    const [forPhone, forLaptop] = [await startMovableLine(t, own), await startMovableLine(t, own)];
    const phone = await Teammate.signUp(t, forPhone.service, "ada");
    const proxy = { hostname: "proxy", identity: { is_visible: false, username: "gate" } };
    await phone.store.setHost(new Host({ label: "host", ssh_config: { proxy } }));
    await phone.sync();
    const laptop = await Teammate.signIn(t, forLaptop.service, phone.email);
    await phone.ask(toggleSyncKeysAndIdentities, false);
    await laptop.sync();
    await phone.store.setSshKey(new SshKey({ label: "phone's", private_key: "secret" }));
    await laptop.store.setSshKey(new SshKey({ label: "laptop's", private_key: "secret" }));

    forPhone.moveTo(shared);
    await phone.ask(emailSignUp, { email: phone.email, password });
    await phone.ask(toggleSyncKeysAndIdentities, true);
    await phone.sync();
    forLaptop.moveTo(shared);
    const host = laptop.store.getHosts()[0]!.clone();
    host.ssh_config!.proxy!.hostname = "edited";
    await laptop.store.setHost(host);
    await laptop.ask(login, { ...laptop.login, isReLogin: true });
    const syncAll = async () => {
      for (const device of [laptop, phone, laptop, phone]) await device.sync();
    };
    await syncAll();
    /** Each setting goes up with all others. */
    const changeColours = async () =>
      laptop.facade.sync(await laptop.facade.auth.updateUserProfile(), { color_scheme: "Dracula" });
    await changeColours();
    await syncAll();
    const tablet = await Teammate.signIn(t, shared, phone.email);
    const describe = ({ state, store }: Teammate) => ({
      syncsKeys: getSyncKeysAndIdentities(state),
      keys: store
        .getSshKeys()
        .map(({ label }) => label)
        .sort(),
      proxies: store.getHosts().map(({ ssh_config }) => {
        const { hostname, identity } = ssh_config!.proxy!;
        return [hostname, identity?.username];
      }),
    });
    const proxies = [["edited", "gate"]];
    assert.deepEqual(describe(laptop), { syncsKeys: false, keys: ["laptop's"], proxies });
    for (const device of [phone, tablet])
      assert.deepEqual(describe(device), { syncsKeys: true, keys: ["phone's"], proxies });

    if (end === "it is switched on there") await laptop.ask(toggleSyncKeysAndIdentities, true);
    else {
      await phone.ask(toggleSyncKeysAndIdentities, false);
      await laptop.sync();
      await changeColours();
      await phone.sync();
      assert.equal(getSyncKeysAndIdentities(phone.state), false);
      await phone.ask(toggleSyncKeysAndIdentities, true);
    }
    await syncAll();
    for (const device of [laptop, phone])
      assert.deepEqual(describe(device), { syncsKeys: true, keys: ["laptop's", "phone's"], proxies });
  });

test("a device that alone syncs no keys switches that on for nobody after a sync that the disk had no room for", async (t) => {
  const service = await startTestCloud(t);
  const phone = await Teammate.signUp(t, service, "ada");
  const { facade } = await Teammate.signIn(t, service, phone.email);
  const { settings } = facade;
  await settings.setSettings({ synchronize_key: false, updated_at: undefined });
  await settings.setKeysHeldBack(true);
  await phone.ask(toggleSyncKeysAndIdentities, false);
  const sync = async () => facade.sync(await facade.auth.updateUserProfile(), { color_scheme: "Dracula" });
  const fail = () => Promise.reject(new Error("disk full"));
  t.mock.method(settings, "setKeysHeldBack", fail, { times: 1 });
  await assert.rejects(sync(), { message: "disk full" });
  for (let round = 0; round < 2; round++) await sync();
  const { color_scheme, synchronize_key } = await phone.facade.api.getSettings();
  assert.deepEqual([color_scheme, synchronize_key], ["Dracula", false]);
});

test("an account with the older encryption, where a new password seals keys anew, is of one mind about them", async (t) => {
  const [own, shared] = [await startTestCloud(t), await startTestCloud(t)];
  const { service, moveTo } = await startMovableLine(t, own);
  const phone = await Teammate.signUp(t, shared, "ada");
  const laptop = await Teammate.signUp(t, service, "ada");
  for (const service of [own, shared]) service.setAccount(phone.email, { schema: "v3" });
  LocalStorage.setDeprecatedEncryptionSchema("v3");
  await phone.store.setSshKey(new SshKey({ label: "key", private_key: "secret" }));
  await phone.sync();
  await laptop.ask(toggleSyncKeysAndIdentities, false);
  moveTo(shared);
  await laptop.ask(login, { ...laptop.login, isReLogin: true });
  await phone.sync();
  assert.equal(getSyncKeysAndIdentities(phone.state), false);
});

test("a device without key sync can sign in to an account whose team waits for the second factor", async (t) => {
  const [own, shared] = [await startTestCloud(t), await startTestCloud(t)];
  const { service, moveTo } = await startMovableLine(t, own);
  const team = await startTeam(t, shared);
  const { email } = await team.add("bob");
  await team.owner.ask(modifyTeam, { two_factor_auth: true });
  const laptop = await Teammate.signUp(t, service, "bob");
  assert.equal(laptop.email, email);
  await laptop.ask(toggleSyncKeysAndIdentities, false);
  await laptop.store.setSshKey(new SshKey({ label: "key", private_key: "secret" }));
  moveTo(shared);
  await laptop.ask(login, { ...laptop.login, isReLogin: true });
  assert.deepEqual([getSyncKeysAndIdentities(laptop.state), laptop.store.getSshKeys().length], [false, 1]);
});

test("a team keeps the host that one device has given it after a move, when another one comes with an edit", async (t) => {
  const [own, shared] = [await startTestCloud(t), await startTestCloud(t)];
  const [forBob, forLaptop] = [await startMovableLine(t, own), await startMovableLine(t, own)];
  const { owner, grant } = await startTeam(t, shared);
  const bob = await Teammate.signUp(t, forBob.service, "bob");
  const laptop = await Teammate.signIn(t, forLaptop.service, bob.email);
  await bob.store.setHost(makeHost("host"));
  for (const device of [bob, laptop]) await device.sync();

  forBob.moveTo(shared);
  await bob.facade.api.sendEmailCode(bob.email);
  const mail = shared.readMails().find(({ to, text }) => to === bob.email && /\d{8}/.test(text))!;
  const [emailVerificationCode] = /\d{8}/.exec(mail.text)!;
  await bob.ask(emailSignUp, { email: bob.email, password, emailVerificationCode });
  await bob.sync();
  await owner.ask(inviteTeamMember, { email: bob.email, role: "Editor" });
  await followLatestLink(shared, bob.email);
  await bob.catchUp();
  await grant(bob);
  await moveRecords(bob.store, bob.inVault("Team"), bob.store.getHosts());
  await bob.sync();

  await laptop.store.setHost(laptop.store.getHosts()[0]!.clone({ address: "edited" }));
  await laptop.sync();
  forLaptop.moveTo(shared);
  await laptop.ask(login, { ...laptop.login, isReLogin: true });
  for (const device of [laptop, bob, owner]) await device.catchUp();
  const hosts = owner.store.getHosts().map(({ label, address }) => [label, address]);
  assert.deepEqual(hosts, [["host", "edited"]]);
});

test("a new database logs in as a new device, so its records overwrite none", async (t) => {
  const service = await startTestCloud(t);
  const before = await TestDevice.start(t, "before", service);
  await before.signUp();
  const token = getDeviceToken();
  await before.signIn();
  assert.equal(getDeviceToken(), token);
  await before.facade.store.setHost(makeHost("old"));
  await before.sync();

  // The new database has the same device settings, and gives its first host the same local id.
  const after = await TestDevice.start(t, "after", service);
  await after.facade.store.setHost(makeHost("new"));
  await after.signIn();
  await after.sync();
  assert.deepEqual(labelsOf(after).sort(), ["new", "old"]);
});

test("a log-out that cannot send everything names logins, too, but not those that go with their host", async (t) => {
  const service = await startTestCloud(t);
  const user = await Teammate.signUp(t, service, "ada");
  const { store } = user;
  await user.ask(toggleSyncKeysAndIdentities, true);
  await store.setHost(makeHost("sent"));
  await user.sync();
  const sent = store.getHosts()[0]!;
  sent.ssh_config!.identity!.password = "new";
  await store.setHost(sent);
  await store.setHost(makeHost("new"));
  await store.setIdentity(new Identity({ is_visible: true, label: "login", username: "root" }));
  service.answerNext("sync", ...Array<number>(9).fill(503));
  await assert.rejects(user.ask(logout, {}), ({ unsent }: { unsent: UnsentData }) => {
    const named = unsent.map(({ count, singular }) => `${count} ${singular}`);
    assert.deepEqual(named, ["1 host", "1 identity", "1 login of a host"]);
    return true;
  });
});
