/*
 * Leads a new user whose email domain belongs to an enterprise from the sign-up through joining it
 * and founding a department to importing an SSH config. The enterprise is created by the service's
 * own command line, and the import reads a temporary home folder. What is tested is that these
 * parts, which also exist outside, run within the welcome dialog and that the host arrives in the
 * store.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { join } from "node:path";
import { test } from "node:test";
import { promisify } from "node:util";
import { ENTERPRISE_DIALOG } from "#shared/state/enterprise-plan.ts";
import { storedHosts } from "#testing/forms.ts";
import { pressInFace } from "#testing/import-dialog.ts";
import { writeFiles } from "#testing/import-files.ts";
import { keepPicture } from "#testing/keychain.ts";
import { button, enter, enterMailedCode, STRONG_PASSWORD, startNewcomer } from "#testing/sign-in.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

const serviceScript = join(import.meta.dirname, "../../../cloud-service/main.ts");

test("a newcomer of an enterprise founds a department and imports, all inside the welcome flow", async (t) => {
  const [folder, home] = [temporaryFolder(t), temporaryFolder(t)];
  // HOME points to this folder for the started program, so "~/.ssh" in the import list means this
  // config and not that of whoever runs the test.
  writeFiles(home, { ".ssh/config": "Host web\n" });
  const service = await startTestCloud(t, folder);
  const acme = ["--name", "Acme", "--domain", "example.com", "--place", "Berlin"];
  await promisify(execFile)(process.execPath, [
    serviceScript,
    "enterprise",
    "--data",
    join(folder, "cloud"),
    ...acme,
  ]);
  const { page } = await startNewcomer(t, service, { env: { HOME: home } });
  const flow = page.getByRole("dialog");
  await enter(page, "Email", "ada@example.com");
  await enterMailedCode(page, service);
  await enter(page, "Encryption password", STRONG_PASSWORD);
  await button(page, "I saved my encryption password").click();

  await button(page, "Join your organization").waitFor();
  await keepPicture(page, "welcome-enterprise");
  await button(page, "Join your organization").click();
  await flow.getByPlaceholder("First name").fill("Ada");
  await flow.getByPlaceholder("Last name").fill("Lovelace");
  await button(page, "Continue").click();
  await button(page, "External consultant").click();
  await button(page, "Confirm").click();
  // The fields are looked up inside the flow's dialog, and the store must not list the separate
  // enterprise dialog beside it.
  const openDialogs = await page.evaluate(() =>
    storeForUi.store.getState().dialogs.map(([, { name }]) => name),
  );
  assert.equal(openDialogs.includes(ENTERPRISE_DIALOG), false);
  await flow.getByPlaceholder("Department name").fill("Ops");
  await button(page, "Continue").click();
  await button(page, "Later").click();

  await pressInFace(page, "Import sources", "~/.ssh");
  await keepPicture(page, "welcome-enterprise-import");
  await pressInFace(page, "Import selection", "Import");
  // An empty dialog list means that the import and the welcome flow have both closed.
  await page.waitForFunction(() => storeForUi.store.getState().dialogs.length === 0);
  assert.deepEqual(
    (await storedHosts(page)).map(({ label }) => label),
    ["web"],
  );
});
