import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { deleteAccount } from "#shared/actions/account.ts";
import { Host } from "#shared/records/host.ts";
import { syncHistory } from "#shared/state/history.ts";
import { entryOf, runLogWorkflows, storeSession, upload } from "#testing/session-logs.ts";
import { followLatestLink, latestLinkTo, startTeam, Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { password } from "../../background-process/src/account/test-account.ts";
import { connectToCloud, startTestCloud, testDevice } from "../../background-process/src/api/test-cloud.ts";
import type { CloudService } from "../start-cloud-service.ts";
import { signUp } from "../test-client.ts";
import { runRestoreCommand } from "./restore-command.ts";

const DAY_MS = 24 * 60 * 60 * 1000;
const labelsOf = ({ store }: Teammate) => store.getHosts().map(({ label }) => label);
const logIn = (service: CloudService, email: string) =>
  connectToCloud(service).gateway.login({ email, password, device: testDevice("later") });

/** What an owner does with their account. Either way, the page behind the mailed link is returned. */
const ends = {
  "has deleted": (owner: Teammate) => owner.ask(deleteAccount, { password }),
  "has reset": ({ facade, email }: Teammate) => facade.api.resetPassword(email),
};

/** A team with a host and a recording there by its owner, whose owner's account has just ended in these ways, one after the other. */
async function startWithoutOwner(t: TestContext, ways: (keyof typeof ends)[] = ["has deleted"]) {
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  const { owner, add, addWaiting } = await startTeam(t, service, "ada");
  const [bob, eve] = [await add("bob"), await addWaiting("eve")];
  await storeSession(owner, "prod", [Buffer.from("output")], { vault: "Team" });
  runLogWorkflows(t, owner);
  await owner.sync();
  await upload(owner, "prod");
  await bob.sync();
  const pages: string[] = [];
  for (const way of ways) {
    await ends[way](owner);
    pages.push(await (await fetch(latestLinkTo(service, owner.email))).text());
    await followLatestLink(service, owner.email);
  }
  return { folder, service, owner, bob, eve, pages };
}

const waysToEnd: (keyof typeof ends)[][] = [["has deleted"], ["has reset"], ["has deleted", "has reset"]];
for (const ways of waysToEnd)
  test(`a team goes on for 30 days after its owner ${ways.join(" and ")} the account, and then ends for everybody`, async (t) => {
    // Midnight must not lie between two of the steps, which all name the same day.
    t.mock.timers.enable({ apis: ["Date"], now: new Date().setUTCHours(12, 0, 0, 0) });
    const { folder, service, owner, bob, eve, pages } = await startWithoutOwner(t, ways);
    const days = pages.map((page) => /also ends your team.*until <b>(\w+ \d+, \d{4})</s.exec(page)![1]!);
    const [day] = days as [string];
    const left = (Date.parse(`${day} UTC`) - Date.now()) / DAY_MS;
    assert.ok(left > 28.9 && left <= 30, day);
    assert.deepEqual(new Set(days), new Set([day]));
    for (const { email } of [bob, eve]) {
      const mails = service
        .readMails()
        .filter(({ to, subject }) => to === email && subject === "Your team will be deleted");
      assert.equal(mails.length, 1);
      assert.ok(mails[0]!.text.includes(`"Crew" belongs. On ${day} the team ends`), mails[0]!.text);
    }
    const late = await Teammate.signUp(t, service, "late");
    await bob.facade.api.inviteTeamMember({ email: late.email, role: "Editor" });
    await assert.rejects(followLatestLink(service, late.email), /takes nobody in any more/);
    const isReset = ways.includes("has reset");

    await bob.catchUp();
    await bob.ask(syncHistory, undefined);
    assert.deepEqual(labelsOf(bob), ["prod"]);
    assert.equal(entryOf(bob, "prod")?.log_status, "LOG_SYNCHRONIZED");
    await bob.store.setHost(new Host({ ...bob.inVault("Team"), label: "new", address: "192.0.2.2" }));
    await bob.sync();
    if (isReset) assert.equal((await (await signUp(service, owner.email)).api.bulkAccount()).team, null);
    else await assert.rejects(logIn(service, owner.email), { status: 488, message: new RegExp(day) });

    await service.close();
    for (const [days, hosts] of [
      [29.9, ["prod", "new"]],
      [30.1, []],
    ] as const) {
      const now = Date.now();
      t.mock.timers.setTime(now + days * DAY_MS);
      const later = await startTestCloud(t, folder);
      t.mock.timers.setTime(now);
      const answer = await logIn(later, bob.email);
      const { api } = connectToCloud(later);
      api.updateApiToken(answer.credentials.token);
      const { host_set = [], delete_sets } = await api.getDataSync({ last_synced: "1970-01-01T00:00:00" });
      assert.equal(host_set.length, hosts.length, `after ${days} days`);
      assert.equal(answer.bulk_account.team?.name, hosts.length > 0 ? "Crew" : undefined);
      if (hosts.length === 0) {
        assert.equal(delete_sets?.host_set?.length, 2);
        if (!isReset) await assert.rejects(logIn(later, owner.email), { status: 401 });
      }
      await later.close();
    }
  });

test("the service's operator can take a deletion back, and the team learns of it", async (t) => {
  const { folder, service, owner, bob } = await startWithoutOwner(t);
  const restore = (email: string, data = `${folder}/cloud`) =>
    runRestoreCommand(["--data", data, "--email", email]);
  assert.throws(() => restore(owner.email, folder), { message: `No service keeps its data in ${folder}` });
  for (const email of ["nobody@example.com", bob.email])
    assert.throws(() => restore(email), {
      message: `No account with the address ${email} is being deleted.`,
    });
  assert.match(restore(owner.email), /can log in again/);
  assert.equal((await logIn(service, owner.email)).bulk_account.team?.is_owner, true);
  assert.equal(service.readMails().find(({ to }) => to === bob.email)!.subject, "Your team stays");

  const { api, securityToken } = await signUp(service, "ann@former-job.example");
  const security_token = await securityToken();
  await api.changeEmail({ email: "ann@home.example", security_token });
  await api.deleteAccount({ security_token });
  await followLatestLink(service, "ann@home.example");
  // Colleagues still know the user by it.
  restore("Ann@former-job.example");
  await logIn(service, "ann@home.example");
});

test("a member who deletes the account leaves the team at once", async (t) => {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service, "ada");
  const bob = await add("bob");
  await bob.ask(deleteAccount, { password });
  await followLatestLink(service, bob.email);
  assert.deepEqual((await owner.facade.api.getTeamMembers()).results, []);
  await assert.rejects(bob.facade.api.bulkAccount(), { status: 401 });
  await owner.facade.api.inviteTeamMember({ email: bob.email, role: "Editor" });
  await assert.rejects(followLatestLink(service, bob.email), /There is no account/);
});
