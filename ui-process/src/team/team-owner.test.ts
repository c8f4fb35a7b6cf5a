/*
 * Tests the life of a team end to end, with a test cloud, simulated teammates and a running
 * program. The first test follows an owner through subtests that share one team, page and service,
 * so each builds on what the earlier ones left behind and their order matters. The second follows
 * a member from waiting for access to leaving the team. The pages are driven through accessible
 * roles and names, and many outcomes are also checked in a teammate's state or in the service.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { leaveTeam } from "#shared/actions/team.ts";
import { openTab } from "#shared/state/navigation.ts";
import { isTeamSelector, teamMultiplayerSelector } from "#shared/state/user.ts";
import { allVaultsSelector } from "#shared/state/vaults.ts";
import { dispatchAll } from "#testing/forms.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import { openSettings } from "#testing/settings.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startTeam, type Teammate } from "#testing/team.ts";
import { putOffGrant, startProgramOf, wizard } from "#testing/team-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

/**
 * Catches up first, so that the member's state includes the latest grants. Vaults with a null id
 * are left out, and sorting makes the result independent of their order. An entry reads like "Lab
 * Editor".
 */
async function rolesOf(member: Teammate): Promise<string[]> {
  await member.catchUp();
  return allVaultsSelector(member.state)
    .filter(({ id }) => id !== null)
    .map(({ name, role }) => `${name} ${role}`)
    .sort();
}

