/*
 * Runs the program against a test cloud and checks that hosts imported during the welcome flow
 * reach a second device. The setup writes the files of several sources into a temporary home
 * folder and takes a new account as far as the import step. The subtests share one page and depend
 * on their order: those that import and are followed by another import go back to the list of
 * sources at their end. The last one logs in on another device and reads its store.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { dropFile } from "#testing/drop-file.ts";
import {
  bookmark,
  encryptForSecureCrt,
  registryExport,
  secureCrtExport,
  writeFiles,
} from "#testing/import-files.ts";
import { keepPicture } from "#testing/keychain.ts";
import { startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import {
  button,
  choosePassword,
  enter,
  enterMailedCode,
  field,
  STRONG_PASSWORD,
  shows,
  startNewcomer,
} from "#testing/sign-in.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

const email = "ann@example.com";

test("a newcomer imports in the welcome flow, and a second device has the hosts", async (t) => {
  const service = await startTestCloud(t);
  const home = temporaryFolder(t);
  // The password "secret" is encrypted under the passphrase "right": the passphrase subtest types
  // the latter, and the second device must end up with the former.
  const session = { Hostname: "crt.example", "Password V2": encryptForSecureCrt("secret", "right") };
  // The ssh directives each have a later check: Include gives the notice of one line left out,
  // ProxyJump the jump host, IdentityFile the key, and DynamicForward the forwarding rule.
  writeFiles(home, {
    ".ssh/config":
      "Include more\nHost web\n ProxyJump gate\n IdentityFile ~/.ssh/key\n DynamicForward 1080\nHost gate\n",
    ".ssh/key": makeSshKey(t, "ed25519").privateKey,
    "sessions.xml": secureCrtExport({ Sessions: { crt: session } }),
    "sessions.reg": registryExport({ putty: { HostName: "putty.example", Protocol: "ssh" } }),
    "sessions.ini": `[Bookmarks]\nmoba=${bookmark(109, { 1: "moba.example" })}`,
  });
  const { page } = await startNewcomer(t, service, { env: { HOME: home } });
  await enter(page, "Email", email);
  await enterMailedCode(page, service);
  await choosePassword(page);
  await button(page, "Skip").click();
  await button(page, "I work on my own").click();
  await shows(page, "How will you import your data?");
  await keepPicture(page, "welcome-import");
  // Matches only inside a dialog, so a button of the same name elsewhere on the page does not
  // count.
  const hostsList = button(page, "Hosts").and(page.locator("[role=dialog] *"));

  await t.test("the back button leads to the sources, and from there to the step before", async () => {
    await button(page, "PuTTY").click();
    await shows(page, "Import from PuTTY to your vault");
    await button(page, "go back").click();
    await shows(page, "How will you import your data?");
    await button(page, "go back").click();
    await button(page, "I work on my own").click();
  });

  await t.test("a file with a passphrase is imported, and the step can be visited again", async () => {
    await button(page, "SecureCRT").click();
    await keepPicture(page, "welcome-import-file");
    await dropFile(button(page, /^Drag and drop your file here/), join(home, "sessions.xml"));
    await field(page, "Passphrase").fill("right");
    await keepPicture(page, "welcome-import-passphrase");
    await button(page, "Decrypt").click();
    await hostsList.waitFor();
    // The press finds the button only if it already has the focus, so this also checks that the
    // import can be confirmed from the keyboard.
    await button(page, "Import to Personal").and(page.locator(":focus")).press("Enter");
    await shows(page, "This service offers no mobile app.");
    await button(page, "go back").click();
  });

  await t.test("after another program's file, PuTTY's and MobaXterm's own are imported", async () => {
    // Both rounds first drop the SecureCRT file, which the subtest before could import, and expect
    // a refusal. The refusal is itself a drop target, so the right file goes there without
    // choosing the source again.
    for (const [source, file] of [
      ["PuTTY", "sessions.reg"],
      ["MobaXterm", "sessions.ini"],
    ] as const) {
      await button(page, source).click();
      await dropFile(button(page, /^Drag and drop your file here/), join(home, "sessions.xml"));
      const refusal = button(page, /^sessions\.xml/);
      await refusal.getByText("Nothing can be imported from the file.").waitFor();
      await keepPicture(page, "welcome-import-bad-file");
      await dropFile(refusal, join(home, file));
      await button(page, "Import to Personal").and(page.locator(":enabled")).click();
      await shows(page, "This service offers no mobile app.");
      await button(page, "go back").click();
    }
  });

  await t.test("the notice of what was left out shows above the flow", async () => {
    await button(page, "~/.ssh").click();
    await hostsList.click();
    await keepPicture(page, "welcome-import-selection");
    await button(page, "Import to Personal").click();
    await shows(page, "This service offers no mobile app.");
    // A click only succeeds on what nothing covers.
    await page.getByText("Left out: 1 Include line.").click();
    await keepPicture(page, "welcome-import-notice");
  });

  await t.test("the second device gets hosts, jump host, key, password and rule", async (t) => {
    // The second device is not started until the first one's store holds the rule with an id.
    await page.waitForFunction(() => storeForUi.store.getState().entities.portForwardingRules[0]?.id);
    const other = await (await startProgram(t, { env: { BACKEND_URL: service.address } })).window(3);
    await other.waitForFunction(() => storeForUi.store.getState().authorized);
    await requestInPage(other, "LOGIN", {
      username: email,
      password: STRONG_PASSWORD,
      rememberPassword: true,
    });
    // Data may still be arriving after the login, so the hosts are read only once the single rule
    // from DynamicForward is there.
    await other.waitForFunction(() => storeForUi.store.getState().entities.portForwardingRules.length === 1);
    const hosts = await other.evaluate(() => storeForUi.store.getState().entities.hosts);
    // Gives undefined for an unknown label, so a host that did not arrive fails its assertion
    // instead of throwing on a property access.
    const settingsOf = (name: string) => hosts.find(({ label }) => label === name)?.ssh_config;
    assert.equal(settingsOf("web")?.host_chain?.hosts_chain[0]?.label, "gate");
    assert.equal(settingsOf("web")?.identity?.ssh_key?.label, "key");
    assert.equal(settingsOf("crt")?.identity?.password, "secret");
    assert.ok(settingsOf("putty") && settingsOf("moba"));
  });
});
