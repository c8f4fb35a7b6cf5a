import assert from "node:assert/strict";
import { test } from "node:test";
import { PROGRAM_KEY_VARIABLE } from "#shared/cloud/service-process.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { connectToCloud, testDevice } from "../../background-process/src/api/test-cloud.ts";
import { startCloudService } from "../start-cloud-service.ts";

test("a program hears of the mails that it or a page behind its links has asked for, and of no others", async (t) => {
  process.env[PROGRAM_KEY_VARIABLE] = "secret";
  t.after(() => delete process.env[PROGRAM_KEY_VARIABLE]);
  const shown: string[] = [];
  const service = await startCloudService({
    folder: temporaryFolder(t),
    onMail: ({ to }) => shown.push(to),
  });
  t.after(() => service.close());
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
    const body = new URLSearchParams({ email: `${name}-page@example.com` });
    assert.ok((await fetch(url, { method: "POST", body })).ok);
  }
  await sendMails("stranger");
  await sendMails("guesser", "wrong");
  await sendMails("user", "secret");
  assert.deepEqual(shown, ["user-code@example.com", "user-invited@example.com", "user-page@example.com"]);
  assert.equal(service.readMails().length, 9);
});
