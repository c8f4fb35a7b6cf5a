import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { UserProfile } from "#shared/actions/account.ts";
import { followLatestLink } from "#testing/team.ts";
import { codeAt } from "../../../cloud-service/accounts/totp.ts";
import { startFalseGateway, startTestCloud } from "../api/test-cloud.ts";
import { type Device, settled, startDevice } from "./test-program.ts";

const email = "ada@example.com";
const password = "correct horse";

const logIn = (device: Device, fields: object = {}) =>
  device.ask("LOGIN", { username: email, password, rememberPassword: true, ...fields });
const statusOfLogIn = async (device: Device, fields: object = {}) =>
  (await device.failure("LOGIN", { username: email, password, rememberPassword: true, ...fields })).status;

/** Starts two devices: one with an account and a host, and one that is still empty. */
async function startTwo(t: TestContext) {
  const service = await startTestCloud(t);
  const [here, there] = await Promise.all([startDevice(t, service), startDevice(t, service)]);
  await Promise.all([settled(here), settled(there)]);
  await here.ask("EMAIL_SIGN_UP", { email, password });
  await here.ask("SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
  await here.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  const readCode = () => /\d{8}/.exec(service.readMails()[0]!.text)![0];
  return { service, here, there, readCode };
}

test("a lost password is reset with a mailed code, and a changed e-mail address keeps the password", async (t) => {
  const { service, here, there, readCode } = await startTwo(t);
  await here.ask("SEND_VERIFICATION_CODE");
  const recovery = { newPassword: "another horse" };
  const refused = await here.failure("RECOVER_ACCOUNT", { ...recovery, securityToken: "00000000" });
  assert.ok(refused.status >= 400);
  await here.ask("RECOVER_ACCOUNT", { ...recovery, securityToken: readCode() });
  assert.equal(await statusOfLogIn(there), 401);
  await logIn(there, { password: "another horse" });
  await there.showsHosts("web");

  const username = "ada@example.org";
  const wrong = await here.failure("CHANGE_USERNAME", { username, password });
  assert.deepEqual([wrong.status, await here.isSigningIn()], [401, false]);
  await here.ask("CHANGE_USERNAME", { username, password: "another horse" });
  assert.equal(await here.page.evaluate(() => storeForUi.store.getState().user.username), username);
  await there.ask("LOGOUT");
  await logIn(there, { username, password: "another horse" });
  await there.ask("LOGOUT");
  await here.ask("CONFIRM_EMAIL");
  await followLatestLink(service, username);
  assert.equal(await statusOfLogIn(there, { password: "another horse" }), 401);
  await logIn(there, { username, password: "another horse" });
  await there.showsHosts("web");

  const devices = await here.ask<{ id: number; is_current: boolean }[]>("GET_USER_DEVICES");
  assert.equal(devices.length, 2);
  const other = devices.find(({ is_current }) => !is_current);
  await here.ask("LOGOUT_DEVICE", other);
  await there.page.getByText("Your session has expired").waitFor();
  assert.equal((await there.failure("REFRESH_USER_PROFILE")).status, 401);
});

test("a second factor is required while it is enabled, and a deleted account is reported as such", async (t) => {
  const { service, here, there } = await startTwo(t);
  const { secret } = await here.ask<{ secret: string }>("OTP_REGISTER_PROVIDER_TOTP");
  const code = () => codeAt(secret, Date.now());
  const confirm = async () => ({
    security_token: await here.ask("SECURITY_TOKEN", password),
    otp_token: code(),
  });
  await here.ask("ENABLE_2FA", await confirm());
  const isOn = () => here.page.evaluate(() => storeForUi.store.getState().user.account.two_factor_auth);
  assert.equal(await isOn(), true);
  assert.deepEqual(
    [await statusOfLogIn(there), await statusOfLogIn(there, { authyToken: "000000" })],
    [487, 487],
  );
  await logIn(there, { authyToken: code() });
  await there.showsHosts("web");
  await there.ask("LOGOUT");
  await here.ask("DISABLE_2FA", await confirm());
  assert.equal(await isOn(), false);
  await logIn(there);

  const openLink = (method: string) => fetch(service.readMails()[0]!.link!, { method });
  await here.ask("CONFIRM_EMAIL");
  await openLink("POST");
  const { account } = await here.ask<UserProfile>("REFRESH_USER_PROFILE");
  assert.equal(account.is_email_confirmed, true);
  await here.ask("DELETE_ACCOUNT", { password });
  // A mail client that only previews the link must not delete the account.
  await openLink("GET");
  await there.ask("REFRESH_USER_PROFILE");
  await openLink("POST");
  await there.ask("LOGOUT");
  assert.equal(await statusOfLogIn(there), 488);
});

test("a user who cannot be signed in is told why and can continue", async (t) => {
  const service = await startTestCloud(t);
  const falseGateway = await startFalseGateway(t, service);
  const first = await startDevice(t, service);
  await settled(first);
  await first.ask("EMAIL_SIGN_UP", { email, password });
  await logIn(first, { rememberPassword: false });
  await first.program.quit();
  const { userDataPath } = first.program;

  const misled = await startDevice(t, service, {
    userDataPath,
    env: { VELLMAR_GATEWAY_URL: falseGateway.address },
  });
  const submit = async ({ page }: Device, typed: string, message: string | RegExp) => {
    await page.getByLabel(/^Password/).fill(typed);
    await page.getByRole("button", { name: "Continue" }).click();
    await page.getByText(message).waitFor();
  };
  await submit(misled, password, /went wrong/);
  await misled.program.quit();

  const device = await startDevice(t, service, { userDataPath });
  for (let attempt = 0; attempt < 5; attempt++)
    await submit(device, `wrong ${attempt}`, /(wrong|incorrect).*password/i);
  await submit(device, password, /Too many/);
  await device.page.getByRole("button", { name: "Log out" }).click();
  const confirmation = device.page.getByRole("dialog").filter({ hasText: "Confirm logout" });
  await confirmation.getByRole("button", { name: "Log out" }).click();
  await device.page.getByText("Your session has expired").waitFor({ state: "detached" });
  await device.ask("SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
  await device.showsHosts("web");
});