// Ten minutes cover the whole chain of subtests.
test("an owner lets members in and looks after the team", { timeout: 600_000 }, async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service, "ada");
  const carol = await team.add("carol", "Member");
  // Carol belongs to Ops but not to Audit. This difference shows later, when her permissions are
  // copied to another member.
  await team.owner.createVault("Ops", [team.owner, "Editor"], [carol, "Editor"]);
  await team.owner.createVault("Audit", [team.owner, "Editor"]);
  const { page, program, line } = await startProgramOf(t, service, team.owner);
  const grant = wizard(page, "Grant vault access");
  // Exact names keep a row from matching another whose name merely contains the same text.
  const row = (name: string) => grant.dialog.getByRole("listitem", { name, exact: true });
  // The inner function runs in the page and can't see variables of the test, so the count is
  // handed over as an argument.
  const untilWaiting = (count: number) =>
    page.waitForFunction(
      (count) =>
        storeForUi.store.getState().user.team_members.filter((one) => !one.is_access_granted).length ===
        count,
      count,
    );
  // Waits until the menu has gone, so that the next choice can't hit the one that is still
  // closing.
  async function chooseRole(vault: string, choice: string | RegExp): Promise<void> {
    await row(vault).getByRole("button").click();
    await page.getByRole("menu").getByText(choice).click();
    await page.getByRole("menu").waitFor({ state: "detached" });
  }

  // Leaves the vault screens before anybody joins, as the dialog must not appear here.
  await dispatchAll(page, [openTab("/sftp")]);
  await page.waitForFunction(() => storeForUi.store.getState().navigation.localPath === "/sftp");
  // The elements are evaluated in order, so bob has joined before dave starts.
  const [bob, dave] = [await team.addWaiting("bob"), await team.addWaiting("dave")];

  await t.test("the dialog waits for a vault screen, and stays away once it is put off", async () => {
    await untilWaiting(2);
    // A request and its answer pass the main process after any request for the dialog.
    await requestInPage(page, "GET_TEAM_INVITES_LIST");
    assert.deepEqual(await page.evaluate(() => storeForUi.store.getState().dialogs), []);
    // The same two members are still waiting; only the change of screen brings the dialog up.
    await dispatchAll(page, [openTab("/hosts")]);
    await grant.shows("New members are waiting for access");
    await putOffGrant(page);
    // By the time this answer arrives, a dialog that opened again would be in the store.
    await requestInPage(page, "GET_TEAM_MEMBERS_LIST");
    assert.deepEqual(await page.evaluate(() => storeForUi.store.getState().dialogs), []);
  });

  await t.test("roles and new vaults survive a lost connection", async () => {
    // The notification leads straight to dave, although bob joined first.
    await page.getByRole("button", { name: "Notifications", exact: true }).click();
    await page
      .getByRole("region", { name: "Notifications" })
      .getByRole("listitem")
      .filter({ hasText: "dave@" })
      .getByRole("button", { name: "Confirm access" })
      .click();
    await grant.shows("dave@example.com");
    await grant.shows("1 of 2 members");
    await chooseRole("Ops", "can edit");
    // Takes back the choice just made, so Ops must be missing from dave's roles at the end.
    await chooseRole("Ops", "no access");
    await chooseRole("Audit", "can view");
    await chooseRole("Team", /Add new vault/);
    // Typing goes to whatever has the focus, so the new field has to have it first.
    await row("New vault").locator("input:focus").waitFor();
    await page.keyboard.type("Ops");
    // The owner already has a vault called Ops.
    await grant.shows("This name is already in use");
    await row("New vault").getByRole("textbox").fill("x");
    // Deleting the last character empties the field but keeps the row, which the next line fills
    // again. Backspace in a field that is already empty removes the row, as the second new vault
    // shows below.
    await page.keyboard.press("Backspace");
    // The blanks around the name must be gone once it is saved: the roles below list "Lab".
    await row("New vault").getByRole("textbox").fill(" Lab ");
    await grant.press("Add vaults");
    await row("New vault").nth(1).locator("input:focus").press("Backspace");
    await row("New vault").nth(1).waitFor({ state: "detached" });

    // From here until the release the program can't reach the service.
    line.refuse();
    await grant.press("Confirm");
    await grant.shows("Connection error");
    await grant.press("Back");
    // Going back after the failure must still show the role chosen before it.
    await row("Audit").getByRole("button", { name: "can view" }).waitFor();
    await grant.press("Confirm");
    // The second failure stays on screen until the line is back, so the retry is tested as well as
    // the way back.
    await grant.button("Try again").waitFor();
    line.release();
    await grant.press("Try again");
    await grant.shows("2 of 2 members");
    // "can view" on Audit became Member, the new vault made dave an Editor, and the withdrawn
    // choice for Ops left nothing.
    assert.deepEqual(await rolesOf(dave), ["Audit Member", "Lab Editor", "Team Editor"]);
  });

  await t.test("the next member starts afresh, and gets the permissions of a teammate", async () => {
    await grant.shows("bob@example.com");
    // Dave was just given "can view" here, and that must not carry over to bob.
    await row("Audit").getByRole("button", { name: "no access" }).waitFor();
    // Copying has to replace this choice, not add to it. Carol isn't in Lab, so bob must end up
    // without it.
    await chooseRole("Lab", "can edit");
    await grant.press("Copy permissions from");
    const sources = page.getByRole("dialog", { name: "Copy permissions from" });
    await sources.locator("input:focus").fill("nobody");
    await sources.getByText("No members found").waitFor();
    // Escape must close the inner dialog alone, as the grant dialog is used again right after.
    await page.keyboard.press("Escape");
    await sources.waitFor({ state: "detached" });
    await grant.press("Copy permissions from");
    // Finds carol although the case and the accent differ.
    await sources.locator("input:focus").fill("CÁR");
    await sources.getByRole("button", { name: /carol/ }).click();
    await row("Ops").getByRole("button", { name: "can edit" }).waitFor();
    await grant.press("Confirm");
    await grant.untilClosed();
    // Bob has carol's two roles, with neither Lab nor Audit.
    assert.deepEqual(await rolesOf(bob), ["Ops Editor", "Team Member"]);
  });

  await t.test("the list closes when nobody waits any more, and a refused grant does not loop", async () => {
    const erin = await team.addWaiting("erin");
    await grant.shows("New member is waiting for access");
    // Erin leaves while the dialog is showing her as the one member waiting, so it has nobody left
    // to list.
    await erin.ask(leaveTeam, undefined);
    await grant.untilClosed();
    assert.equal(isTeamSelector(erin.state), false);

    await team.addWaiting("fred");
    await grant.press("Review permissions");
    // Makes the service answer the next grant with an error.
    service.answerNext("grantAccessToVaults", 500);
    await grant.press("Confirm");
    await grant.shows("Couldn’t set vault permissions");
    await grant.press("Close");
    await grant.untilClosed();
    // Fred is still without access when the new member list arrives, yet the dialog must stay
    // closed after the failed attempt.
    await requestInPage(page, "GET_TEAM_MEMBERS_LIST");
    assert.deepEqual(await page.evaluate(() => storeForUi.store.getState().dialogs), []);
  });

  // Sends gus a first invitation mail, on which the resend checks below depend.
  await requestInPage(page, "INVITE_TEAM_MEMBER", { email: "gus@example.com", role: "Editor" });
  const settings = await openSettings(program, "/manage-team");
  // The names are passed with their "@", so they match the address in the row.
  const person = (name: string) =>
    settings.getByRole("list", { name: "Team members" }).getByRole("listitem").filter({ hasText: name });

  await t.test("the team page lists people, resends an invitation and copies the link", async (t) => {
    await person("ada@").getByText("YOU").waitFor();
    await person("bob@").getByText("Active").waitFor();
    await person("fred@").getByText("Pending access").waitFor();
    const countMails = () => service.readMails().filter(({ to }) => to === "gus@example.com").length;
    const resend = person("gus@").getByRole("button", { name: "Resend invite" });
    // Each outcome shows for two seconds only, so the page watches for it itself.
    const resendUntil = async (outcome: string) => {
      // Watching starts before the click, or an outcome that shows briefly could be missed.
      const isShown = settings.waitForFunction((outcome) => {
        const people = document.querySelectorAll("[aria-label='Team members'] > li");
        return [...people].some(
          ({ textContent }) => textContent.includes("gus@") && textContent.includes(outcome),
        );
      }, outcome);
      await resend.click();
      await isShown;
    };
    // The first mail went out a moment ago, so this attempt falls within the pause and fails.
    await resendUntil("Send failed");
    // The service pauses for a minute between two mails to an address.
    t.mock.timers.enable({ apis: ["Date"], now: Date.now() + 61_000 });
    // Only Date is mocked, so real timers keep running and the waits still work. The clock is 61
    // seconds ahead, just past the pause.
    await resendUntil("Invitation sent");
    t.mock.timers.reset();
    // One mail from the invitation and one from the successful resend; the failed attempt adds
    // none.
    assert.equal(countMails(), 2);

    // A page can read the clipboard only while it has the focus.
    await settings.bringToFront();
    await settings.getByRole("button", { name: "Copy invitation link" }).click();
    // Copying finishes some time after the click, so the clipboard is polled until it holds a
    // link.
    await untilEqual(
      async () => /^http/.test(await settings.evaluate(() => navigator.clipboard.readText())),
      true,
    );
    // Only the path and the query are used, so the request goes to the test service whatever host
    // the link names.
    const link = new URL(await settings.evaluate(() => navigator.clipboard.readText()));
    assert.match(await (await fetch(service.address + link.pathname + link.search)).text(), /Crew/);
  });

  await t.test("a security setting shows only what the service has stored", async () => {
    const setting = (value: string) => settings.getByRole("button", { name: `Multiplayer: ${value}` });
    async function switchOff(): Promise<void> {
      await setting("Enabled").click();
      await settings.getByRole("menuitemradio", { name: "Disabled" }).click();
      await settings.getByRole("menu").waitFor({ state: "detached" });
    }
    // The first attempt fails, the second goes through.
    service.answerNext("modifyTeam", 500);
    await switchOff();
    // Once no prepared answer is left, the failure has been used up and can't hit the second
    // attempt.
    await untilEqual(() => service.countWaiting("modifyTeam"), 0);
    await settings.getByRole("progressbar", { name: "Saving" }).waitFor({ state: "detached" });
    // This looks for the button that says "Enabled", so it also proves that the failed change was
    // not shown as done.
    await switchOff();
    await setting("Disabled").waitFor();
    await carol.catchUp();
    assert.equal(teamMultiplayerSelector(carol.state), false);
  });

  await t.test("enabling team vaults refuses a wrong password and keeps it in the field", async () => {
    const request = { dialog: "EnableSharingDialog", target: 2, options: { backdrop: false } };
    // Not awaited here, because the answer comes only after the dialog has been completed below.
    const answer = requestInPage(settings, "SHOW_DIALOG", request);
    const enabling = wizard(settings, "Enable team vaults");
    const password = enabling.dialog.getByLabel("Encryption password", { exact: true });
    // An empty password leaves the button disabled.
    await enabling.button("Enable team vaults", { disabled: true }).waitFor();
    await password.fill("wrong");
    await password.press("Enter");
    // The field must be marked invalid and be enabled again, which means that the check is over
    // and the user can correct the entry.
    await password.and(settings.locator("[aria-invalid=true]:enabled")).waitFor();
    assert.equal(await password.inputValue(), "wrong");
    await password.fill(team.owner.login.password);
    await enabling.press("Enable team vaults");
    assert.ok("result" in (await answer));
  });

  await t.test("the management page opens signed in", async () => {
    // Listening starts before the click, so the new page can't open unnoticed.
    const opened = settings.context().waitForEvent("page");
    await settings.getByRole("button", { name: "Manage", exact: true }).click();
    // Seeing the invited address shows that the page has the team's data without a separate
    // sign-in.
    await (await opened).getByText("gus@example.com").waitFor();
  });
});

