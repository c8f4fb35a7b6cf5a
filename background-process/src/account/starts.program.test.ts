import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { get } from "node:http";
import { createServer } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { expectAction } from "#testing/forms.ts";
import { processEnd } from "#testing/process-end.ts";
import { connectToCloud, startTestCloud } from "../api/test-cloud.ts";
import { type Device, settled, startDevice } from "./test-program.ts";
import { ServiceProcess } from "./test-service-process.ts";

const email = "ada@example.com";
const password = "correct horse";

const saveHost = (device: Device, label: string) =>
  device.ask("SAVE_HOST", { host: { label, address: "192.0.2.1" } });

/** Runs the program once with an account and returns its data folder. */
async function leaveAccount(
  t: TestContext,
  service: { address: string },
  rememberPassword = true,
): Promise<string> {
  const device = await startDevice(t, service);
  await settled(device);
  await device.ask("EMAIL_SIGN_UP", { email, password });
  if (!rememberPassword) await device.ask("LOGIN", { username: email, password, rememberPassword });
  await saveHost(device, "web");
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  await device.program.quit();
  return device.program.userDataPath;
}

async function logInOnScreen({ page }: Device): Promise<void> {
  await page.getByLabel(/^Password/).fill(password);
  await page.getByRole("button", { name: "Continue" }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
}

test("without an account the program is usable, and no cloud service is started", async (t) => {
  const device = await startDevice(t, undefined);
  await settled(device);
  assert.equal(await device.isSigningIn(), false);
  await saveHost(device, "web");
  const treatments = await device.page.evaluate(() => storeForUi.store.getState().experiments.treatments);
  assert.deepEqual(treatments, { sign_up_email_verification: "control" });
  assert.equal((await device.failure("SYNC", "does-not-block-ui")).reason, "LoggedOutError");
  await device.program.quit();
  const { userDataPath } = device.program;
  assert.equal(existsSync(join(userDataPath, "cloud")), false);

  const again = await startDevice(t, undefined, { userDataPath });
  await settled(again);
  assert.equal(await again.isSigningIn(), false);
  await again.showsHosts("web");
});

test("a remembered user is restored, even while the service is unreachable", async (t) => {
  const service = await startTestCloud(t);
  const userDataPath = await leaveAccount(t, service);
  await service.close();
  const device = await startDevice(t, service, { userDataPath });
  await settled(device);
  assert.equal(await device.isSigningIn(), false);
  await device.showsHosts("web");
  assert.equal((await device.failure("SYNC", "does-not-block-ui")).reason, "FailedToFetchUser");
  await saveHost(device, "offline");
  await device.showsHosts("offline", "web");
  await device.ask("LOGOUT", { discardsUnsent: true });
  await device.showsHosts();
  assert.equal((await device.failure("SYNC", "does-not-block-ui")).reason, "LoggedOutError");
});

test("a remembered user stays on their screen when the service answers late", async (t) => {
  const service = await ServiceProcess.start(t);
  const userDataPath = await leaveAccount(t, service);
  const resume = service.pause();
  const device = await startDevice(t, service, { userDataPath });
  const { page } = device;
  await settled(device);
  const signedIn = await expectAction(page, "SIGNED_IN");
  await page.getByRole("button", { name: "SFTP" }).click();
  await page.waitForFunction(() => storeForUi.store.getState().navigation.localPath === "/sftp");
  resume();
  await signedIn.seen();
  assert.equal(await page.evaluate(() => storeForUi.store.getState().navigation.localPath), "/sftp");
});

test("a user who is not remembered is asked to log in and keeps their local data", async (t) => {
  const service = await startTestCloud(t);
  const userDataPath = await leaveAccount(t, service, false);
  const device = await startDevice(t, service, { userDataPath });
  await settled(device);
  assert.equal(await device.isSigningIn(), true);
  const emailField = device.page.getByLabel("Email");
  assert.equal(await emailField.inputValue(), email);
  assert.equal(await emailField.isEditable(), false);
  await logInOnScreen(device);
  await settled(device);
  await device.showsHosts("web");
});

test("a user whose session was ended elsewhere is asked once, however many requests fail", async (t) => {
  const service = await startTestCloud(t);
  const userDataPath = await leaveAccount(t, service);
  const device = await startDevice(t, service, { userDataPath });
  await settled(device);
  const other = await startDevice(t, service);
  await other.ask("LOGIN", { username: email, password, rememberPassword: true });
  await other.ask("CHANGE_PASSWORD", { oldPassword: password, newPassword: "another horse" });
  await other.ask("CHANGE_PASSWORD", { oldPassword: "another horse", newPassword: password });

  const requests = ["GET_USER_DEVICES", "REFRESH_USER_PROFILE", "GET_STALE_ENCRYPTION_DEVICES_LIST"];
  const failures = await Promise.all(requests.map((name) => device.failure(name)));
  assert.deepEqual(
    failures.map(({ status }) => status),
    [401, 401, 401],
  );
  await device.page.getByRole("button", { name: "Continue" }).waitFor();
  assert.equal(await device.page.getByRole("dialog").count(), 1);
  await logInOnScreen(device);
  await settled(device);
  await saveHost(other, "from the other");
  await other.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  await device.showsHosts("from the other", "web");
  assert.equal(await device.isSigningIn(), false);
});

test("a blocked user is told so and can continue with the local data", async (t) => {
  const service = await startTestCloud(t);
  const device = await startDevice(t, service);
  await settled(device);
  await device.ask("EMAIL_SIGN_UP", { email, password });
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  service.answerNext("getStaleEncryptionDevices", 490);
  assert.equal((await device.failure("GET_STALE_ENCRYPTION_DEVICES_LIST")).status, 490);
  await device.page.getByText("Access to your account is blocked").waitFor();
  await device.page.getByRole("button", { name: "OK" }).click();
  await device.page.getByRole("dialog").waitFor({ state: "detached" });
  await saveHost(device, "web");
  await device.showsHosts("web");
});

test("the program's own service starts with the account, shows its mails and ends with the program", async (t) => {
  const device = await startDevice(t, undefined);
  await settled(device);
  const sent = device.ask("SEND_EMAIL_VERIFICATION_CODE", { email });
  const text = await device.page.getByText(/Your code is \d{8}/).textContent();
  await sent;
  const emailVerificationCode = /\d{8}/.exec(text!)![0];
  await device.page.getByRole("button", { name: "Copy code" }).click();
  await device.ask("EMAIL_SIGN_UP", { email, password, emailVerificationCode });
  await saveHost(device, "web");
  const findService = () => {
    const pattern = join(device.program.userDataPath, "cloud");
    return execFileSync("pgrep", ["-f", `cloud-service/main.ts --data ${pattern}`], {
      encoding: "utf8",
    }).trim();
  };
  // A service that has died comes back with the next request, and nobody else gets its port meanwhile.
  const pid = Number(findService());
  const port = Number(/127\.0\.0\.1:(\d+)/.exec(readFileSync(`/proc/${pid}/cmdline`, "utf8"))![1]);

  process.kill(pid, "SIGKILL");
  await processEnd(pid);
  const thief = createServer().listen(port, "127.0.0.1").unref();
  await assert.rejects(once(thief, "listening"), { code: "EADDRINUSE" });
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  // A connection that the dying service has not taken yet goes to the next one.
  const hanging = Number(findService());
  process.kill(hanging, "SIGSTOP");
  const asked = get(`http://127.0.0.1:${port}/api/`, { agent: false });
  await once(asked, "finish");
  await saveHost(device, "another");
  process.kill(hanging, "SIGKILL");
  assert.equal((await once(asked, "response"))[0].statusCode, 404);

  // Another user of the computer can have mails sent, but only the own ones show, one at a time.
  await connectToCloud({ address: `http://127.0.0.1:${port}` }).api.sendEmailCode("stranger@example.com");
  const names = ["one@example.com", "two@example.com"];
  for (const email of names) await device.ask("SEND_EMAIL_VERIFICATION_CODE", { email });
  for (const email of names) {
    await device.page.getByText(`Mail to ${email}`).waitFor();
    assert.equal(await device.page.getByText("Mail to").count(), 1);
    await device.page.getByRole("button", { name: "Copy code" }).click();
  }

  findService();
  await device.program.quit();
  assert.throws(findService);
});
