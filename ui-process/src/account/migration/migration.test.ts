/*
 * Drives the wizard in the running program against a test cloud, and checks directly how the wait
 * time is read from a failure. The wizard tests start from an account set to the old scheme, work
 * through the buttons and fields, and finish by reading a host on a second device with the
 * password that holds after the migration. Queued answers of the service play the failures and the
 * request that stays silent.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { RequestError } from "#shared/failure.ts";
import { openSecondWindow } from "#testing/settings.ts";
import { button, enter, field, STRONG_PASSWORD, shows } from "#testing/sign-in.ts";
import { email, password, TestDevice } from "../../../../background-process/src/account/test-account.ts";
import { settled, startDevice } from "../../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";
import { readMigrationFailure } from "./migration-failures.ts";

/**
 * The account is set to v3 before the device under test logs in, so the device meets an unmigrated
 * account from the start. The host is saved while v3 still applies, so finding it later shows that
 * the data came through the migration.
 */
async function startOldAccount(t: TestContext) {
  const service = await startTestCloud(t);
  const other = await TestDevice.start(t, "other", service);
  await other.facade.auth.signUp({ email, password });
  service.setAccount(email, { schema: "v3" });
  const device = await startDevice(t, service);
  await settled(device);
  await device.ask("LOGIN", { username: email, password, rememberPassword: true });
  await device.ask("SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
  // Signs in on the other device with the given password, so it checks both that this password
  // holds and that the synced data can be read with it.
  const readsHostElsewhere = async (password: string) => {
    await other.signIn({ password });
    await other.sync();
    assert.deepEqual(
      other.facade.store.getHosts().map(({ label }) => label),
      ["web"],
    );
  };
  return { service, device, readsHostElsewhere };
}

test("the wait after too many attempts is the first number of the service's text", () => {
  // The digits stop at the dot, so "59.0" is read as 59 and becomes 59,000 ms. A text without
  // digits falls back to 45 seconds.
  for (const [detail, waitMs] of [
    ["Expected available in 59.0 seconds.", 59_000],
    ["Later.", 45_000],
  ] as const) {
    assert.equal(
      readMigrationFailure(new RequestError({ status: 429, responseJSON: { detail } })).waitMs,
      waitMs,
    );
  }
});

test("the wizard opens by itself once, can be put off, and covers other windows while it works", async (t) => {
  const { service, device: first, readsHostElsewhere } = await startOldAccount(t);
  await button(first.page, "Do it later").waitFor();
  await button(first.page, "Do it later").click();
  // The seen mark has to reach the store before the program quits, since the restart below relies
  // on it.
  await first.page.waitForFunction(() => storeForUi.store.getState().inAppMessages.objects[0]?.is_seen);
  await first.program.quit();

  // The same user data path carries the session over, so this start needs no login.
  const device = await startDevice(t, service, { userDataPath: first.program.userDataPath });
  const { page } = device;
  await settled(device);
  await device.ask("GET_IN_APP_MESSAGES");
  await button(page, "Notifications").click();
  await button(page, "Enable").click();
  const second = await openSecondWindow(device.program);
  assert.equal(await page.getByRole("dialog").count(), 1);

  // A window that is closed while it works does not leave the others covered.
  const cover = page.getByLabel("Another window is enabling the new encryption");
  // The silent answer keeps the second window's search open. Its id therefore stays in the shared
  // props, and the first window stays covered.
  service.answerNext("getStaleEncryptionDevices", "silence");
  await button(second, "Enable new encryption").click();
  await cover.waitFor();
  while (service.countWaiting("getStaleEncryptionDevices") > 0) await device.ask("REFRESH_USER_PROFILE");
  // A closed page cannot run its own finally block, so the cover going away shows that the id is
  // also cleared from elsewhere.
  await second.close();
  await cover.waitFor({ state: "detached" });

  // The 500 is used up by the first attempt and brings the error card; Retry then gets a normal
  // answer and leads to the password.
  service.answerNext("getStaleEncryptionDevices", 500);
  await button(page, "Enable new encryption").click();
  await button(page, "Retry").click();
  await enter(page, "Encryption password", "wrong");
  await shows(page, "Wrong password.");
  await enter(page, "Encryption password", password);
  await button(page, "Done").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await button(page, "Notifications").click();
  await shows(page, "You have no notifications.");
  await readsHostElsewhere(password);
});

test("a forgotten password is replaced by a mailed code during the migration", async (t) => {
  const { service, device, readsHostElsewhere } = await startOldAccount(t);
  const { page } = device;
  await button(page, "Enable new encryption").click();
  await button(page, "Forgot encryption password?").click();
  await shows(page, /Resend available in/);
  await field(page, "Verification code").fill("1");
  await enter(page, /New encryption password/, STRONG_PASSWORD);
  await shows(page, /The code is wrong/);
  service.answerNext("accountRecovery", 487);
  await enter(page, "Verification code", service.readMails()[0]!.code!);
  await enter(page, /Verification code.\*/, "123456");
  await shows(page, "Successfully migrated to the new encryption algorithm!");
  // The host must open with the password set during recovery, not with the one the account was
  // created with.
  await readsHostElsewhere(STRONG_PASSWORD);
});
