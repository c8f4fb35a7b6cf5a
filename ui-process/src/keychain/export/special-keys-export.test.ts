/*
 * Exports a key made on a software FIDO2 device and a team's MultiKey into the file that a test
 * server reads its accepted keys from. The subtests run in order on one page: the first makes and
 * attaches the security key, and later ones export it again or check that it is still attached.
 * chooseTarget fills in the form, and exportBy waits until the panel has gone, which is the sign
 * of success.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { getAuthorizedKeys } from "#shared/state/multi-key.ts";
import { openHostForm } from "#shared/state/navigation.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import { openHosts, storedRecord } from "#testing/connection-flow.ts";
import { dispatchAll, field, panel } from "#testing/forms.ts";
import {
  chooseInCardMenu,
  closePanel,
  keepPicture,
  openKeychain,
  shownButton,
  shownField,
  startOnKeychain,
  storedKey,
  toolbarButton,
} from "#testing/keychain.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { SoftwareFidoDevice } from "#testing/software-fido-device.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { connectionProcesses } from "#testing/terminal-tabs.ts";

test("exports of a security key and of a MultiKey", async (t) => {
  const device = new SoftwareFidoDevice(t);
  await device.plugIn();
  const downloads = temporaryFolder(t);
  const { page } = await startOnKeychain(t, { env: { VELLMAR_FIDO_DEVICES: device.path, HOME: downloads } });
  const { sshd, key, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  // The file that the server checks logins against; chooseTarget splits its path into the folder
  // for the location field and the name for the filename field.
  const authorizedKeys = `${key.file}.pub`;
  const host = await saveHost("server");
  const chooseTarget = async (label: string) => {
    await shownButton(page, "Select Host").click();
    const picked = page.locator("[data-right-slider]").getByTitle(label, { exact: true });
    await picked.click();
    // The picker moves the focus as it leaves, which could take the text meant for a field.
    await picked.waitFor({ state: "detached" });
    await shownField(page, "Location – \\$1").fill(dirname(authorizedKeys));
    await shownField(page, "Filename – \\$2").fill(basename(authorizedKeys));
  };
  const exportBy = async (button: string) => {
    await shownButton(page, button).click();
    await page.locator("form[aria-label='Key Export']").waitFor({ state: "detached" });
  };
  const attachedKey = async () =>
    (await storedRecord(page, "hosts", host)).ssh_config?.identity?.ssh_key?.label;

  await t.test("a key that needs no touch is exported so that the server accepts it", async () => {
    await toolbarButton(page, "FIDO2").click();
    await page.getByRole("option", { name: "Test-Key" }).click();
    // With this off, the key is meant to sign without a touch at login, though making it still
    // takes one below.
    await page.getByLabel("Require User Presence").uncheck();
    await shownButton(page, "Generate").click();
    await device.touch();
    await storedKey(page, "ECDSA-SK");
    await shownButton(page, "Export to host").click();
    await chooseTarget("server");
    await exportBy("Export and Attach");
    await untilEqual(attachedKey, "ECDSA-SK");
    // The option has to stand before the key type, or the server would refuse a signature made
    // without a touch. The m flag lets that line stand anywhere in the file.
    assert.match(readFileSync(authorizedKeys, "utf8"), /^no-touch-required sk-ecdsa/m);
    // A login that waited for the key used to fall back to "connecting", most often in a second tab.
    for (const expected of [["succeeded"], ["succeeded", "succeeded"]]) {
      // The first connection stays open, so the second round expects two of them.
      await openHosts(page, host);
      await untilEqual(() => connectionProcesses(page), expected);
    }
    await sshd.logs(() => sshd.log.some((line) => /^Accepted publickey .* ECDSA-SK/.test(line)));
    await openKeychain(page);
  });

  const multiKey = { ...new MultiKey({ local_id: 1, username: "deploy", is_shared: true }) };
  const teammates = makeSshKey(t, "ecdsa");
  // Gives the page a team in which one member, with one device, has a public key; that key is what
  // the MultiKey export must write.
  const joinTeam = async () => {
    const public_key = { public_key: teammates.publicKey, generated_at: "2025-03-04T12:00:00Z" };
    const devices = [{ id: 1, user_id: 8, name: "Laptop", public_key }];
    await dispatchAll(page, [
      ...teamActions({ Team: "Editor" }),
      updateEntities({ multikeys: [multiKey] }),
      getAuthorizedKeys.success([{ id: 8, email: "sam@example.com", devices }], "kept"),
    ]);
  };

  await t.test("a MultiKey adds the keys of the team and attaches nothing", async () => {
    await joinTeam();
    await chooseInCardMenu(page, "Team MultiKey", "Export to host");
    await chooseTarget("server");
    await keepPicture(page, "export-multikey");
    await exportBy("Export");
    // The leading line break shows that the key starts a line of its own behind what the file
    // already held.
    assert.ok(
      readFileSync(authorizedKeys, "utf8").includes(`\n${teammates.publicKey} Multikey by Vellmar from sam@`),
    );
    // This is still the key from the first subtest: a MultiKey export must leave the host's
    // credentials as they were.
    assert.equal(await attachedKey(), "ECDSA-SK");
  });

  // A copy of the saved host placed in the team's vault, with its own id and labelled after its
  // mode, so that chooseTarget can find it by that label.
  const inTeam = (local_id: number, credentials_mode: "multikey" | "credentials_sharing") => ({
    ...new Host({ ...host, ...placedIn(1), local_id, label: credentials_mode, credentials_mode }),
  });
  const teamHosts = [inTeam(100, "multikey"), inTeam(101, "credentials_sharing")];

  await t.test("a personal key is not attached to a host whose credentials the team shares", async () => {
    await joinTeam();
    await dispatchAll(page, [updateEntities({ hosts: teamHosts })]);
    await chooseInCardMenu(page, "ECDSA-SK", "Export to host");
    await chooseTarget("credentials_sharing");
    await page.getByLabel("Vault hint").hover();
    await page.getByRole("tooltip").getByText("stored in another vault").waitFor();
    await keepPicture(page, "export-hint");
    // With a reason not to attach, the button reads only "Export"; the key itself could still be
    // exported.
    assert.equal(await shownButton(page, "Export and Attach").count(), 0);
    await shownButton(page, "close-form").click();
    await shownButton(page, "Cancel export").click();
    await panel(page).waitFor({ state: "detached" });
  });

  await t.test("a host's MultiKey leads to its panel, which saves the team's keys as a file", async () => {
    await dispatchAll(page, [openHostForm(teamHosts[0]!)]);
    await panel(page).getByText("Team MultiKey").waitFor();
    await keepPicture(page, "multikey-view");
    await panel(page).getByText("Team MultiKey").click();
    await page.getByText("Team username:").waitFor();
    assert.equal(await field(page, "Username").inputValue(), "deploy");
    await shownButton(page, "Three dots button").click();
    await page.getByRole("menuitem", { name: "Save as file" }).click();
    const file = join(downloads, "team-keys");
    await page.getByRole("dialog").getByRole("textbox").last().fill(file);
    await keepPicture(page, "multikey-file");
    await page.getByRole("dialog").getByRole("button", { name: "Save" }).click();
    // Reading fails until the file has been written; the empty text in its place keeps untilEqual
    // polling instead of ending the test.
    const saved = () => readFile(file, "utf8").catch(() => "");
    // Only the first line is compared: it names the member and the device that the key belongs to.
    await untilEqual(
      async () => (await saved()).split("\n")[0],
      "# Multikey by Vellmar by sam@example.com from Laptop",
    );
    await closePanel(page);
  });
});
