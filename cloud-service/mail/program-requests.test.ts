/*
 * Runs a real service with a program key and calls it with that key, a wrong one or none. One test
 * compares the mails handed to the callback with those written to the folder, the other shows that
 * failed logins with another key leave the program's own logins open.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { type CloudMail, PROGRAM_KEY_VARIABLE } from "#shared/cloud/service-process.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { connectToCloud, testDevice } from "../../background-process/src/api/test-cloud.ts";
import { startCloudService } from "../start-cloud-service.ts";

/** A service that a program runs for itself, with the key "secret". */
async function startOwnService(t: TestContext, onMail?: (mail: CloudMail) => void) {
  // Set before the service starts, and removed after the test because the other tests in this
  // process share the environment.
  process.env[PROGRAM_KEY_VARIABLE] = "secret";
  t.after(() => delete process.env[PROGRAM_KEY_VARIABLE]);
  const service = await startCloudService({ folder: temporaryFolder(t), onMail });
  t.after(() => service.close());
  return service;
}

test("a program hears of the mails that it or a page behind its links has asked for, and of no others", async (t) => {
  const shown: string[] = [];
  const service = await startOwnService(t, ({ to }) => shown.push(to));
  const { address } = service;

  /** Has mails sent in each way that needs no other person, to addresses that begin with the name. */
  async function sendMails(name: string, key?: string): Promise<void> {
    const { api, gateway } = connectToCloud({ address, key });
    await api.sendEmailCode(`${name}-code@example.com`);
    const email = `${name}@example.com`;
    await gateway.signUp({ email, password: "password" });
    const { credentials } = await gateway.login({ email, password: "password", device: testDevice(name) });
    api.updateApiToken(credentials.token);
    await api.createTeam({ name: "Crew" });
    await api.inviteTeamMember({ email: `${name}-invited@example.com`, role: "Editor" });
    const { url } = await api.generateInvitationLink();
    // The form is posted without any key. It counts as the program's only if the account behind
    // the link was used with the right key before, as with "user" but not with "guesser".
    await postEmail(url, `${name}-page@example.com`);
    // The redirect is not followed, so that its cookie and location can be read here and used for
    // the next request.
    const entered = await fetch((await api.getManagementLink()).url, { redirect: "manual" });
    const [cookie] = entered.headers.get("set-cookie")!.split(";");
    await postEmail(address + entered.headers.get("location"), `${name}-managed@example.com`, cookie);
  }
  async function postEmail(url: string, email: string, cookie = ""): Promise<void> {
    const body = new URLSearchParams({ email });
    const { status } = await fetch(url, { method: "POST", body, headers: { cookie }, redirect: "manual" });
    assert.ok(status < 400, `${status}`);
  }

  await sendMails("stranger");
  await sendMails("guesser", "wrong");
  await sendMails("user", "secret");
  const mails = ["code", "invited", "page", "managed"];
  // Compares the order too, so the mails must arrive in the order in which sendMails causes them.
  assert.deepEqual(
    shown,
    mails.map((name) => `user-${name}@example.com`),
  );
  // The callback is selective, the folder is not: three callers with four mails each leave 12.
  assert.equal(service.readMails().length, 3 * mails.length);
});

test("another user of the computer who guesses at a password does not lock out the program's", async (t) => {
  const { address } = await startOwnService(t);
  const email = "ada@example.com";
  const logIn = (key: string, guess: string) =>
    connectToCloud({ address, key }).gateway.login({ email, password: guess, device: testDevice(key) });
  await connectToCloud({ address }).gateway.signUp({ email, password: "right" });
  // Five wrong guesses get 401. After them even the right password gets 408, but only for this
  // key: the program's login below still succeeds, and meets the same limit after five failures of
  // its own.
  for (let tries = 0; tries < 5; tries++) await assert.rejects(logIn("guessed", "wrong"), { status: 401 });
  await assert.rejects(logIn("guessed", "right"), { status: 408 });
  await logIn("secret", "right");
  for (let tries = 0; tries < 5; tries++) await assert.rejects(logIn("secret", "wrong"), { status: 401 });
  await assert.rejects(logIn("secret", "right"), { status: 408 });
});
