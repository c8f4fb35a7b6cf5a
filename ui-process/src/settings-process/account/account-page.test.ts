import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { modifyTeam } from "#shared/actions/team.ts";
import { openSettings } from "#testing/settings.ts";
import { button, enter, field, STRONG_PASSWORD, shows } from "#testing/sign-in.ts";
import { startTeam } from "#testing/team.ts";
import { startProgramOf } from "#testing/team-program.ts";
import { email, password, TestDevice } from "../../../../background-process/src/account/test-account.ts";
import { startDevice } from "../../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";

const codeOf = (secret: string) =>
  execFileSync("oathtool", ["--totp", "--base32", secret], { encoding: "utf8" }).trim();

/** From the choice of a provider to the screen that asks for a code. */
async function readSecret(page: Page): Promise<string> {
  const next = page.getByRole("dialog").locator(button(page, "Continue"));
  await page.getByRole("radio", { name: "TOTP" }).click();
  await next.click();
  await enter(page, "Encryption password", password);
  await page.getByRole("img", { name: "QR code" }).waitFor();
  const secret = await field(page, "Secret code").inputValue();
  await next.and(page.locator(":focus")).press("Enter");
  return secret;
}

test("the account page turns on two-factor sign-in, and changes password and e-mail through it", async (t) => {
  const service = await startTestCloud(t);
  const device = await startDevice(t, service);
  const settings = await openSettings(device.program);
  await shows(settings, "to enable secure sync");
  await settings.getByRole("tab", { name: "Log in" }).click();
  await field(settings, "Email").and(settings.locator(":focus")).waitFor();
  await device.ask("EMAIL_SIGN_UP", { email, password });
  await shows(settings, /Last synchronization on/);
  const twoFactor = settings.getByLabel("Enable 2FA");
  const dialog = settings.getByRole("dialog");
  const closeSuccess = async (text: string) => {
    await shows(settings, text);
    await settings.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });
  };
  let secret = "";
  const giveCode = () => enter(settings, /Verification code/, codeOf(secret));

  await t.test(
    "Authy is only offered to accounts that have it, and the service's refusal shows",
    async () => {
      await twoFactor.click();
      await shows(settings, "This service doesn't offer Authy.");
      service.setAccount(email, { features: { authy: true } });
      await device.ask("REFRESH_USER_PROFILE");
      await settings.getByRole("radio", { name: "Authy" }).click();
      await button(settings, "Continue").click();
      await button(settings, "I have installed Authy").click();
      await enter(settings, "Encryption password", password);
      await enter(settings, "Phone number", "15550100");
      await shows(settings, "Codes by Authy are not available.");
      await settings.keyboard.press("Escape");
      await dialog.waitFor({ state: "detached" });
    },
  );

  await t.test(
    "an expired token or a step back keeps the scanned secret, whose code turns it on",
    async () => {
      await twoFactor.click();
      secret = await readSecret(settings);
      service.answerNext("enableTwoFactorAuth", 400);
      await giveCode();
      await button(settings, "Start over").click();
      assert.equal(await readSecret(settings), secret);
      await button(settings, "Back button").click();
      await shows(settings, "Scan the QR code");
      await button(settings, "Continue").click();
      await giveCode();
      await button(settings, "Done").click();
      assert.equal(await twoFactor.isChecked(), true);
    },
  );

  await t.test("a wrong password keeps the fields, and both changes ask for a code", async () => {
    await button(settings, "Change encryption password").click();
    await field(settings, /Old encryption password/).fill("wrong");
    await enter(settings, /New encryption password/, STRONG_PASSWORD);
    await shows(settings, "Wrong password.");
    await enter(settings, /Old encryption password/, password);
    await enter(settings, /Verification code/, "000000");
    await shows(settings, "The code is wrong.");
    await giveCode();
    await closeSuccess("Encryption password has been changed successfully");

    await button(settings, "Change").click();
    await field(settings, /New email/).fill("new@example.com");
    await enter(settings, /^Encryption password/, STRONG_PASSWORD);
    await giveCode();
    await closeSuccess("Username has been changed successfully");
    await shows(settings, "new@example.com (Not verified)");
    const second = await TestDevice.start(t, "second", service);
    await second.signIn({
      username: "new@example.com",
      password: STRONG_PASSWORD,
      authyToken: codeOf(secret),
    });
  });

  await t.test("turning it off, verifying and deleting", async () => {
    await twoFactor.click();
    await enter(settings, "Encryption password", STRONG_PASSWORD);
    await giveCode();
    await dialog.waitFor({ state: "detached" });
    assert.equal(await twoFactor.isChecked(), false);
    await button(settings, "Verify").click();
    await closeSuccess("The mail has been sent successfully");
    await button(settings, "Delete account").click();
    await enter(settings, /^Encryption password/, STRONG_PASSWORD);
    await closeSuccess("Check you inbox");
    assert.match(service.readMails()[0]!.subject, /delet/i);
  });

  await t.test("a sync that a newer one replaces is no failure", async () => {
    service.answerNext("getDataSync", "silence");
    await button(settings, "Sync now").click();
    while (service.countWaiting("getDataSync") > 0) await settings.waitForTimeout(10);
    await device.ask("SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
    await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
    await settings.waitForFunction(() => storeForUi.store.getState().sync.inProcess === "no");
    assert.equal(await dialog.count(), 0);
  });

  await t.test("without downloads and without a service, the page says so", async () => {
    await button(settings, "Add the second device").click();
    await shows(settings, "This service offers no downloads.");
    await settings.keyboard.press("Escape");
    await service.close();
    await button(settings, "Sync now").click();
    await shows(settings, "responses from the 127.0.0.1 server");
  });
});