test("a member is welcomed when access has come, sees neither of the owner's pages, and can leave", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service, "ada");
  // Bob has joined but has no access yet when his program starts.
  const bob = await team.addWaiting("bob");
  const { page, program } = await startProgramOf(t, service, bob);
  await page.getByText("Waiting for data access").waitFor();
  await team.grant(bob, "Editor", { newVaults: [{ name: "Ops", role: "Member" }] });

  // The two vaults are the team's own and the new one, Ops.
  const banner = page.getByRole("banner").filter({ hasText: "You’ve got access to 2 vaults." });
  await banner.waitFor();
  await banner.getByRole("button", { name: "Dismiss banner" }).click();
  // Dismissing must be recorded in the store, not just hide the banner.
  await page.waitForFunction(() => {
    const { shouldShow, hasSeen } = storeForUi.store.getState().onboardings.teamMemberBanner;
    return hasSeen && !shouldShow;
  });

  const settings = await openSettings(program, "/manage-team");
  const tabs = settings.getByRole("navigation");
  // Counting doesn't wait, so this makes sure that the tabs are drawn before the next line expects
  // two of them to be missing.
  await tabs.getByRole("button", { name: "Vaults" }).waitFor();
  assert.equal(await tabs.getByRole("button", { name: /^(Team|Invite People)$/ }).count(), 0);

  await tabs.getByRole("button", { name: "Account" }).click();
  const opened = settings.context().waitForEvent("page");
  const manage = settings.getByRole("button", { name: "Manage", exact: true });
  await manage.click();
  const managementPage = await opened;
  // Accepts the question about leaving. Playwright dismisses dialogs that have no handler, so this
  // has to be in place before the click.
  managementPage.once("dialog", (question) => question.accept());
  await managementPage.getByRole("button", { name: "Leave the team" }).click();
  // The settings page learns that bob has left the team, and the button disappears.
  await manage.waitFor({ state: "detached" });
});
