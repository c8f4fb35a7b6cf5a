import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { followLatestLink, latestLinkTo, startTeam } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { connectToCloud, startTestCloud, testDevice } from "../../background-process/src/api/test-cloud.ts";
import type { CloudService } from "../start-cloud-service.ts";
import { password, signUp } from "../test-client.ts";
import { runRestoreCommand } from "./restore-command.ts";

const FORMER = "ada@former-job.example";
const NEW = "ada@home.example";

const signUpAs = (service: CloudService, email: string, itsPassword = password) =>
  connectToCloud(service).gateway.signUp({ email, password: itsPassword });

async function logIn(service: CloudService, email: string, itsPassword = password) {
  const { gateway } = connectToCloud(service);
  const answer = await gateway.login({ email, password: itsPassword, device: testDevice("one") });
  return answer.bulk_account.account;
}

/** Where the mail with the reset goes that somebody asks for with this address. */
async function resetMailOf(service: CloudService, email: string): Promise<string | undefined> {
  await connectToCloud(service).api.resetPassword(email);
  return service.readMails()[0]?.to;
}

async function changeAddress({ api, securityToken }: Awaited<ReturnType<typeof signUp>>, email: string) {
  await api.changeEmail({ email, security_token: await securityToken() });
}

test("whoever reads a user's former mailbox has no say in the account, though the new address isn't confirmed", async (t) => {
  const service = await startTestCloud(t);
  const user = await signUp(service, FORMER);
  await resetMailOf(service, FORMER);
  await changeAddress(user, NEW);
  await assert.rejects(followLatestLink(service, FORMER), /does not work/);
  await assert.rejects(resetMailOf(service, FORMER), { status: 400 });
  assert.equal(await resetMailOf(service, NEW), NEW);
  assert.equal((await user.api.bulkAccount()).account.email, NEW);
});

test("a password still opens the account under the former address until somebody else has that", async (t) => {
  const service = await startTestCloud(t);
  const user = await signUp(service, FORMER);
  await changeAddress(user, "ada@hoem.example");
  const { id } = await logIn(service, FORMER);
  const { api } = connectToCloud(service);
  await assert.rejects(api.checkEmailAvailable({ email: FORMER, purpose: "log-in" }), { status: 400 });
  await api.checkEmailAvailable({ email: FORMER, purpose: "sign-up" });

  await signUpAs(service, FORMER, "of the other Ada");
  assert.notEqual((await logIn(service, FORMER, "of the other Ada")).id, id);
  await assert.rejects(logIn(service, FORMER), { status: 401 });
  await changeAddress(user, NEW);
  assert.equal((await logIn(service, NEW)).id, id);
  await assert.rejects(changeAddress(user, FORMER), { responseJSON: { email: ["User already exists."] } });
});

test("no stranger takes a confirmed former address from the user by having it for a moment", async (t) => {
  const service = await startTestCloud(t);
  const user = await signUp(service, FORMER);
  await user.api.confirmEmail();
  await followLatestLink(service, FORMER);
  await changeAddress(user, "ada@hoem.example");
  await changeAddress(await signUp(service, FORMER), "eve@evil.example");
  assert.equal((await logIn(service, FORMER)).email, "ada@hoem.example");
});

test("a change that the user takes back leaves the address confirmed", async (t) => {
  const service = await startTestCloud(t);
  const user = await signUp(service, FORMER);
  await user.api.confirmEmail();
  await followLatestLink(service, FORMER);
  for (const [email, isConfirmed] of [
    [NEW, false],
    ["ada@another.example", false],
    [FORMER, true],
    [FORMER.toUpperCase(), true],
  ] as const) {
    await changeAddress(user, email);
    const { account } = await user.api.bulkAccount();
    assert.deepEqual([account.email, account.is_email_confirmed], [email, isConfirmed]);
  }
});

test("the owner of an address gets it back from whoever has claimed it", async (t) => {
  const service = await startTestCloud(t);
  const email = "cfo@example.com";
  await changeAddress(await signUp(service, FORMER), email);
  await assert.rejects(signUpAs(service, email), { message: "User already exists." });
  assert.equal(await resetMailOf(service, email), email);
  await followLatestLink(service, email);
  await signUpAs(service, email);
  // The claimed address can have been mistyped, so the other account can still be restored.
  await assert.rejects(logIn(service, FORMER), { status: 488 });
});

