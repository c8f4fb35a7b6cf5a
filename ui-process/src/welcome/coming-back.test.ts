/*
 * Walks a second device through a login in which nearly every step fails once: a refused request,
 * a forgotten password, a wrong password, an unverified device and a wrong second factor. The
 * first device is driven without a window to prepare the account, one host and the two-factor
 * login. The order matters, since each obstacle starts on the screen where the previous one ended.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { button, enter, field, shows, startNewcomer, untilSignedInAs } from "#testing/sign-in.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";
import { codeAt } from "../../../cloud-service/accounts/totp.ts";
import { password } from "../../../cloud-service/test-client.ts";

const email = "ann@example.com";

test("a second device logs in through every obstacle, and gets the first one's hosts", async (t) => {
  const service = await startTestCloud(t);
  const first = await startDevice(t, service);
  await settled(first);
  await first.ask("EMAIL_SIGN_UP", { email, password });
  await first.ask("SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
  // The sync is awaited before the program quits, since the second device can get the host from
  // the service alone.
  await first.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  const { secret } = await first.ask<{ secret: string }>("OTP_REGISTER_PROVIDER_TOTP");
  // ENABLE_2FA takes both this token and a current code, so the two are fetched first.
  const security_token = await first.ask("SECURITY_TOKEN", password);
  await first.ask("ENABLE_2FA", { security_token, otp_token: codeAt(secret, Date.now()) });
  await first.program.quit();

  const { page } = await startNewcomer(t, service);
  await enter(page, "Email", email);
  await button(page, "Enter encryption password").click();

  service.answerNext("login_v2", 408);
  await enter(page, "Password", "a secret that is no address");
  await shows(page, "Refused.");
  // After the refusal the password field is gone, and the reset form must start with the address,
  // not with the text typed last.
  assert.equal(await field(page, "Password").count(), 0);
  await button(page, "Forgot password?").click();
  assert.equal(await field(page, "Email").inputValue(), email);
  await button(page, "Get instructions").click();
  await button(page, "Go to Log in").click();
  assert.deepEqual(
    service.readMails().map(({ to, link }) => [to, Boolean(link)]),
    [[email, true]],
  );

  await enter(page, "Password", "wrong");
  await shows(page, "Wrong email or password.");
  service.answerNext("login_v2", 403);
  await enter(page, "Password", password);
  await shows(page, "Check your email to verify log in");
  await button(page, "I have verified this device").click();
  // The letter keeps this from ever matching a real code by chance.
  await enter(page, "Verification code", "000000x");
  await shows(page, "The code is wrong.");
  // The code depends on the time, so it is computed right before it is entered.
  await enter(page, "Verification code", codeAt(secret, Date.now()));
  await untilSignedInAs(page, email);
  await page.waitForFunction(() => storeForUi.store.getState().entities.hosts[0]?.label === "web");
  assert.equal(await page.getByRole("dialog").count(), 0);
});
