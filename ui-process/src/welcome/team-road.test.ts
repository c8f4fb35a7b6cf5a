/*
 * Drives the welcome flow in a page against a test cloud, from sign-up to the end of the first
 * steps. The first test loses answers at the last step and then reads the service's database and
 * mails to prove that repeated requests doubled nothing. The second covers an address that is well
 * formed but gets no invitation.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { button, choosePassword, enter, enterMailedCode, shows, startNewcomer } from "#testing/sign-in.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

test("a team is made once, however often the connection is lost at the last step", async (t) => {
  // The service stores its data here, so the test can open the database itself at the end.
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  const { page } = await startNewcomer(t, service);
  const dots = () => page.getByRole("progressbar", { name: "Step" }).getAttribute("aria-valuemax");
  await enter(page, "Email", "ann@example.com");
  await enterMailedCode(page, service);
  await choosePassword(page);
  // A newcomer starts as an individual, so the invitations have no dot yet.
  assert.equal(await dots(), "6");
  // Each line break presses Enter. The first leaves a field blank, and the stored full name below
  // is then "Archer" alone.
  await page.keyboard.type("\nArcher\nCrew\n");

  await button(page, "Clients").click();
  // Names that would make the service refuse all the vaults.
  for (const name of [" Client 1 ", " Team ", ""]) {
    await button(page, "Add vault").click();
    await page.keyboard.type(name);
  }
  await button(page, "Next").click();
  await shows(page, "Invite your team");
  // The invitations now count as a step of their own.
  assert.equal(await dots(), "7");
  await page.keyboard.type("bob");
  await button(page, "Add member").click();
  await button(page, "Next").click();
  await shows(page, "Enter a valid email address.");
  // Only the first row is corrected. The row that "Add member" added stays blank and must not
  // block the step.
  await page.getByPlaceholder("Email").first().fill("bob@example.com");
  await button(page, "Next").click();
  await button(page, "Import later").click();
  await shows(page, "This service offers no mobile app.");
  await button(page, "Do it later").click();
  await page.getByLabel("Monthly Newsletter").click();
  await button(page, "No Updates").click();
  await page.getByRole("menuitemradio", { name: "Daily" }).click();

  // Each is carried out, and only its answer is lost.
  const operations = ["inviteTeamMember", "createVaults", "setEmailPreferences"];
  // One lost answer is prepared for each operation, so each press of "Next" below gets one request
  // further before it fails.
  for (const operation of operations) service.answerNext(operation, "lost");
  for (const operation of operations) {
    await button(page, "Next").click();
    await shows(page, "Please check your internet connection and try again.");
    // An enabled button shows that the request is over and the step can be sent again.
    await button(page, "Next").and(page.locator(":enabled")).waitFor();
    // The prepared answer has been used up, so it was this operation that failed in this round.
    assert.equal(service.countWaiting(operation), 0);
  }
  // Going back would reset the count of finished requests and send the team again, so a team loses
  // the button once a request has succeeded.
  assert.equal(await button(page, "go back").count(), 0);
  // A trap: a second `createTeam` would meet this failure. It must still be waiting at the end.
  service.answerNext("createTeam", 500);
  await button(page, "Next").click();
  await button(page, "Start connecting").click();
  assert.equal(service.countWaiting("createTeam"), 1, "what has succeeded is not sent again");
  await page.waitForFunction(() =>
    storeForUi.store.getState().vault.items.some(({ name }) => name === "Client 3"),
  );

  const database = new DatabaseSync(join(folder, "cloud", "cloud.sqlite"), { readOnly: true });
  t.after(() => database.close());
  const column = (query: string) => database.prepare(`SELECT ${query}`).all().flatMap(Object.values);
  assert.deepEqual(column("name FROM teams"), ["Crew"]);
  assert.deepEqual(column("full_name FROM accounts"), ["Archer"]);
  // The padded and the blank names added no vaults of their own, and the repeated request made no
  // second set.
  assert.deepEqual(column("name FROM vaults ORDER BY name"), ["Client 1", "Client 2", "Client 3", "Team"]);
  assert.deepEqual(column("email FROM invitations"), ["bob@example.com"]);
  const mails = service.readMails().filter(({ to }) => to === "bob@example.com");
  // The invitation was sent to the service twice, but only one mail may go out.
  assert.equal(mails.length, 1);
  assert.match(mails[0]!.text, /invited to "Crew"/);
  assert.deepEqual(JSON.parse(column("preferences FROM email_preferences")[0]), {
    monthlyNewsletter: true,
    vellmarAcademy: false,
    vaultsUpdate: "Daily",
  });
});

test("the flow names those whom the service has not invited", async (t) => {
  const service = await startTestCloud(t);
  const { page } = await startNewcomer(t, service);
  await enter(page, "Email", "ann@example.com");
  await enterMailedCode(page, service);
  await choosePassword(page);
  await page.keyboard.type("\nArcher\nCrew\n");
  await button(page, "Clients").click();
  await button(page, "Next").click();
  await shows(page, "Invite your team");
  // She is in her team already.
  await page.keyboard.type("ann@example.com");
  // The address passes the check of its form, so the step lets it through and the outcome shows
  // only after the final requests.
  await button(page, "Next").click();
  await button(page, "Import later").click();
  await button(page, "Do it later").click();
  await button(page, "Next").click();
  await button(page, "Start connecting").click();
  await page.getByText("No invitation has gone to ann@example.com.").waitFor();
});