for (const [what, isFormerTaken] of [
  ["a mistyped address", false],
  ["a mistyped address, whose reader also has the former one", true],
] as const)
  test(`an account that was reset by ${what} can be taken back for 30 days`, async (t) => {
    const folder = temporaryFolder(t);
    const service = await startTestCloud(t, folder);
    const user = await signUp(service, FORMER);
    const { id } = (await user.api.bulkAccount()).account;
    await changeAddress(user, "ada@hoem.example");
    if (isFormerTaken) await signUpAs(service, FORMER, "Eve's");
    await resetMailOf(service, "ada@hoem.example");
    const page = await (await fetch(latestLinkTo(service, "ada@hoem.example"))).text();
    assert.match(page, /will be removed on/);
    await followLatestLink(service, "ada@hoem.example");
    await signUpAs(service, "ada@hoem.example", "the reader's");
    await assert.rejects(user.api.bulkAccount(), { status: 401 });

    const answer = runRestoreCommand(["--data", join(folder, "cloud"), "--email", FORMER]);
    const address = / log in again as (\S+)\.$/.exec(answer)![1]!;
    assert.equal((await logIn(service, address)).id, id);
  });

test("a reset by an address that was never confirmed frees it also for an account that had no other", async (t) => {
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  const user = await signUp(service, FORMER);
  await resetMailOf(service, FORMER);
  await followLatestLink(service, FORMER);
  const { api } = connectToCloud(service);
  for (const purpose of ["log-in", "sign-up"] as const)
    await api.checkEmailAvailable({ email: FORMER, purpose });
  runRestoreCommand(["--data", join(folder, "cloud"), "--email", FORMER]);
  await logIn(service, FORMER);
  await assert.rejects(user.api.bulkAccount(), { status: 401 });
});

test("whoever doesn't know the account that has their address takes it back, and its user loses nothing", async (t) => {
  const service = await startTestCloud(t);
  const user = await signUp(service, FORMER);
  const email = "a.stranger@example.com";
  await changeAddress(user, email);
  await resetMailOf(service, email);
  const link = latestLinkTo(service, email);
  assert.match(
    await (await fetch(link)).text(),
    /Take my address back.*will be removed on.*Remove all data/s,
  );
  const takeBack = () => fetch(link, { method: "POST", body: new URLSearchParams({ free: "1" }) });
  assert.deepEqual([(await takeBack()).status, (await takeBack()).status], [200, 404]);
  await signUpAs(service, email);
  assert.equal((await user.api.bulkAccount()).account.email, FORMER);

  await resetMailOf(service, FORMER);
  assert.doesNotMatch(await (await fetch(latestLinkTo(service, FORMER))).text(), /Take my address back/);

  await changeAddress(user, NEW);
  await user.api.confirmEmail();
  await signUpAs(service, FORMER);
  const withoutFormer = latestLinkTo(service, NEW);
  assert.doesNotMatch(await (await fetch(withoutFormer)).text(), /Take my address back/);
  const answer = await fetch(withoutFormer, { method: "POST", body: new URLSearchParams({ free: "1" }) });
  assert.equal(answer.status, 404);
});

test("a team sees and invites people by confirmed addresses, whoever helps to hide one", async (t) => {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service, "owner", { isLive: true });
  const eve = await add("eve@evil.example");
  const seen = async () => (await owner.facade.api.getTeamMembers()).results.map(({ email }) => email);
  const change = async ({ facade }: typeof eve, email: string) => {
    const { token } = await facade.getSecurityToken(password);
    await facade.api.changeEmail({ email, security_token: token });
  };
  await change(eve, "cfo@example.com");
  // An accomplice takes the address that others see, and leaves it, too.
  const accomplice = await signUp(service, "eve@evil.example");
  await changeAddress(accomplice, "another@evil.example");
  assert.deepEqual(await seen(), ["eve@evil.example"]);
  const { participants } = await owner.facade.api.getAllVaults();
  assert.deepEqual(participants.map(({ email }) => email).sort(), ["eve@evil.example", owner.email]);

  const invite = (email: string) => owner.facade.api.inviteTeamMember({ email, role: "Editor" });
  await assert.rejects(invite("Eve@evil.example"), {
    responseJSON: { email: ["This person is in the team already."] },
  });
  assert.equal((await invite("cfo@example.com")).email, "cfo@example.com");

  await eve.facade.api.confirmEmail();
  await followLatestLink(service, "cfo@example.com");
  await owner.until(({ user }) => user.team_members.some(({ email }) => email === "cfo@example.com"));
});