test("where the team requires two-factor sign-in, a member can only set it up or log out", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const bob = await team.add("bob");
  const device = await startProgramOf(t, service, bob);
  const { page, line } = device;
  await team.owner.ask(modifyTeam, { two_factor_auth: true });
  const dialog = page.getByRole("dialog", { name: "Two-factor authentication" });
  await shows(page, "Two-factor authentication is required");

  await page.getByRole("radio", { name: "TOTP" }).click();
  await dialog.locator(button(page, "Continue")).click();
  await field(page, "Encryption password").waitFor();
  service.answerNext("bulkAccount", 503, 503, 400);
  await device.failure("REFRESH_USER_PROFILE");
  while (service.countWaiting("bulkAccount") > 0) await page.waitForTimeout(50);
  await field(page, "Encryption password").fill(password);
  await button(page, "Continue").and(page.locator(":enabled")).waitFor();
  // The dialog goes as soon as the program notices, which can be before the password is sent.
  line.refuse();
  await page.keyboard.press("Enter");
  await dialog.waitFor({ state: "detached" });
  line.release();
  await device.ask("REFRESH_USER_PROFILE");
  await shows(page, "Two-factor authentication is required");
  line.refuse();
  await dialog.waitFor({ state: "detached" });
  line.release();
  await shows(page, "Two-factor authentication is required");
  await page.keyboard.press("Escape");
  await page.mouse.click(5, 300);
  assert.equal(await dialog.getByRole("button", { name: /close/i }).count(), 0);

  await button(page, "Log out").click();
  await button(page, "Back").click();
  await shows(page, "Two-factor authentication is required");
  await button(page, "Log out").click();
  await shows(page, "Confirm logout");
  await button(page, "Log out").click();
  await dialog.waitFor({ state: "detached" });
  await page.waitForFunction(() => storeForUi.store.getState().user.username === "");

  await device.ask("LOGIN", bob.login);
  await enter(page, "Verification code", codeOf(await readSecret(page)));
  await shows(page, "2FA has been successfully enabled!");
  await dialog.waitFor({ state: "detached" });
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
});
