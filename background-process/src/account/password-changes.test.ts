import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { scheduler } from "node:timers/promises";
import { changePassword, login } from "#shared/actions/account.ts";
import { accountFeatureToggles } from "#shared/state/user.ts";
import { Teammate } from "#testing/team.ts";
import { codeAt } from "../../../cloud-service/accounts/totp.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { makeHost } from "../storage/test-actions.ts";
import { email, password, TestDevice } from "./test-account.ts";

const newPassword = "battery staple";
const schemas = ["v3", "v5"] as const;

async function openAccount(t: TestContext, schema: (typeof schemas)[number]) {
  const service = await startTestCloud(t);
  const here = await TestDevice.start(t, "here", service);
  await here.signUp();
  service.setAccount(email, { schema });
  const there = await TestDevice.start(t, "there", service);
  await there.signIn();
  await here.facade.store.setHost(makeHost("host"));
  await here.sync();
  await there.sync();
  // This host is still unsent when the keys are replaced.
  await here.facade.store.setHost(makeHost("unsent"));
  return { service, here, there };
}

const statusOf = (work: Promise<unknown>) =>
  work.then(
    () => undefined,
    (error) => error.status as number,
  );

const passwordsOf = ({ facade }: TestDevice) =>
  facade.store.getHosts().map((host) => `${host.label}: ${host.getMergedSshConfig().identity.password}`);

async function turnOnCodes({ facade }: TestDevice): Promise<string> {
  const { secret } = await facade.api.registerUserTotp();
  const { token } = await facade.getSecurityToken(password);
  await facade.api.enableTwoFactorAuth({ security_token: token, otp_token: codeAt(secret, Date.now()) });
  return secret;
}

async function replacePassword({ facade }: TestDevice, authyToken?: string): Promise<void> {
  const profile = await facade.auth.updateUserProfile();
  await (accountFeatureToggles(profile).encryption_schema === "v5"
    ? facade.passwordChanges.changePasswordWithSecurityToken(password, newPassword, authyToken)
    : facade.passwordChanges.changePassword({ oldPassword: password, newPassword, authyToken }));
}

/** The other device still has the old session and keys; after signing in again it can read everything. */
async function assertTakenOver(here: TestDevice, there: TestDevice): Promise<void> {
  assert.equal(await statusOf(there.signIn()), 401, "the old password has ended");
  await there.signIn({ password: newPassword });
  await here.facade.store.setHost(makeHost("later"));
  await here.sync();
  await there.sync();
  const expected = ["host", "later", "unsent"].map((label) => `${label}: secret of a host`);
  assert.deepEqual([passwordsOf(here).sort(), passwordsOf(there).sort()], [expected, expected]);
}

for (const schema of schemas) {
  test(`a new password opens everything on every device, and the old one nothing, in schema ${schema}`, async (t) => {
    const { here, there } = await openAccount(t, schema);
    const secret = await turnOnCodes(here);
    assert.equal(await statusOf(replacePassword(here)), 487);
    assert.equal(await statusOf(replacePassword(here, "000000")), 487);
    assert.equal(await statusOf(there.sync()), undefined, "nothing has changed yet");

    await replacePassword(here, codeAt(secret, Date.now()));
    assert.equal(await statusOf(there.sync()), 401, "other sessions have ended");
    await here.sync();
    const { token } = await here.facade.getSecurityToken(newPassword);
    await here.facade.api.disableTwoFactorAuth({
      security_token: token,
      otp_token: codeAt(secret, Date.now()),
    });
    await assertTakenOver(here, there);
  });

  test(`a mailed code lets the user set a new password, in schema ${schema}`, async (t) => {
    const { service, here, there } = await openAccount(t, schema);
    await here.facade.api.sendVerificationCode();
    assert.equal(await statusOf(here.facade.api.sendVerificationCode()), 429);
    const verificationCode = /\d{8}/.exec(service.readMails()[0]!.text)![0];
    const recover = (code: string) =>
      here.facade.passwordChanges.recoverAccount({ verificationCode: code, newPassword });
    assert.equal(await statusOf(recover("00000000")), 400);
    await recover(verificationCode);
    assert.equal(await statusOf(recover(verificationCode)), 400, "a code is good for one change");
    await assertTakenOver(here, there);
  });
}

test("a change whose answer was lost says that the new password may count", async (t) => {
  const service = await startTestCloud(t);
  const user = await Teammate.signUp(t, service, "ada");
  const change = () => user.ask(changePassword, { oldPassword: password, newPassword });
  service.answerNext("regenerateSpecs", "lost", "lost");
  await assert.rejects(change(), { status: 0, message: "Network error" });
  service.answerNext("regenerateSpecs");
  service.answerNext("changePasswordWithSecurityToken", "lost");
  await assert.rejects(change(), { status: 0, message: /new password may be in force/ });
  await assert.rejects(user.ask(login, { ...user.login, isReLogin: true }), { status: 401 });
  await user.ask(login, { ...user.login, password: newPassword, isReLogin: true });
});

test("a recovery leaves the records of schema v5 readable after the next password", async (t) => {
  const { service, here } = await openAccount(t, "v5");
  const { api, passwordChanges } = here.facade;
  await api.sendVerificationCode();
  const verificationCode = /\d{8}/.exec(service.readMails()[0]!.text)![0];
  await passwordChanges.recoverAccount({ verificationCode, newPassword });
  await passwordChanges.changePasswordWithSecurityToken(newPassword, password);
  const third = await TestDevice.start(t, "third", service);
  await third.signIn();
  await third.sync();
  assert.deepEqual(passwordsOf(third).sort(), ["host: secret of a host", "unsent: secret of a host"]);
});

test("an account moves to the newer encryption with all its records", async (t) => {
  const { service, here, there } = await openAccount(t, "v3");
  const { facade } = here;
  const { token: security_token } = await facade.getSecurityToken(password);
  const { verifier, srp_salt: salt } = await facade.getSrpSpecs(password);
  const profile = await facade.auth.updateUserProfile();
  await facade.migrateToNewCrypto(profile, { security_token, verifier, salt });
  await facade.syncAllData(await facade.auth.updateUserProfile());
  await there.sync();
  const third = await TestDevice.start(t, "third", service);
  await third.signIn();
  await third.sync();
  const expected = ["host: secret of a host", "unsent: secret of a host"];
  assert.deepEqual([passwordsOf(there).sort(), passwordsOf(third).sort()], [expected, expected]);
});

test("a log-out during a password change leaves neither the new session nor its keys", async (t) => {
  const { here } = await openAccount(t, "v5");
  const { facade } = here;
  const { api, credentialsStorage, securityTokenCache } = facade;
  const erasing = t.mock.method(securityTokenCache, "clearSessionState");
  const change = api.changePasswordWithSecurityToken.bind(api);
  let leaving: Promise<void> | undefined;
  t.mock.method(api, "changePasswordWithSecurityToken", async (...args: Parameters<typeof change>) => {
    const answer = await change(...args);
    leaving = facade.logout();
    await scheduler.yield();
    // The new keys are still to be stored.
    assert.equal(erasing.mock.callCount(), 0, "nothing is erased before the change is over");
    return answer;
  });
  await replacePassword(here);
  await leaving;
  const left = [credentialsStorage.getApiKey(), credentialsStorage.getRNCryptorSet()];
  assert.deepEqual([facade.isLoggedOut(), ...left], [true, null, null]);
});
