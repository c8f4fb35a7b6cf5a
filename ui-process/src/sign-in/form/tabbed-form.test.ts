import assert from "node:assert/strict";
import { test } from "node:test";
import { openSettings } from "#testing/settings.ts";
import {
  answerProvider,
  button,
  enter,
  field,
  openProvider,
  STRONG_PASSWORD,
  shows,
  untilSignedInAs,
} from "#testing/sign-in.ts";
import { startDevice } from "../../../../background-process/src/account/test-program.ts";
import { startCloudWithProviders } from "../../../../cloud-service/sign-on/test-providers.ts";
import { password, signUp } from "../../../../cloud-service/test-client.ts";

test("the form with tabs signs up and logs in, by e-mail and with a provider", async (t) => {
  const service = await startCloudWithProviders(t);
  const ann = await signUp(service);
  const currentCode = await ann.turnOnCodes();
  const device = await startDevice(t, service);
  const page = await openSettings(device.program);
  const logOut = async (email: string) => {
    await untilSignedInAs(page, email);
    await shows(page, /Last synchronization on/);
    await device.ask("LOGOUT");
  };

  await t.test("a taken address leads to the log-in", async () => {
    await field(page, "Email").fill(ann.email);
    await field(page, "Encryption password").fill("password");
    await page.getByRole("img", { name: "Strength: unsafe" }).waitFor();
    assert.equal(await button(page, "Sign up with email").isDisabled(), true);
    await enter(page, "Encryption password", STRONG_PASSWORD);
    await button(page, "Log in instead").click();
    await button(page, "Continue").click();
    await shows(page, "Remember me");
  });

  await t.test("blocked access is explained in every window", async () => {
    service.answerNext("login_v2", 490);
    await enter(page, "Encryption password", password);
    for (const window of [page, device.page]) await shows(window, "Access to your account is blocked");
    await button(page, "OK").click();
    await page.getByRole("dialog").waitFor({ state: "detached" });
  });

  await t.test("a log-in gets past a wrong password and a wrong code", async () => {
    await enter(page, "Encryption password", "wrong");
    await shows(page, "Wrong email or password.");
    await enter(page, "Encryption password", password);
    await enter(page, /^Verification code/, "000000x");
    await shows(page, "The code is wrong.");
    await enter(page, /^Verification code/, currentCode().replace(/^.../, "$& "));
    await logOut(ann.email);
  });

  await t.test("a provider's new user is told of the password, and sets one", async () => {
    await answerProvider(await openProvider(page, "Sign up with Google"), "bob@example.com");
    await button(page, "Set the encryption password").click();
    await enter(page, /^Set data encryption password/, STRONG_PASSWORD);
    await logOut("bob@example.com");
  });

  await t.test("a new address gets an account without a mailed code", async () => {
    await field(page, "Email").fill("carl@example.com");
    await enter(page, "Encryption password", STRONG_PASSWORD);
    await untilSignedInAs(page, "carl@example.com");
  });
});
