/*
 * These tests drive the running program through its pages against a test cloud, following a user
 * without a team until records are shared and teammates invited. Each test starts a service and a
 * device of its own, acts through dialogs and direct requests, and then checks two sides: the
 * page's store for what has become shared, and the service's mails for who was invited. Steps
 * within a test build on each other, since the team, records and mails left by one are what the
 * next one counts. The waits matter because the dialogs, the store and the settings window change
 * asynchronously.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import type { HostFields } from "#shared/records/host.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { isTeamSelector } from "#shared/state/user.ts";
import { refuseWrites } from "#testing/full-disk.ts";
import { cardMenuEntries, chooseInCardMenu } from "#testing/hosts-screen.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import { openSettings } from "#testing/settings.ts";
import { button, enter, enterMailedCode, STRONG_PASSWORD, untilSignedInAs } from "#testing/sign-in.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { Teammate, type TeamService } from "#testing/team.ts";
import { wizard } from "#testing/team-program.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

/** Everybody but the owner who has had a mail, once for each. */
const invited = (service: TeamService) =>
  service
    .readMails()
    .map(({ to }) => to)
    .filter((to) => to !== "ada@example.com")
    .sort();

/**
 * The callback runs inside the page, so it can use the page's global store but no variable of this
 * test. Known hosts and port forwarding rules are not collected here; tests that care about those
 * read the store themselves.
 */
const sharedLabels = (page: Page) =>
  page.evaluate(() => {
    const { groups, hosts, snippets } = storeForUi.store.getState().entities;
    return [...groups, ...hosts, ...snippets]
      .filter(({ is_shared }) => is_shared)
      .map(({ label }) => label)
      .sort();
  });

const checklist = (page: Page) => page.getByRole("region", { name: "Team steps" });

