import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import type { Locator } from "playwright-core";
import {
  createTeam,
  generateInvitationLink,
  getManageTeamLink,
  inviteTeamMember,
  leaveTeam,
  modifyTeam,
} from "#shared/actions/team.ts";
import { Host } from "#shared/records/host.ts";
import { openPage } from "#testing/browser-page.ts";
import { followLatestLink, latestLinkTo, startTeam, Teammate } from "#testing/team.ts";
import { password } from "../../background-process/src/account/test-account.ts";
import { connectToCloud, startTestCloud, testDevice } from "../../background-process/src/api/test-cloud.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

test("the pages of a team, in a real browser", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  const page = await openPage(t);
  const says = (text: string | RegExp) => page.getByText(text).waitFor();
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  /** Presses a button that asks first, and gives the question. */
  const answer = async (button: Locator, isSure: boolean) => {
    const asked = page.waitForEvent("dialog").then(async (dialog) => {
      await (isSure ? dialog.accept() : dialog.dismiss());
      return dialog.message();
    });
    await button.click();
    return asked;
  };
  const agreeTo = (name: string) => answer(page.getByRole("button", { name, exact: true }), true);
  const members = async () => (await owner.facade.api.getTeamMembers()).results.map(({ email }) => email);
  const manage = async (user: Teammate) => {
    const { url } = await user.ask(getManageTeamLink, undefined);
    await page.goto(url);
    return url;
  };
  const hostileName = '<img src=x alt="planted">';
  await owner.ask(modifyTeam, { name: hostileName });

  await t.test("an invitation stays good until a confirmed account without a team has used it", async () => {
    const email = "late@example.com";
    await owner.ask(inviteTeamMember, { email, role: "Member" });
    const link = latestLinkTo(service, email);
    await page.goto(link);
    assert.equal(await page.getByRole("heading").textContent(), `Join ${hostileName}`);
    await press("Join the team");
    await says(/There is no account/);

    const { api, gateway } = connectToCloud(service);
    await gateway.signUp({ email, password });
    api.updateApiToken(
      (await gateway.login({ email, password, device: testDevice("late") })).credentials.token,
    );
    await press("Join the team");
    await says(/not confirmed/);
    await api.confirmEmail();
    await followLatestLink(service, email);
    await page.goto(link);
    assert.deepEqual(await members(), []);
    await press("Join the team");
    await says(/You have joined/);
    const { team, hasAccessToSharedData } = await api.bulkAccount();
    assert.deepEqual([team?.role, hasAccessToSharedData, await members()], ["Member", false, [email]]);
    assert.equal((await page.goto(link))?.status(), 404);

    const { owner: other } = await startTeam(t, service, "other");
    await other.ask(inviteTeamMember, { email, role: "Editor" });
    await page.goto(latestLinkTo(service, email));
    await press("Join the team");
    await says(/in a team already/);
  });

  await t.test("the team's link mails an invitation, once a minute", async () => {
    const { url } = await owner.ask(generateInvitationLink, { createTeam: false });
    for (const answer of [/on its way/, /can be sent in \d+ seconds/]) {
      await page.goto(url);
      await page.getByLabel("Email").fill("guest@example.com");
      await press("Send invitation");
      await says(answer);
    }
    assert.equal(service.readMails().filter(({ to }) => to === "guest@example.com").length, 1);
    assert.equal((await page.goto(`${url}x`))?.status(), 404);
  });

  const bob = await team.add("bob");
  await bob.facade.api.setFullName({ firstName: hostileName, lastName: "" });

  await t.test("the owner invites, withdraws and removes", async () => {
    const url = await manage(owner);
    const [cookie] = await page.context().cookies(page.url());
    assert.deepEqual([cookie?.httpOnly, cookie?.sameSite], [true, "Strict"]);
    assert.equal((await fetch(url, { redirect: "manual" })).status, 404);
    assert.equal((await fetch(page.url())).status, 401);
    assert.equal(await page.locator("img").count(), 0);

    await page.getByLabel("Email").fill(bob.email);
    await press("Invite");
    await says(/in the team already/);
    await page.getByLabel("Email").fill("new@example.com");
    await press("Invite");
    const row = (email: string) => page.getByRole("listitem").filter({ hasText: email });
    const question = await answer(row("late@example.com").getByRole("button"), false);
    assert.equal(question, "Remove late@example.com from the team?");
    assert.equal((await members()).length, 2);
    page.once("dialog", (dialog) => dialog.accept());
    for (const email of ["new@example.com", "late@example.com"]) {
      await row(email).getByRole("button").click();
      await row(email).waitFor({ state: "detached" });
    }
    await page.getByLabel("Email").fill("new@example.com");
    await press("Invite");
    await says(/A new invitation can be sent in \d+ seconds/);
    await says("guest@example.com");
    assert.deepEqual(await members(), [bob.email]);
    assert.equal((await fetch(latestLinkTo(service, "new@example.com"))).status, 404);
  });

  await t.test("a member can only leave, and the page ends with the device's session", async () => {
    const cy = await team.add("cy");
    await manage(bob);
    const [invite] = (await owner.facade.api.getTeamInvites()).results;
    for (const form of [{ remove: cy.userId }, { withdraw: invite!.id }] as Record<string, number>[]) {
      assert.equal((await page.request.post(page.url(), { form })).status(), 403);
    }
    const foreign = { form: { leave: 1 }, headers: { origin: "http://127.0.0.1:1" } };
    assert.equal((await page.request.post(page.url(), foreign)).status(), 403);
    assert.equal(await agreeTo("Leave the team"), `Leave ${hostileName}?`);
    await says(/not in a team/);
    assert.deepEqual(await members(), [cy.email]);
    await bob.facade.logout();
    assert.equal((await page.reload())?.status(), 401);
  });

  await t.test(
    "an owner whom nobody has joined ends the team, once the page has named what is lost",
    async () => {
      const carl = await Teammate.signUp(t, service, "carl");
      await carl.ask(createTeam, { teamName: "Alone" });
      const save = async (label: string, vault: string) => {
        await carl.store.setHost(new Host({ ...carl.inVault(vault), label, address: "192.0.2.1" }));
        await carl.sync();
      };
      await save("own", "Personal");
      await save("shared", "Team");
      await owner.ask(inviteTeamMember, { email: carl.email, role: "Editor" });
      await page.goto(latestLinkTo(service, carl.email));
      await press("Join the team");
      await says(/in a team already/);

      await assert.rejects(carl.ask(leaveTeam, undefined), { status: 400 });
      await manage(carl);
      await says(/Its vaults hold 1 host\./);
      await save("unseen", "Team");
      await agreeTo("Leave and end the team");
      await says("The team's vaults still hold 2 hosts.");
      await agreeTo("Leave and end the team");
      await says(/not in a team/);
      await carl.catchUp();
      const labels = () => carl.store.getHosts().map(({ label }) => label);
      assert.deepEqual(labels(), ["own"]);

      await owner.store.setHost(new Host({ ...owner.inVault("Team"), label: "hers", address: "192.0.2.2" }));
      await owner.sync();
      await followLatestLink(service, carl.email);
      await team.grant(carl);
      assert.deepEqual(labels().sort(), ["hers", "own"]);
      await manage(owner);
      await says(/once nobody else is in it/);
      // From a page that was opened while nobody else was.
      assert.equal((await page.request.post(page.url(), { form: { leave: 99 } })).status(), 400);
      await carl.ask(leaveTeam, undefined);
    },
  );

  await t.test(
    "the cookie opens nothing for another server of this computer that the browser visits",
    async () => {
      await manage(owner);
      const team = page.url();
      const [cookie] = await page.context().cookies(team);
      const seen: string[] = [];
      const other = createServer((request, response) => {
        seen.push(String(request.headers.cookie));
        response.end();
      }).listen(0, "127.0.0.1");
      await once(other, "listening");
      t.after(() => other.close());
      for (const path of ["/", "/account/team", "/account/team/"]) {
        await page.goto(`http://127.0.0.1:${(other.address() as AddressInfo).port}${path}`);
      }
      assert.ok(seen.every((cookies) => !cookies.includes(cookie!.value)));
      const headers = { cookie: `${cookie!.name}=${cookie!.value}` };
      const leave = { method: "POST", headers, body: new URLSearchParams({ leave: "1" }) };
      const { address } = service;
      const asked = [`${address}/account/team`, `${address}/account/team/${cookie!.value}`].flatMap((url) => [
        fetch(url, { headers }),
        fetch(url, leave),
      ]);
      const statuses = (await Promise.all([...asked, fetch(team)])).map(({ status }) => status);
      assert.deepEqual(statuses, Array(5).fill(401));
      await page.goto(team);
      await page.getByText(owner.email).first().waitFor();
    },
  );

  await t.test("links and the cookie expire", async (t) => {
    await manage(owner);
    const [cookie] = await page.context().cookies(page.url());
    const { url } = await owner.ask(getManageTeamLink, undefined);
    const statusAfter = async (ms: number, address: string) => {
      t.mock.timers.enable({ apis: ["Date"], now: Date.now() + ms });
      const headers = { cookie: `${cookie!.name}=${cookie!.value}` };
      const { status } = await fetch(address, { headers, redirect: "manual" });
      t.mock.timers.reset();
      return status;
    };
    const invitation = latestLinkTo(service, "guest@example.com");
    const statuses = [
      await statusAfter(61_000, url),
      await statusAfter(61_000, page.url()),
      await statusAfter(31 * 60_000, page.url()),
      await statusAfter(13 * DAY_MS, invitation),
      await statusAfter(14 * DAY_MS, invitation),
    ];
    assert.deepEqual(statuses, [404, 200, 401, 200, 404]);
  });
});
