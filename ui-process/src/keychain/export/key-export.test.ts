/*
 * Runs key export in the app against a local SSH server and a test user, and then reads that
 * user's key file. The subtests share one page, host and user and depend on their order: the
 * second meets a read-only key file, and the third makes it writable and builds its second round
 * on the key attached in its first. openExport, exportWithPassword and untilExported are the steps
 * they combine.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { Group, type GroupFields } from "#shared/records/group.ts";
import { Identity, type IdentityFields } from "#shared/records/identity.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { connectionFlow, openHosts, saveRecord, storedRecord } from "#testing/connection-flow.ts";
import { panel } from "#testing/forms.ts";
import {
  chooseInCardMenu,
  closePanel,
  keepPicture,
  shownButton,
  shownField,
  shownText,
  startOnKeychain,
} from "#testing/keychain.ts";
import { card, grid } from "#testing/lists.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { saveHostAt, trustServer } from "#testing/saved-host.ts";
import { makeSshKey, makeTestUser, startSshd } from "#testing/sshd.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";

test("a key is exported to a host and attached", needsRoot("to make a user"), async (t) => {
  const user = makeTestUser(t);
  const sshd = await startSshd(t);
  const { page } = await startOnKeychain(t);
  await trustServer(page, sshd);
  const [own, foreign] = [makeSshKey(t, "ed25519", "-C", ""), makeSshKey(t, "ed25519")];
  // Quotes, a command substitution, backticks and a line break with a foreign key after it: if the
  // label reached the shell or the file unescaped, it could create a file named ran or add a
  // second key.
  const label = `it's "mine" $(touch ran) \`touch ran\`\n${foreign.publicKey}`;
  // The record's own public key is not the key's.
  const entity = new SshKey({ label, private_key: own.privateKey, public_key: foreign.publicKey });
  await saveRecord(page, "SET_SSHKEY", { entity });
  await saveRecord(page, "SET_SSHKEY", { entity: new SshKey({ label: "broken", private_key: "no key" }) });
  const host = await saveHostAt(page, "server", sshd.port, { username: user.name });
  const asUser = (command: string) => String(execFileSync("su", [user.name, "-c", `cd && ${command}`]));
  // The old line has no line break at its end, so the export must add one before its own text.
  // Mode 400 denies the user writing, which gives the failure that the second subtest needs.
  asUser("mkdir .ssh && printf '# old line' > .ssh/authorized_keys && chmod 400 .ssh/authorized_keys");
  const attachedKey = async () =>
    (await storedRecord(page, "hosts", host)).ssh_config?.identity?.ssh_key?.label;

  const openExport = async () => {
    await grid(page).getByText("Type ED25519").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Export to host" }).click();
    assert.ok(await shownButton(page, "Export and Attach").isDisabled());
    await shownButton(page, "Select Host").click();
    await shownText(page, /^server$/).click();
    await shownButton(page, "Export and Attach").waitFor();
  };
  const exportWithPassword = async () => {
    await shownButton(page, "Export and Attach").click();
    await connectionFlow(page).getByLabel("Password:").fill(user.password);
    await keepPicture(page, "export-login");
    await page.keyboard.press("Enter");
  };
  /** The page itself watches for "Exported", which a test on a busy machine could miss. */
  const untilExported = async (start: () => Promise<void>) => {
    // The wait is set up before start() is called, so the message cannot come and go unseen.
    await Promise.all([page.waitForFunction(() => document.body.textContent.includes("Exported")), start()]);
    await page.locator("form[aria-label='Key Export']").waitFor({ state: "detached" });
  };

  await t.test("a text that is no key cannot be exported", async () => {
    await chooseInCardMenu(page, "broken", "Export to host");
    await shownText(page, "Unable to export the public key.").waitFor();
    await closePanel(page);
  });

  await t.test("a failure shows the host's own words and attaches nothing", async () => {
    await openExport();
    await shownButton(page, "Advanced").click();
    await keepPicture(page, "export");
    await exportWithPassword();
    await connectionFlow(page)
      .getByText(/authorized_keys: Permission denied/)
      .first()
      .waitFor();
    await keepPicture(page, "export-failed");
    await connectionFlow(page).getByRole("button", { name: "Close" }).first().click();
    assert.equal(await attachedKey(), undefined);
    // A stray click on another card must not drop the form unasked.
    await card(page, "broken").click();
    await shownButton(page, "Cancel export").waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("dialog").waitFor({ state: "detached" });
    assert.equal(await shownField(page, "Export to").inputValue(), "server");
    await shownButton(page, "close-form").click();
    await shownButton(page, "Cancel export").click();
    await panel(page).waitFor({ state: "detached" });
  });

  await t.test("two exports add exactly one key, and the host then needs no password", async () => {
    asUser("chmod 600 .ssh/authorized_keys");
    // The host's user name is its group's, which must still apply once the host has a key of its own.
    const login = new Identity({ is_visible: true, username: user.name });
    const identity = await saveRecord<IdentityFields>(page, "SET_IDENTITY", login);
    const group = await saveRecord<GroupFields>(
      page,
      "SAVE_GROUP",
      new Group({ label: "Servers", ssh_config: { identity } }),
    );
    // The host loses its own user name here, so the login can only get it from the group's
    // identity.
    const ssh_config = { ...host.ssh_config, identity: null };
    await saveRecord(page, "SAVE_HOST", { host: { ...host, group, ssh_config } });
    await openExport();
    await untilExported(exportWithPassword);
    await untilEqual(attachedKey, label);

    await openExport();
    // No password is typed this time: the login has to succeed with the key that the first export
    // put there and attached.
    await untilExported(() => shownButton(page, "Export and Attach").click());
    // Both rounds together leave the old line, one comment with the label's line break turned into
    // a space, and one key, the one that belongs to the private key. The empty last entry stands
    // for the final line break, and since find prints nothing after it, no command in the label
    // was run.
    const lines = ["# old line", `# ${label.replace("\n", " ")} Key by Vellmar`, own.publicKey, ""];
    assert.equal(asUser("cat .ssh/authorized_keys; find . -name ran"), lines.join("\n"));

    await openHosts(page, host);
    await untilConnected(page);
    // One acceptance comes from the second export and one from the terminal; the first export
    // logged in with the password.
    assert.equal(sshd.log.filter((line) => line.startsWith("Accepted publickey")).length, 2);
  });
});