test("a user without an account shares a host, and retries when the move fails", async (t) => {
  const service = await startTestCloud(t);
  const first = await startDevice(t, service);
  await settled(first);
  // The first run leaves a data directory behind. It has to end before writes to that directory
  // are restricted, and the second device then starts on the same path.
  await first.program.quit();
  const { userDataPath } = first.program;
  // The first group fills the disk, and the second frees it.
  refuseWrites(userDataPath, "hosts", { table: "groups", rows: 1 });
  const device = await startDevice(t, service, { userDataPath });
  // Works as the switch for the simulated full disk: with one group row, writes to hosts are
  // refused; with two they succeed again. The test calls it once before the move and once before
  // the last retry.
  const addGroup = () => device.ask("SAVE_GROUP", { label: "switch" });
  const { page } = device;
  await settled(device);
  const login = { is_visible: true, label: "Login", username: "root", password: "secret" };
  const host = await device.ask<HostFields>("SAVE_HOST", {
    host: { label: "web", address: "a", ssh_config: { identity: login } },
  });
  const { identity } = host.ssh_config!;
  // Reuses the identity that came back from saving the first host, so both hosts hang on one
  // login. Sharing only "web" must then leave the login of "private" unshared.
  await device.ask("SAVE_HOST", { host: { label: "private", address: "b", ssh_config: { identity } } });
  // The rule belongs to "web" but is never picked in the wizard, which speaks of 1 item. It is
  // expected to be shared along with its host.
  await device.ask("SAVE_PORT_FORWARDING_RULE", {
    label: "tunnel",
    pf_type: "Dynamic Rule",
    local_port: 1080,
    host,
  });
  const setup = wizard(page, "Set up your team");

  await chooseInCardMenu(page, "web", "Collaborate");
  await setup.press("Continue");
  await button(page, "Continue with email").click();
  await enter(page, "Email", "ada@example.com");
  await enterMailedCode(page, service);
  await enter(page, "Password", STRONG_PASSWORD);

  await setup.shows("Move 1 item to the Team Vault");
  // Next stays disabled until one of the ways to handle credentials has been chosen; the dialog
  // has no preselected answer.
  await setup.button("Next", { disabled: true }).waitFor();
  await setup.dialog.getByRole("radio", { name: /share one set/ }).check();
  await setup.press("Next");
  await setup.button("Done", { disabled: true }).waitFor();
  // The five entries hold four different addresses, because bob is typed twice. Removing the
  // mistaken one leaves three list items. The owner's own address is typed as well, and "invited"
  // leaves it out later.
  for (const name of ["bob", "ada", "bob", "mistake", "carol"]) {
    await setup.dialog.getByRole("textbox", { name: "Email" }).fill(`${name}@example.com`);
    await page.keyboard.press("Enter");
  }
  await setup.press("Remove mistake@example.com");
  await untilEqual(() => setup.dialog.getByRole("listitem").count(), 3);

  // The first sync has stored the hosts' ids, so only the move meets the full disk.
  await page.waitForFunction(() => storeForUi.store.getState().entities.hosts.every(({ id }) => id));
  // The group table now has one row, so the move that follows fails. Doing this before the hosts
  // have their ids would make the first sync fail instead.
  await addGroup();
  await setup.press("Done");
  await setup.shows("Something went wrong");
  // Invitations go out even though the move fails: both people have their mail while nothing is
  // shared yet. The retries below must cope with this half-finished state.
  assert.deepEqual(
    [invited(service), await sharedLabels(page)],
    [["bob@example.com", "carol@example.com"], []],
  );
  const readTeam = () => page.evaluate(() => storeForUi.store.getState().user.team?.id);
  const teamId = await readTeam();

  await setup.press("Back");
  await setup.dialog.getByRole("radio", { name: /share one set/, checked: true }).waitFor();
  // There is still just one group, so this second attempt fails too and offers Retry. Going back
  // has kept the chosen credentials option, which is why Done can be pressed straight away.
  await setup.press("Done");
  await setup.button("Retry").waitFor();
  await addGroup();
  await setup.press("Retry");
  await button(page, "Continue").waitFor();
  // The same team id shows that retrying did not create a second team. The list of mails keeps
  // duplicates, so a repeated invitation to bob would show up as a third entry.
  assert.deepEqual([await readTeam(), invited(service)], [teamId, ["bob@example.com", "carol@example.com"]]);
  assert.deepEqual(await sharedLabels(page), ["web"]);
  // What the user has not chosen stays as it was, and the team gets a copy.
  const { hosts, portForwardingRules } = await page.evaluate(() => storeForUi.store.getState().entities);
  const logins = hosts.map(({ label, credentials_mode, ssh_config }) => {
    const { label: name, password, is_shared } = ssh_config!.identity!;
    return [label, credentials_mode, name, password, is_shared];
  });
  assert.deepEqual(logins, [
    ["web", "credentials_sharing", "Login", "secret", true],
    ["private", null, "Login", "secret", false],
  ]);
  assert.equal(portForwardingRules[0]?.is_shared, true);

  // With every step done, the checklist plays its success once the dialog has gone, and goes too.
  await page.getByText("Team steps - 3 of 3 done").waitFor({ state: "attached" });
  await button(page, "Continue").click();
  await page.waitForFunction(() => {
    const { teamOwnerOnboarding } = storeForUi.store.getState().onboardings;
    return (
      teamOwnerOnboarding.teamSuccessAnimationFinished && !teamOwnerOnboarding.userShouldSeeTeamOnboarding
    );
  });
  await checklist(page).waitFor({ state: "detached" });
  // The menu entry is visible only to users without a team, so it has to be gone even for a host
  // that was not shared.
  assert.ok(!(await cardMenuEntries(page, "private")).includes("Collaborate"));
});

