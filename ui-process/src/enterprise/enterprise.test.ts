/*
 * Runs the enterprise flow end to end, with real program windows against a test cloud that has one
 * enterprise. The first test is a chain: Ada founds a department, then Bob asks to join it three
 * times, and its subtests rely on the state the earlier ones left behind, so they can't be
 * reordered or run alone. The second test covers putting the flow off. Teammate objects act on the
 * same accounts from outside the program, to prepare data or to ask the service what it really
 * holds.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { promisify } from "node:util";
import { updateUserFullName } from "#shared/actions/account.ts";
import { Host } from "#shared/records/host.ts";
import { createDepartment, getEnterpriseInfo, joinDepartment } from "#shared/state/enterprise-plan.ts";
import { pressInFace } from "#testing/import-dialog.ts";
import { keepPicture } from "#testing/keychain.ts";
import { card } from "#testing/lists.ts";
import { openSettings } from "#testing/settings.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { followLatestLink, Teammate } from "#testing/team.ts";
import { wizard } from "#testing/team-program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

const script = join(import.meta.dirname, "../../../cloud-service/main.ts");

/** A service with an enterprise for all addresses of the tests. */
async function startEnterprise(t: TestContext) {
  // The test cloud and the command below share this folder: the command gets its "cloud" subfolder
  // as the data to work on.
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  // The domain ties the enterprise to the test accounts' addresses, and the place is what the
  // location step later offers as "Berlin, Germany".
  const acme = ["--name", "Acme", "--domain", "example.com", "--place", "Berlin"];
  // Awaited because the enterprise has to exist before somebody signs up. A non-zero exit code
  // rejects the promise and so fails the test here.
  await promisify(execFile)(process.execPath, [
    script,
    "enterprise",
    "--data",
    join(folder, "cloud"),
    ...acme,
  ]);
  return service;
}

