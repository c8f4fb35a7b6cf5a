import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { keytar } from "#native/keytar/keytar.ts";
import { startSessionBus } from "#testing/key-store.ts";
import { keepPicture } from "#testing/keychain.ts";
import type { ProgramOptions } from "#testing/program.ts";
import { button, enter, field, shows } from "#testing/sign-in.ts";
import { email, password } from "../../../background-process/src/account/test-account.ts";
import { type Device, settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";
import { LocalCryptoSystem } from "../../../background-process/src/encryption/local-crypto-system.ts";

const saveHost = (device: Device, label: string) =>
  device.ask("SAVE_HOST", { host: { label, address: "192.0.2.1" } });

/** Without a key store, the local key is among the device's settings. Returns the key that was there. */
function replaceKey(userDataPath: string, localKey: string | undefined): string {
  const file = join(userDataPath, "device-settings.json");
  const settings = JSON.parse(readFileSync(file, "utf8"));
  writeFileSync(file, JSON.stringify({ ...settings, localKey }));
  return settings.localKey;
}

test("after a lost key, only an accepted password removes the local data, and the synced hosts return", async (t) => {
  let device = await startDevice(t, undefined);
  const { userDataPath } = device.program;
  const restart = async (change = () => {}, service?: { address: string }) => {
    await device.program.quit();
    change();
    device = await startDevice(t, service, { userDataPath });
  };
  await settled(device);
  await device.ask("EMAIL_SIGN_UP", { email, password });
  await saveHost(device, "web");
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");

  let key = "";
  await restart(() => (key = replaceKey(userDataPath, undefined)));
  await enter(device.page, "Encryption password", "wrong");
  await device.page
    .getByRole("dialog")
    .getByText(/wrong|incorrect|invalid/i)
    .waitFor();
  const dead = { address: "http://127.0.0.1:9" };
  await restart(undefined, dead);
  await enter(device.page, "Encryption password", password);
  await shows(device.page, /network|connect/i);
  // The service stays dead, so the host can only come from this device.
  await restart(() => replaceKey(userDataPath, key), dead);
  await device.showsHosts("web");

  await restart(() => replaceKey(userDataPath, undefined));
  await enter(device.page, "Encryption password", password);
  await device.showsHosts("web");
  await device.page.getByRole("dialog").waitFor({ state: "detached" });
  await saveHost(device, "db");
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");

  await restart();
  await settled(device);
  assert.equal(await device.isSigningIn(), false);
  await device.ask("LOGOUT");
  await device.ask("LOGIN", { username: email, password, rememberPassword: true });
  await device.showsHosts("db", "web");
});

for (const isAccountReset of [false, true]) {
  const user = isAccountReset ? "whose account was reset" : "without an account";
  test(`after a lost key, a user ${user} starts over`, async (t) => {
    const service = await startTestCloud(t);
    const first = await startDevice(t, service);
    const { userDataPath } = first.program;
    await settled(first);
    if (isAccountReset) {
      await first.ask("EMAIL_SIGN_UP", { email, password });
      await first.ask("RESET_PASSWORD", email);
      await fetch(service.readMails()[0]!.link!, { method: "POST" });
    }
    await saveHost(first, "web");
    await first.program.quit();
    replaceKey(userDataPath, undefined);

    const device = await startDevice(t, service, { userDataPath });
    await button(device.page, "Delete local data and start over").click();
    if (isAccountReset) await button(device.page, "Delete and start over").click();
    await settled(device);
    assert.equal(await device.isSigningIn(), false);
    await device.showsHosts();
    if (isAccountReset) await device.ask("EMAIL_SIGN_UP", { email, password });
    await saveHost(device, "db");
    await device.program.quit();
    await (await startDevice(t, service, { userDataPath })).showsHosts("db");
  });
}

test("another computer's key, a missing key store or damaged settings lock nobody out who has an account", async (t) => {
  const service = await startTestCloud(t);
  const [bus, otherBus] = [await startSessionBus(t), await startSessionBus(t)];
  const [keyring] = [await bus.startKeyring(), await otherBus.startKeyring()];
  let device = await startDevice(t, service, { env: bus.environment });
  const { userDataPath } = device.program;
  const restart = async (options: ProgramOptions = {}) => {
    await device.program.quit();
    device = await startDevice(t, service, { userDataPath, ...options });
  };
  const recover = async () => {
    await enter(device.page, "Encryption password", password);
    await device.showsHosts("web");
    await field(device.page, "Encryption password").waitFor({ state: "detached" });
  };
  await settled(device);
  await device.ask("EMAIL_SIGN_UP", { email, password });
  await saveHost(device, "web");
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");

  await t.test("a data folder that was copied to a computer with a key of its own", async (t) => {
    const own = process.env.DBUS_SESSION_BUS_ADDRESS;
    t.after(() => (process.env.DBUS_SESSION_BUS_ADDRESS = own ?? ""));
    process.env.DBUS_SESSION_BUS_ADDRESS = otherBus.environment.DBUS_SESSION_BUS_ADDRESS;
    const key = LocalCryptoSystem.generateEncryptionKey();
    await keytar.setPassword("vellmar", "localKey", key);
    await restart({ env: otherBus.environment });
    await shows(device.page, /belongs to other data/);
    await recover();
    assert.equal(await keytar.getPassword("vellmar", "localKey"), key, "other data may need it");
  });

  await t.test("a key store that is locked, and then gone for good", async () => {
    keyring.lock();
    await restart({ env: bus.environment });
    await shows(device.page, "Your hosts and keys are locked");
    await restart();
    await shows(device.page, /there is none in this session/);
    await button(device.page, "Try again").click();
    await keepPicture(device.page, "no-key-store");
    await shows(device.page, /there is none in this session/);
    await enter(device.page, "Encryption password", password);
    await shows(device.page, /start the system keychain and try again/);
    await keepPicture(device.page, "no-key-store-question");
    await button(device.page, "Cancel").click();
    await enter(device.page, "Encryption password", password);
    await button(device.page, "Delete and re-sync").click();
    await device.showsHosts("web");
    await restart();
    await settled(device);
    await device.showsHosts("web");
  });

  await t.test("settings that were damaged together with the key in them", async () => {
    await device.program.quit();
    writeFileSync(join(userDataPath, "device-settings.json"), '{"localKey":');
    await restart({ newcomer: true });
    await shows(device.page, /device-settings\.json\.damaged-\d+/);
    await keepPicture(device.page, "damaged-settings");
    await recover();
  });
});