// The subtests share one device and run in order: nobody is invited by the first two, the third
// invites two people, and the fourth relies on sharing being the one step left.
test("a signed-in user invites people from the settings, and shares by the checklist", async (t) => {
  const service = await startTestCloud(t);
  const ada = await Teammate.signUp(t, service, "ada");
  const device = await startDevice(t, service);
  const { page, program } = device;
  await settled(device);
  await device.ask("LOGIN", ada.login);
  const group = await device.ask("SAVE_GROUP", { label: "Servers" });
  await device.ask("SAVE_HOST", { host: { label: "inside", address: "a", group } });
  // The addresses become "web.lan" and "private.lan". The picker's filter is later given text that
  // matches only the address, not the label.
  for (const label of ["web", "private"])
    await device.ask("SAVE_HOST", { host: { label, address: `${label}.lan` } });

  await t.test("a wizard that is cancelled makes no team", async () => {
    const setup = wizard(page, "Set up your team");
    await chooseInCardMenu(page, "Servers", "Collaborate");
    await setup.press("Continue");
    await setup.shows("Move 1 item to the Team Vault");
    await setup.press("Cancel");
    await setup.untilClosed();
  });

  const settings = await openSettings(program, "/invite-people");
  const inviting = wizard(settings, "Invite people");
  // The locator is looked up anew at each use, so a position may be named before its field exists;
  // filling one field makes the next appear.
  const address = (position: number) => inviting.dialog.getByRole("textbox", { name: "Email" }).nth(position);

  await t.test("no success is claimed when no invitation has gone out", async () => {
    await settings.getByRole("button", { name: "Invite members" }).click();
    // Blanks are enough to bring up a second field but do not count as an address, so Invite stays
    // disabled.
    await address(0).fill("  ");
    await address(1).waitFor();
    await inviting.button("Invite", { disabled: true }).waitFor();
    await address(0).fill("no address");
    await inviting.press("Invite");
    await inviting.shows("Enter a valid email address.");
    assert.equal(await inviting.button("Retry").count(), 0, "the same address would be refused for ever");
    await inviting.press("Back");
    await inviting.button("Copy invitation link").waitFor();
    assert.deepEqual([await address(0).inputValue(), invited(service)], ["", []]);
  });

  await t.test("a refused address is passed over, and sharing can wait", async () => {
    for (const [position, email] of ["bob@example.com", "no address", "carol@example.com"].entries()) {
      await address(position).fill(email);
    }
    await inviting.press("Invite");
    await inviting.shows("Not everybody was invited");
    const notInvited = inviting.dialog.getByRole("list", { name: "Not invited" }).getByRole("listitem");
    // The inner text joins the address and the reason for its refusal with a line break, so one
    // string checks both.
    assert.deepEqual(await notInvited.allInnerTexts(), ["no address\nEnter a valid email address."]);
    await inviting.press("Continue");
    await inviting.shows("Share data with your team");
    assert.deepEqual(invited(service), ["bob@example.com", "carol@example.com"]);
    await inviting.press("Do it later");
    await inviting.shows("Your team has been configured!");
    await inviting.press("Done");
    await inviting.untilClosed();
    await settings.getByRole("navigation").getByRole("button", { name: "Team", exact: true }).waitFor();
  });

  await t.test("the picker moves what is selected, also what the filter hides", async () => {
    const sharing = wizard(page, "Share data");
    await checklist(page).getByText("Team steps - 2 of 3 done").waitFor();
    await checklist(page).locator("[aria-current=step]", { hasText: "Share data" }).click();
    // The three items are the group "Servers" and the hosts "web" and "private"; "inside" goes
    // with its group and is not counted. Unticking Groups therefore leaves 2, and ticking it again
    // restores 3.
    await sharing.shows("3 items selected");
    await sharing.button("Move to Team Vault", { disabled: true }).waitFor();
    await sharing.dialog.getByRole("checkbox", { name: "Groups" }).click();
    await sharing.shows("2 items selected");
    await sharing.dialog.getByRole("checkbox", { name: "Groups" }).click();
    // Matches "private.lan" regardless of case and hides the group. Only "private" is then
    // deselected, so "Servers" and "web" must still move although the filter hides them.
    await sharing.dialog.getByRole("textbox", { name: "Filter" }).fill("PRIVATE.L");
    await sharing.button("Groups").waitFor({ state: "detached" });
    await sharing.dialog.getByRole("checkbox", { name: "private" }).click();
    await sharing.dialog.getByRole("radio", { name: /their own/ }).check();
    await sharing.press("Move to Team Vault");
    await sharing.shows("Your team has been configured!");
    assert.deepEqual(await sharedLabels(page), ["Servers", "inside", "web"]);
    await sharing.press("Done");
    await sharing.untilClosed();
  });

  await t.test("the invite step sends one more invitation into the team that is there", async () => {
    // The request is not awaited here, because the steps below have to operate the dialog first;
    // its answer is collected after Done.
    const answer = requestInPage(page, "SHOW_DIALOG", { dialog: "InviteMembersOnboardingStep", target: 3 });
    const step = wizard(page, "Invite members");
    await step.dialog.getByRole("textbox", { name: "Email" }).first().fill("dave@example.com");
    await step.press("Invite");
    await step.shows("The invites have been sent!");
    await step.press("Done");
    await answer;
    assert.ok(invited(service).includes("dave@example.com"));
  });
});

