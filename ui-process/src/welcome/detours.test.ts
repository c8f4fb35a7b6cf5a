/*
 * Checks side roads of the welcome flow: reduced motion, an email code that expires too late to
 * notice, a changed address and a password reset for a different account. The subtests share one
 * program and one page and have to run in this order, as each leaves the page on the screen where
 * the next begins. Other clients act on the same service behind the page's back.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startProgram } from "#testing/program.ts";
import {
  answerProvider,
  button,
  enter,
  enterMailedCode,
  field,
  openProvider,
  STRONG_PASSWORD,
  shows,
  untilSignedInAs,
} from "#testing/sign-in.ts";
import { connectToCloud } from "../../../background-process/src/api/test-cloud.ts";
import { startCloudWithProviders } from "../../../cloud-service/sign-on/test-providers.ts";
import { password, signUp } from "../../../cloud-service/test-client.ts";

test("the welcome flow off its main road", async (t) => {
  const service = await startCloudWithProviders(t);
  const program = await startProgram(t, { newcomer: true, env: { BACKEND_URL: service.address } });
  const page = await program.window(3);

  await t.test("with reduced motion the intro stands finished", async () => {
    await page.emulateMedia({ reducedMotion: "reduce" });
    // Counts the elements around the heading that still have an animation; with reduced motion
    // there must be none.
    const moving = await page
      .getByRole("heading", { name: /Modern SSH client/ })
      .evaluate(
        ({ parentElement }) =>
          [...parentElement!.querySelectorAll("*")].filter(
            (element) => getComputedStyle(element).animationName !== "none",
          ).length,
      );
    assert.equal(moving, 0);
    // Null ends the emulation, so the later subtests run with the usual motion setting.
    await page.emulateMedia({ reducedMotion: null });
    await button(page, "Get Started").press("Enter");
  });

  await t.test("a code that is void by the time of the sign-up is asked for again", async () => {
    const email = "new@example.com";
    await enter(page, "Email", email);
    await enterMailedCode(page, service);
    // Enter comes before the password has been rated, and its second half only on the next step, which it must not answer.
    await field(page, "Encryption password").fill(STRONG_PASSWORD);
    // One key press is sent in two halves through the DevTools protocol. The key goes down on the
    // password step, and its "\r" follows once the button of the next step has the focus, where it
    // must not press that button.
    const browser = await page.context().newCDPSession(page);
    const enterKey = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13 };
    await browser.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...enterKey });
    await button(page, "I saved my encryption password").and(page.locator(":focus")).waitFor();
    await browser.send("Input.dispatchKeyEvent", { type: "char", text: "\r", ...enterKey });
    await browser.send("Input.dispatchKeyEvent", { type: "keyUp", ...enterKey });
    await browser.detach();
    const { api } = connectToCloud(service);
    // The page has already passed the code step with this code. Five wrong guesses from another
    // client void it, so the sign-up that follows fails and the flow asks for a code again.
    for (let guess = 0; guess < 5; guess++) await assert.rejects(api.checkEmailCode(email, "a guess"));
    await button(page, "I saved my encryption password").click();
    await shows(page, /code from the inbox/);
    await shows(page, "Email verification failed");
    await button(page, "go back").click();
  });

  await t.test("whoever has mistyped a new address logs in with the former one", async () => {
    const { api, email, securityToken } = await signUp(service);
    // The account now carries the mistyped address, yet entering the former one must still lead to
    // the password.
    await api.changeEmail({ email: `mistyped.${email}`, security_token: await securityToken() });
    await button(page, "Log in").click();
    await enter(page, "Email", email);
    await field(page, "Password").waitFor();
    // Back to the first screen in its sign-up form, where the next subtest starts.
    await button(page, "go back").click();
    await button(page, "Create free account").click();
  });

  await t.test("a reset for another address leaves the provider's account behind", async () => {
    const [ann, bob] = [await signUp(service), await signUp(service)];
    // The provider vouches for ann, but the reset and the login that follow are for bob.
    await answerProvider(await openProvider(page, "Continue with Google"), ann.email);
    await button(page, "Forgot password?").click();
    await enter(page, "Email", bob.email);
    await button(page, "Go to Log in").click();
    await enter(page, "Password", password);
    await untilSignedInAs(page, bob.email);
    const devices = await Promise.all([ann, bob].map(({ api }) => api.getDevices()));
    // Each account has one device from signUp. The login adds a second to bob's, giving [1, 2];
    // had the provider's account been kept, ann's count would have grown.
    assert.deepEqual(
      devices.map(({ length }) => length),
      [1, 2],
    );
  });
});
