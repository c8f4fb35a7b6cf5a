/*
 * Drives the program's window through the life of one group tied to a cloud: connecting to AWS,
 * pulling again, moving to Azure and DigitalOcean, and switching off. The subtests share the page,
 * the open form and the cloud object, whose machines and intercept shape the servers' answers.
 * They therefore need this order, each starting from the state that the one before has left.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  CLOUD_REFUSAL,
  CLOUD_SECRET,
  makeMachines,
  type Reply,
  startCloudServers,
} from "#testing/cloud-servers.ts";
import { expectAction, panel, untilSaved } from "#testing/forms.ts";
import { chooseInCardMenu, showHosts } from "#testing/hosts-screen.ts";
import { chooseNewOnHostsScreen } from "#testing/import-dialog.ts";
import { keepPicture } from "#testing/keychain.ts";
import { card } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { readAllFiles } from "#testing/temporary-folder.ts";

test("a group that follows a cloud account", async (t) => {
  const cloud = await startCloudServers(t);
  cloud.machines = makeMachines(2);
  const program = await startProgram(t, { env: cloud.environment });
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await showHosts(page);

  // Locators are resolved anew at each use, so this one and the helpers built on it keep working
  // while the form redraws for another cloud.
  const form = panel(page).getByRole("form", { name: "Cloud config form" });
  const field = (label: string) => form.getByLabel(label, { exact: true });
  const choose = (name: string) => form.getByRole("radio", { name }).click();
  const untilLineSays = (text: string) => form.getByRole("status").getByText(text, { exact: true }).waitFor();
  // The labels are compared as joined text, so their order counts: ["vm-1", "vm-2"] waits for
  // "vm-1,vm-2". That text is passed as an argument because the callback runs inside the page,
  // where the variables of this test do not exist.
  const untilHostsAre = (labels: string[]) =>
    page.waitForFunction(
      (wanted) =>
        storeForUi.store
          .getState()
          .entities.hosts.map(({ label }) => label)
          .join() === wanted,
      labels.join(),
    );

  await t.test(
    "credentials are checked while they are typed, and bring the hosts once they are saved",
    async () => {
      await chooseNewOnHostsScreen(page, "AWS Integration");
      await field("Region").click();
      await keepPicture(page, "cloud-regions");
      await page.getByRole("listbox", { name: "Region" }).getByText("us-west-2 - US West (Oregon)").click();
      // The spaces are there for the field to trim. With the wrong secret below, the config is
      // complete enough to be checked, and is refused.
      await field("Access Key ID").fill(" AKIDEXAMPLE ");
      await field("Secret Access Key").fill("wrong");
      await untilLineSays(CLOUD_REFUSAL);
      // AWS is chosen already, so this click must change nothing. Were it to build a fresh config,
      // the region picked above would be lost.
      await choose("AWS");
      assert.equal(await field("Region").inputValue(), "us-west-2");
      await field("Secret Access Key").fill(CLOUD_SECRET);
      await untilLineSays("Successfully connected to the cloud");
      await untilHostsAre(["vm-1", "vm-2"]);
      await keepPicture(page, "cloud-form");
    },
  );

  await t.test("a pull follows the account, and a failed one marks the group", async () => {
    // Dropping the first of three machines leaves vm-2 and vm-3, so the pull has to remove one
    // host and add another.
    cloud.machines = makeMachines(3).slice(1);
    await chooseInCardMenu(page, "AWS", "Pull data from cloud");
    await untilHostsAre(["vm-2", "vm-3"]);
    // An answer that cannot be read makes the next pull fail.
    cloud.intercept = () => ({ body: "<html/>" });
    await chooseInCardMenu(page, "AWS", "Pull data from cloud");
    // The pointer leaves the card first, because one label is awaited without hovering and the
    // other while the card is hovered.
    await page.mouse.move(0, 0);
    await card(page, "AWS").getByLabel("Cloud import failed").waitFor();
    await card(page, "AWS").hover();
    await card(page, "AWS").getByLabel("Synchronisation failed").hover();
    await page.getByRole("tooltip", { name: "The cloud's answer could not be read." }).waitFor();
  });

  await t.test("Azure's three fields reach its login", async () => {
    // Takes away the unreadable answer that the subtest before has left in place.
    cloud.intercept = undefined;
    cloud.machines = makeMachines(1);
    await choose("Azure");
    await field("Tenant ID").fill("corp.example");
    await field("Client ID").fill("app");
    await field("Client Secret").fill(CLOUD_SECRET);
    await untilLineSays("Successfully connected to the cloud");
    await untilHostsAre(["vm-1"]);
    await keepPicture(page, "cloud-azure");
  });

  await t.test(
    "a late answer does not speak for newer credentials, and a long message gets a card",
    async () => {
      await choose("DigitalOcean");
      // The first promise tells that the request has arrived, the second holds its answer back.
      // Typing the next token only after the first has settled makes sure that a check is really
      // under way when the credentials change.
      const [asked, held] = [Promise.withResolvers<void>(), Promise.withResolvers<Reply | undefined>()];
      cloud.intercept = () => {
        asked.resolve();
        return held.promise;
      };
      await field("Token").fill(CLOUD_SECRET);
      await untilLineSays("Checking credentials");
      await asked.promise;
      await field("Token").fill("wrong");
      await untilLineSays(CLOUD_REFUSAL);
      // The watch is set before the answer is released, so that the action cannot slip by. One
      // more frame is then awaited, to give a wrong redraw the time to show.
      const lateAnswer = await expectAction(page, "CHECK_CLOUD_CREDENTIALS/success");
      held.resolve(undefined);
      await lateAnswer.seen();
      await page.evaluate(() => new Promise(requestAnimationFrame));
      assert.equal(await form.getByRole("status").innerText(), CLOUD_REFUSAL);

      // Eleven times nine characters make 99, padded to 101: just above the 100 that the checker
      // still puts in its line. Hence both the general text and the message itself are awaited.
      const message = "Refused. ".repeat(11).padEnd(101, "!");
      cloud.intercept = () => ({ status: 403, body: { message } });
      await field("Token").fill(CLOUD_SECRET);
      await untilLineSays("Something went wrong");
      await untilLineSays(message);
      await keepPicture(page, "cloud-long-message");
    },
  );

  await t.test("switched off, the group loses its mark; no secret stands in a log or a file", async () => {
    await form.getByRole("switch").click();
    await page.waitForFunction(() => {
      const { entities, clouds } = storeForUi.store.getState();
      return entities.groups[0]?.cloud_config === null && clouds.failedSyncGroups.length === 0;
    });
    await untilSaved(page);
    // The files are read after the program has saved and quit, so that whatever it writes on its
    // way out is searched too.
    await program.quit();
    assert.equal((program.output() + readAllFiles(program.userDataPath)).includes(CLOUD_SECRET), false);
  });
});