test("one user founds a department; another is declined, withdraws, and is let in", {
  timeout: 600_000,
}, async (t) => {
  const service = await startEnterprise(t);
  // Signs the program in to the account of an existing Teammate. A second window is opened before
  // the login, so that both windows go through the flow from its beginning.
  async function startProgram(user: Teammate, hasTwoWindows = false) {
    const device = await startDevice(t, service);
    await settled(device);
    if (hasTwoWindows) await device.program.startAgain(["--new-window"]);
    await device.ask("LOGIN", user.login);
    return { ...device, ...wizard(device.page, "Join your organization") };
  }
  const adasOther = await Teammate.signUp(t, service, "ada");
  const ada = await startProgram(adasOther);

  await t.test(
    "the first of an enterprise without a logo gets past the intro, and gives a name",
    async () => {
      await ada.button("Join your organization").waitFor();
      assert.equal(await ada.button("Do it later").count(), 0, "a new account goes through it");
      await ada.press("Join your organization");
      // Names are measured after trimming: " Ada " counts as three letters and passes, while " L "
      // counts as one, below the minimum of two, and keeps Continue disabled.
      await ada.dialog.getByPlaceholder("First name").fill(" Ada ");
      await ada.dialog.getByPlaceholder("Last name").fill(" L ");
      await ada.button("Continue", { disabled: true }).waitFor();
      // The form checks just the minimum length, so 101 letters can be submitted. The refusal
      // comes from the service and has to end up at the field, not on the error screen.
      await ada.dialog.getByPlaceholder("Last name").fill("L".repeat(101));
      await ada.press("Continue");
      await ada.dialog.locator("[name=lastName][aria-invalid=true]").waitFor();
      await ada.dialog.getByPlaceholder("Last name").fill("Lovelace");
      await ada.press("Continue");

      // The focus starts on the group and not on a role, so Enter and Escape must neither choose
      // nor leave. ArrowUp then moves it to a role, which the next Enter picks.
      await ada.dialog.getByRole("group", { name: "Roles" }).and(ada.page.locator(":focus")).waitFor();
      for (const key of ["Enter", "Escape", "ArrowUp"]) await ada.page.keyboard.press(key);
      await ada.button("External consultant").and(ada.page.locator(":focus")).waitFor();
      await ada.page.keyboard.press("Enter");
    },
  );

  await t.test("the place starts as the enterprise's, and changes only by a pick", async () => {
    const place = ada.dialog.getByRole("combobox");
    const map = ada.dialog.getByRole("img", { name: "map" });
    await map.waitFor();
    assert.equal(await place.inputValue(), "Berlin, Germany");
    // Emptying the field counts as a pick of the empty location, so Confirm is disabled and the
    // map goes. Typing "hambur" changes neither; the click on a suggestion does.
    await place.fill("");
    await ada.button("Confirm", { disabled: true }).waitFor();
    await map.waitFor({ state: "detached" });
    await place.fill("hambur");
    await ada.page
      .getByRole("listbox", { name: "Places" })
      .getByRole("option", { name: /Germany/ })
      .click();
    await map.waitFor();
    await ada.press("Confirm");
  });

  await t.test("a lost answer makes no second department", async () => {
    const name = ada.dialog.getByPlaceholder("Department name");
    // The first attempt fails for the program, which shows the error screen. After "Try again" the
    // step starts empty, hence the name is typed a second time.
    service.answerNext("createEnterpriseDepartment", "lost");
    await name.fill(" Ops ");
    await ada.press("Continue");
    await ada.press("Try again");
    await name.fill("Ops");
    await ada.press("Continue");
    await ada.dialog.getByRole("textbox", { name: "Email" }).first().fill("carol@example.com");
    await ada.press("Invite");
    // Putting the import off leads to the success screen, which closes the dialog by itself after
    // three seconds.
    await pressInFace(ada.page, "Import sources", "Later");
    await ada.untilClosed();
    // The other client of the account asks the service, so the check doesn't depend on what the
    // program believes. Both attempts together must have left one department, with the trimmed
    // name and the picked city instead of Berlin.
    const { departments } = await adasOther.ask(getEnterpriseInfo, "DE");
    assert.deepEqual(
      departments.map(({ name, owner_name, location }) => [name, owner_name, location.city]),
      [["Ops", "Ada Lovelace", "Hamburg"]],
    );
    assert.equal(service.readMails()[0]!.to, "carol@example.com");
  });

  await adasOther.catchUp();
  // Bob has to see this record once he is let in; the subtest about the grant looks for its card.
  await ada.ask("SAVE_HOST", { host: { label: "of Ops", address: "a", ...adasOther.inVault("Team") } });
  const bobsOther = await Teammate.signUp(t, service, "bob");
  await bobsOther.ask(updateUserFullName, { firstName: "Bob", lastName: "Brown" });
  const bob = await startProgram(bobsOther, true);
  const bobsSecondWindow = wizard(await bob.program.window(4), "Join your organization");
  const grant = wizard(ada.page, "Grant vault access");

  // Takes Bob from the location step to the wait for access, and Ada's program to the request. The
  // callers must have him at "Confirm your department location" first.
  async function askToJoin(): Promise<void> {
    await bob.press("Confirm");
    await bob.dialog.getByPlaceholder("Department name").fill("Operations");
    // Entering a name founds nothing yet: the next screen offers the new department, managed by
    // Bob himself, beside the existing one of Ada.
    await bob.press("Continue");
    await bob.shows("Managed by: Bob Brown (you)");
    // Remembers which dialog is in front before the choice, so that the wait below can tell when
    // another state has replaced it.
    const readDialog = () => bob.page.evaluate(() => storeForUi.store.getState().dialogs[0]?.[0]);
    const choosing = await readDialog();
    await bob.press(/^Ops Managed by: Ada Lovelace/);
    await grant.shows("New member has requested access");
    // The flow ends with its welcome; the wait shows with the next profile.
    await untilEqual(async () => (await readDialog()) === choosing, false);
    await bob.ask("REFRESH_USER_PROFILE");
    await bob.shows("Your access request has been sent!");
  }

  await t.test("a declined user is told so, and chooses again", async () => {
    await askToJoin();
    await grant.press("Review permissions");
    await grant.press("Decline request");
    await grant.untilClosed();
    await bob.shows("Your request has been declined");
    // Enter goes on in the first window alone. The second still shows the refusal and is left with
    // its own button.
    await bob.page.keyboard.press("Enter");
    await bobsSecondWindow.shows("Your request has been declined");
    await bobsSecondWindow.press("Join another department");
  });

  await t.test("a user who withdraws is not told that they were declined, in any window", async () => {
    await askToJoin();
    await bobsSecondWindow.shows("Your access request has been sent!");
    // The button appears ten seconds after the waiting screen, so this press takes that long at
    // least.
    await bob.press("Join another department");
    await bob.shows("Confirm your department location");
    // The second window sees the membership end without a refusal, and therefore goes back to the
    // location instead of showing that Bob was declined.
    await bobsSecondWindow.shows("Confirm your department location");
    // Nobody touches Ada's dialog here; the withdrawn request has to close it.
    await grant.untilClosed();
  });

  await t.test("a granted user gets the department's records", async () => {
    await askToJoin();
    await grant.press("Review permissions");
    await grant.press("Confirm access");
    await grant.untilClosed();
    await bob.untilClosed();
    await card(bob.page, "of Ops").waitFor();
  });

  await t.test("a user who accepts an invitation is not asked for a department any more", async () => {
    // Bob has given his name before, so leaving the team brings him straight back to the location
    // step.
    await bob.ask("LEAVE_TEAM");
    await bob.shows("Confirm your department location");
    await ada.ask("INVITE_TEAM_MEMBER", { email: bobsOther.email, role: "Editor" });
    // Accepting makes Bob a member who still lacks access to the vault, which is the same state as
    // after a request of his own.
    await followLatestLink(service, bobsOther.email);
    await bob.shows("Your access request has been sent!");
  });

  await t.test("the dialog does not outlast a log-out", async () => {
    // The waiting screen of the previous subtest is still open at this point, and that is what the
    // log-out has to close.
    await bob.ask("LOGOUT");
    await bob.untilClosed();
  });
});

