import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { button, enter, shows } from "#testing/sign-in.ts";
import { email, password } from "../../../background-process/src/account/test-account.ts";
import { type Device, settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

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
