/*
 * Drives the sign-in pages of a running program against a test cloud with test providers, and
 * checks the outcome through separate API clients. The first test creates an account by way of a
 * provider. The second shares one device, two accounts and one TOTP secret among its subtests,
 * which must run in their written order: the first signs the device in as Ann, the next ends that
 * session and logs out, and the last starts from there as Bob.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { requestInPage } from "#testing/request-in-page.ts";
import {
  answerProvider,
  button,
  choosePassword,
  enter,
  openProvider,
  STRONG_PASSWORD,
  shows,
  startNewcomer,
  untilSignedInAs,
} from "#testing/sign-in.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { connectToCloud, testDevice } from "../../../background-process/src/api/test-cloud.ts";
import { codeAt } from "../../../cloud-service/accounts/totp.ts";
import { startCloudWithProviders } from "../../../cloud-service/sign-on/test-providers.ts";
import { password, signUp } from "../../../cloud-service/test-client.ts";

test("a newcomer signs up with a provider, after attempts that were abandoned", async (t) => {
  const service = await startCloudWithProviders(t);
  const { page } = await startNewcomer(t, service);

  // The provider's window is closed directly here and by the page's "go back" button below. Both
  // times the page must be able to open a provider again.
  const closedByHand = await openProvider(page, "Continue with Google");
  await closedByHand.getByLabel("Who are you?").waitFor();
  await closedByHand.close();

  const left = await openProvider(page, "Continue with Apple");
  await left.getByLabel("Who are you?").waitFor();
  // The wait for the close event is set up before the click, because an event that fires during
  // the click would otherwise be missed.
  await Promise.all([left.waitForEvent("close"), button(page, "go back").click()]);

  const window = await openProvider(page, "Continue with Google");
  await window.getByLabel("Who are you?").waitFor();
  // Neither a link with a strange id nor any other link of a website does anything.
  await window.evaluate(() => {
    // The request id belongs to no attempt of the page. Were the link obeyed, the sign-in would go
    // on as eve, and the login as ann at the end would fail.
    location.href = "vellmar://app/continue-sso?email=eve@example.com&firebaseToken=t&requestId=strange";
    location.href = "vellmar://live-terminals#peerId=p&connectionId=c&version=2.0.0&pwd=secret";
  });
  await answerProvider(window, "ann@example.com");
  await choosePassword(page);
  // A second client logs in with the password chosen in the page, which proves that the cloud
  // holds that password and not just that the page went on.
  const { gateway } = connectToCloud(service);
  const login = { email: "ann@example.com", password: STRONG_PASSWORD, device: testDevice("other") };
  const { account } = (await gateway.login(login)).bulk_account;
  assert.deepEqual([account.has_sso, account.is_email_confirmed], [true, true]);
});

test("a provider is linked to an account, and an enterprise's user logs in with a one-time code", async (t) => {
  const service = await startCloudWithProviders(t);
  const [ann, bob] = [await signUp(service), await signUp(service)];
  // Bob gets an address at corp.example because the enterprise sign-in below is asked for that
  // domain, while Ann keeps an address that it does not know.
  await bob.api.changeEmail({ email: "bob@corp.example", security_token: await bob.securityToken() });
  const { secret } = await bob.api.registerUserTotp();
  await bob.api.enableTwoFactorAuth({
    security_token: await bob.securityToken(),
    otp_token: codeAt(secret, Date.now()),
  });
  const device = await startDevice(t, service);
  const { page } = device;
  await settled(device);
  // The promise settles with the dialog's answer, so callers keep it, work through the page and
  // await it last. Awaiting it at once would block the test.
  const openDialog = () => requestInPage(page, "SHOW_DIALOG", { dialog: "CreateAccountDialog", target: 3 });

  await t.test("the link is made with the account's password, and the screen stays", async () => {
    const keychain = button(page, "Keychain");
    await keychain.click();
    const answer = openDialog();
    await answerProvider(await openProvider(page, "Sign up with Apple"), ann.email);
    await enter(page, "Password", "wrong");
    await shows(page, "Wrong email or password.");
    // The provider has already answered at this point, so this shows that its answer alone does
    // not link the account: has_sso turns true only after the right password.
    assert.equal((await ann.api.bulkAccount()).account.has_sso, false);
    await enter(page, "Password", password);
    await button(page, "Done").click();
    assert.deepEqual(await answer, { result: { authorized: true } });
    assert.equal((await ann.api.bulkAccount()).account.has_sso, true);
    // The Keychain screen was opened before the dialog, and must still be the current one after
    // the sign-in.
    assert.equal(await keychain.getAttribute("aria-current"), "page");
  });

  // The field names are parameters because the re-login and the dialog label them differently. The
  // time is one too, so that two logins can use codes of different steps.
  const logInAsBob = async (
    window: Page,
    passwordField: string | RegExp,
    codeField: string | RegExp,
    time: number,
  ) => {
    await window.getByLabel("Email").fill("bob@corp.example");
    await window.getByRole("button", { name: "Continue" }).click();
    await answerProvider(window, "bob@corp.example");
    await enter(page, passwordField, password);
    await enter(page, codeField, codeAt(secret, time));
  };

  await t.test("a re-login as somebody else is refused before anything is removed", async () => {
    await device.ask("SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
    await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
    // Seen from Ann's own client, the device that is not current is the program under test.
    // Logging it out makes its next request fail, which brings up the re-login.
    const own = (await ann.api.getDevices()).find(({ is_current }) => !is_current)!;
    await ann.api.logoutDevice(own.id);
    await device.failure("GET_USER_DEVICES");
    await button(page, "go back").click();
    const window = await openProvider(page, "Continue with SAML SSO");
    await window.getByText("This service knows no company sign-in for this address.").waitFor();
    await logInAsBob(window, /^Data encryption password/, /^Verification code/, Date.now());
    await shows(page, /Log out first/);
    // The host saved above is still listed, so the refusal came before local data was touched.
    // Bob's single device shows that the refused login left no session in the cloud either.
    await device.showsHosts("web");
    assert.equal((await bob.api.getDevices()).length, 1);
    // The next subtest needs a program in which nobody is signed in.
    await device.ask("LOGOUT");
  });

  await t.test("the enterprise's page asks for the address that the form did not have", async () => {
    const answer = openDialog();
    await button(page, "Log In").click();
    // Adding 30 seconds takes the code of the next TOTP step, so the code typed in the re-login is
    // not used a second time.
    await logInAsBob(
      await openProvider(page, "Continue with SAML SSO"),
      "Password",
      "Verification code",
      Date.now() + 30_000,
    );
    await button(page, "Done").click();
    assert.deepEqual(await answer, { result: { authorized: true } });
    await untilSignedInAs(page, "bob@corp.example");
  });
});