test("whoever has records, or waits for access, can put the flow off until the next start", async (t) => {
  const service = await startEnterprise(t);
  // Ada has no program in this test and nobody answers requests for her, so Bob's request stays
  // open to the end.
  const ada = await Teammate.signUp(t, service, "ada");
  const { user_location: location } = await ada.ask(getEnterpriseInfo, "");
  const { id: department } = await ada.ask(createDepartment, { name: "Ops", location });
  const bobsOther = await Teammate.signUp(t, service, "bob");
  // With the name already set, the flow opens at the location step.
  await bobsOther.ask(updateUserFullName, { firstName: "Bob", lastName: "Brown" });
  // A record of his own is what gives Bob the "Do it later" button at first. It is deleted further
  // down, so that the wait for access alone has to give it to him after the restart.
  await bobsOther.store.setHost(new Host({ label: "own", address: "192.0.2.1" }));
  await bobsOther.sync();

  let device = await startDevice(t, service);
  await settled(device);
  await device.ask("LOGIN", bobsOther.login);
  let bob = wizard(device.page, "Join your organization");
  await bob.shows("Confirm your department location");
  await bob.button("Do it later").waitFor();
  await keepPicture(device.page, "enterprise-later");
  await bob.press("Do it later");
  await bob.untilClosed();
  await card(device.page, "own").click();

  // Somebody without a department has nobody to invite people to.
  const settings = await openSettings(device.program, "/invite-people");
  await settings.getByRole("button", { name: "Invite members" }).click();
  const choice = wizard(settings, "Join your organization");
  await choice.shows("Confirm your department location");
  await keepPicture(settings, "enterprise-settings");
  await choice.press("Do it later");
  await choice.untilClosed();
  await bobsOther.store.deleteHosts(bobsOther.store.getHosts());
  await bobsOther.sync();
  // Joined from the other client, so the program learns of it through the profile refresh that
  // follows.
  await bobsOther.ask(joinDepartment, { department });
  await device.ask("REFRESH_USER_PROFILE");
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  // The flow was put off in this run and must stay away even though Bob now waits for access.
  // Counting doesn't wait for a dialog, so the refresh and the sync have to be finished before it.
  assert.equal(await bob.dialog.count(), 0);

  const { userDataPath } = device.program;
  await device.program.quit();
  // The same user data keeps Bob logged in, hence no LOGIN here. The new start ends the
  // postponement, and the dialog is back.
  device = await startDevice(t, service, { userDataPath });
  bob = wizard(device.page, "Join your organization");
  await bob.shows("Your access request has been sent!");
  await bob.button("Do it later").waitFor();
  await keepPicture(device.page, "enterprise-waiting");
});
