import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { HardwareKey, SECURE_ENCLAVE_STORAGE_NAME } from "#shared/records/hardware-key.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import {
  button,
  enter,
  enterMailedCode,
  field,
  STRONG_PASSWORD,
  shows,
  untilSignedInAs,
} from "#testing/sign-in.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import {
  connectToCloud,
  startTestCloud,
  testDevice,
} from "../../../background-process/src/api/test-cloud.ts";
import { password, signUp } from "../../../cloud-service/test-client.ts";

const email = "ann@example.com";

const offerFeature = (page: Page) =>
  requestInPage(page, "SHOW_DIALOG", {
    dialog: "FreeFeatures",
    target: 3,
    props: { variant: "terminalSharing" },
  });

test("a feature offers an account, which takes over the hosts and frees every window", async (t) => {
  const service = await startTestCloud(t);
  const device = await startDevice(t, service);
  const { page } = device;
  await settled(device);
  await device.ask("SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
  const elsewhere = connectToCloud(service);

  await t.test("the way back ends with a no", async () => {
    const answer = offerFeature(page);
    await button(page, "Enable multiplayer").click();
    await shows(page, "Enable Multiplayer in Vellmar");
    await button(page, "go back").click();
    await button(page, "Later").click();
    assert.deepEqual(await answer, { result: { authorized: false } });
  });

  await t.test("a feature's gate presents it to a user without an account", async () => {
    await button(page, "Personal").dblclick();
    await shows(page, "Set up your cloud vault");
    await button(page, "Later").click();
    await page.getByRole("dialog").waitFor({ state: "detached" });
  });

  await t.test("a sign-up ends with a yes, and the earlier host belongs to the account", async () => {
    const answer = offerFeature(page);
    await button(page, "Enable multiplayer").click();
    // "Back" gives up a request that gets no answer.
    service.answerNext("sendEmailCode", "silence");
    await button(page, "Continue with email").click();
    await enter(page, "Email", "wrong@example.com");
    while (service.countWaiting("sendEmailCode") > 0) await page.waitForTimeout(50);
    await button(page, "go back").click();
    await button(page, "Continue with email").click();
    await enter(page, "Email", "taken@example.com");
    await enterMailedCode(page, service);
    await elsewhere.gateway.signUp({ email: "taken@example.com", password });
    await enter(page, "Password", STRONG_PASSWORD);
    await shows(page, "User already exists.");
    await enter(page, "Email", email);
    await enterMailedCode(page, service);
    await enter(page, "Password", STRONG_PASSWORD);
    await shows(page, "Save up to 30 minutes a day");
    await button(page, "Continue").click();
    assert.deepEqual(await answer, { result: { authorized: true } });
    await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
    const { credentials } = await elsewhere.gateway.login({
      email,
      password: STRONG_PASSWORD,
      device: testDevice("other"),
    });
    elsewhere.api.updateApiToken(credentials.token);
    assert.equal((await elsewhere.api.getDataSync({})).host_set?.length, 1);
  });

  await device.program.startAgain(["--new-window"]);
  const windows = [page, await device.program.window(4)];
  const notice = (window: Page) => window.getByText(/Your session has expired/);
  const endSessionElsewhere = async () => {
    const own = (await elsewhere.api.getDevices()).find(({ is_current }) => !is_current)!;
    await elsewhere.api.logoutDevice(own.id);
    await device.failure("GET_USER_DEVICES");
    for (const window of windows) await notice(window).waitFor();
  };
  const untilAllAreFree = async (username: string) => {
    for (const window of windows) {
      await notice(window).waitFor({ state: "detached" });
      await untilSignedInAs(window, username);
    }
  };

  await t.test("after an ended session, a log-in in one window frees both", async () => {
    await endSessionElsewhere();
    await button(page, "Forgot password?").click();
    await page.getByRole("textbox", { name: "Email" }).fill("nobody@example.com");
    await button(page, "Reset").click();
    await shows(page, "Account with specified email is not registered");
    await page.keyboard.press("Escape");
    await button(page, "Reset").click();
    await shows(page, "Your reset link has been sent to your email");
    await page.keyboard.press("Escape");
    assert.equal(service.readMails()[0]!.to, email);

    await enter(windows[1]!, /^Password/, STRONG_PASSWORD);
    await untilAllAreFree(email);
    await device.showsHosts("web");
  });

  await t.test("and so does a log-out", async () => {
    await endSessionElsewhere();
    await button(page, "Log out").click();
    await button(page, "Cancel").click();
    await button(page, "Log out").click();
    await page
      .getByRole("dialog", { name: "Confirm logout" })
      .getByRole("button", { name: "Log out" })
      .click();
    await untilAllAreFree("");
    await device.showsHosts();
  });

  await t.test("a log-out asks what becomes of biometric keys, and goes on only with an answer", async () => {
    await device.ask("SET_HARDWARE_KEYS", [new HardwareKey({ storage: SECURE_ENCLAVE_STORAGE_NAME })]);
    const sent = await page.evaluateHandle(() => {
      const take = {
        "@@redux-saga/IO": true,
        combinator: false,
        type: "TAKE",
        payload: { pattern: "LOGOUT/request" },
      };
      return {
        action: storeForUi.runner
          .run(function* () {
            return (yield take) as unknown;
          })
          .toPromise(),
      };
    });
    const answer = requestInPage(page, "SHOW_DIALOG", { dialog: "LogOut", target: 3 });
    await button(page, "Log out").click();
    await shows(page, "You have 1 key stored on your computer");
    assert.equal(await button(page, "Log out").isDisabled(), true);
    await page.getByText("Keep biometric keys", { exact: true }).click();
    for (const name of ["Back", "Log out", "Log out"]) await button(page, name).click();
    await answer;
    assert.deepEqual(await sent.evaluate(async ({ action }) => (await action).payload), {
      keepSepKeys: true,
    });
  });

  await t.test(
    "a log-in gets past a forgotten password, a confirmation by mail and a one-time code",
    async () => {
      const bob = await signUp(service);
      const currentCode = await bob.turnOnCodes();
      const answer = offerFeature(page);
      for (const name of ["Enable multiplayer", "Log In", "Continue with email"])
        await button(page, name).click();
      await enter(page, "Email", bob.email);
      await button(page, "Forgot password?").click();
      assert.equal(await field(page, "Email").inputValue(), bob.email);
      await button(page, "Get instructions").click();
      await button(page, "Go to Log in").click();
      service.answerNext("login_v2", 403);
      await enter(page, "Password", password);
      await button(page, "I have verified this device").click();
      await enter(page, "Verification code", currentCode());
      await shows(page, "You've enabled Multiplayer");
      await button(page, "Done").click();
      assert.deepEqual(await answer, { result: { authorized: true } });
    },
  );
});