test("a log-in ends the wizard without a team; a known host is then shared without a question on credentials", async (t) => {
  const service = await startTestCloud(t);
  const ada = await Teammate.signUp(t, service, "ada");
  // The known host is stored on ada's own side and synced to the service, so the device can only
  // get it by logging in.
  await ada.store.setKnownHost(new KnownHost({ hostnames: "web.example", key: "ssh-ed25519 AAAA" }));
  await ada.sync();
  const device = await startDevice(t, service);
  const { page } = device;
  await settled(device);
  await device.ask("SAVE_HOST", { host: { label: "web", address: "a" } });
  const setup = wizard(page, "Set up your team");

  await chooseInCardMenu(page, "web", "Collaborate");
  for (const name of ["Continue", "Log In", "Continue with email"]) await setup.press(name);
  await enter(page, "Email", ada.email);
  await enter(page, "Password", ada.login.password);
  await setup.untilClosed();
  await untilSignedInAs(page, ada.email);
  // Ada's side catches up with the service first; otherwise a team made by the wizard could go
  // unnoticed in her state.
  await ada.catchUp();
  assert.equal(isTeamSelector(ada.state), false);

  await page.getByRole("button", { name: "Known Hosts" }).click();
  await chooseInCardMenu(page, "web.example", "Collaborate");
  await setup.press("Continue");
  await setup.dialog.getByRole("textbox", { name: "Email" }).fill("bob@example.com");
  await setup.press("Add");
  await setup.press("Done");
  await setup.shows("1 item has been moved to the team vault successfully.");
  await page.waitForFunction(() => storeForUi.store.getState().entities.knownHosts[0]?.is_shared);
  // The empty list concerns groups, hosts and snippets: the host "web", for which the wizard was
  // first opened, has not been shared.
  assert.deepEqual([invited(service), await sharedLabels(page)], [["bob@example.com"], []]);
  await setup.press("Done");

  // The wizard is of no use once the user has signed in elsewhere to an account that has a team.
  await device.ask("LOGOUT");
  await device.ask("SAVE_HOST", { host: { label: "db", address: "a" } });
  // The exact match is needed because "Known Hosts" contains the same word.
  await page.getByRole("button", { name: "Hosts", exact: true }).click();
  await chooseInCardMenu(page, "db", "Collaborate");
  // The wizard must be open before the log-in, which comes by a direct request and not through the
  // wizard's own form.
  await setup.button("Continue").waitFor();
  await device.ask("LOGIN", ada.login);
  await setup.untilClosed();
});
