/*
 * Drives the whole app through its interface to check how identities are created from repeated
 * logins, linked, unlinked, given keys and synchronised to a second device. The subtests share one
 * page and one set of stored records, and they build on each other: the host "linked" and the
 * identity "deploy" from the first one are used again by the later ones. Their order therefore
 * matters. Most waits poll the stored records, since the interface saves asynchronously.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Host, type HostFields } from "#shared/records/host.ts";
import { openHostForm } from "#shared/state/navigation.ts";
import { openHosts, saveRecord, storedRecord } from "#testing/connection-flow.ts";
import { dispatchAll, storedHosts, untilSaved } from "#testing/forms.ts";
import {
  chooseInCardMenu,
  closePanel,
  keepPicture,
  openKeychain,
  shownButton,
  shownField,
  startKeyServer,
  startOnKeychain,
  storedKey,
  storedKeys,
} from "#testing/keychain.ts";
import { card } from "#testing/lists.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";
import { settled, startDevice } from "../../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";

/**
 * Maps each address to the identity in the host's SSH settings. Telnet settings are left out, and
 * hosts with equal addresses would overwrite each other, so the tests give every host its own.
 */
const hostsOf = async (page: Page) =>
  Object.fromEntries(
    (await storedHosts(page)).map(({ address, ssh_config }) => [address, ssh_config?.identity]),
  );
const editHost = (page: Page, payload: object) => dispatchAll(page, [openHostForm(payload)]);
/**
 * Skips fields inside an inert container, so that a field of the same name in a covered panel is
 * not picked.
 */
const placeholder = (page: Page, text: string) =>
  page.getByPlaceholder(text, { exact: true }).and(page.locator(":not([inert] *)"));

test("identities", async (t) => {
  const service = await startTestCloud(t);
  // The app talks to the local test cloud from the start, because the last subtest signs up and
  // synchronises there.
  const { page } = await startOnKeychain(t, { env: { BACKEND_URL: service.address } });
  // The identity is hidden by default, which makes it a host's own login and not an entry shared
  // between hosts. The spread comes last, so a caller could override that.
  const save = (address: string, identity: object) =>
    saveRecord<HostFields>(page, "SAVE_HOST", {
      host: new Host({ address, ssh_config: { identity: { is_visible: false, ...identity } } }),
    });

  await t.test("a repeated login becomes an identity, and an unlinked host keeps its own", async () => {
    const login = { username: "deploy", password: "old" };
    // All three hosts repeat the same login, which is what makes the suggestion appear for the
    // fourth.
    for (const address of ["linked", "left out", "unlinked later"]) await save(address, login);
    // Without an address the third host stays unsaved.
    await editHost(page, {});
    await placeholder(page, "Username").fill(login.username);
    await placeholder(page, "Password").fill(login.password);
    await page.keyboard.press("Tab");
    await shownButton(page, "Create an identity").click();
    const row = (name: string) =>
      page.getByRole("list", { name: "Linked to" }).getByRole("listitem").filter({ hasText: name });
    // The open host has no stored record yet, so its row carries the placeholder name that
    // link-entries.ts gives it.
    await row("Current entity").waitFor();
    // At this point unlinking just marks the row; the host is left out when the identity is saved.
    await row("left out").getByRole("button", { name: "Unlink" }).click();
    await keepPicture(page, "suggestion");
    // Saves the identity, which links the remaining hosts. The address is typed only after the
    // identity field has appeared, so the host "new" is stored with the identity in place.
    await shownButton(page, "Save").click();
    await page.getByLabel("Identity field", { exact: true }).waitFor();
    await placeholder(page, "IP or Hostname").fill("new");
    await untilSaved(page);

    await openKeychain(page);
    await card(page, "deploy").dblclick();
    // This host was linked by the save above, so here the button changes a stored link, unlike the
    // one in the suggestion.
    await row("unlinked later").getByRole("button", { name: "Unlink" }).click();
    // The row goes once the stored host no longer refers to the identity. Changing the password
    // before that would leave open which value the host ends up with.
    await row("unlinked later").waitFor({ state: "detached" });
    await placeholder(page, "Password").fill("changed");
    await untilSaved(page, "keychain");
    await keepPicture(page, "identity");
    const passwords = Object.entries(await hostsOf(page)).map(([address, identity]) => [
      address,
      identity?.password,
    ]);
    // The two hosts that still refer to the identity follow its new password; the other two keep
    // the login they had before.
    assert.deepEqual(Object.fromEntries(passwords), {
      linked: "changed",
      new: "changed",
      "left out": "old",
      "unlinked later": "old",
    });
  });

  await t.test("a host that repeats the login in both protocols gets the identity in both", async () => {
    const identity = { is_visible: false, username: "admin", password: "twice" };
    await save("ssh only", identity);
    await save("ssh too", identity);
    // Both protocols start with the same hidden login, the case in which accepting the suggestion
    // for one has to fill the other as well.
    const host = await saveRecord<HostFields>(page, "SAVE_HOST", {
      host: new Host({ address: "both", ssh_config: { identity }, telnet_config: { identity } }),
    });
    await editHost(page, await storedRecord(page, "hosts", host));
    // The offer can be shown for both protocols, and accepting one of them has to be enough.
    await shownButton(page, "Create an identity").first().click();
    await shownButton(page, "Save").click();
    // The host's own logins have is_visible false, so two times true proves that both were
    // replaced by the new identity.
    await untilEqual(async () => {
      const { ssh_config, telnet_config } = await storedRecord(page, "hosts", host);
      return [ssh_config, telnet_config].map((settings) => settings?.identity?.is_visible);
    }, [true, true]);
    // Index 1 is the second identity field, so this waits until the form shows one for each
    // protocol.
    await page.getByLabel("Identity field", { exact: true }).nth(1).waitFor();
  });

  await t.test("a key is made from a host's key field, stored once, and logs in", async () => {
    const server = await startKeyServer(t, page);
    const host = await server.saveHost("server", {});
    await editHost(page, host);
    await page
      .getByRole("button", { name: /Key, Certificate/ })
      .and(page.locator(":not([inert] *)"))
      .click();
    await page.getByRole("menuitem", { name: "Key", exact: true }).click();
    // The text typed here is carried over as the label of the new key, by which the key is looked
    // up below.
    await placeholder(page, "Key").fill("from the field");
    await page.getByRole("option", { name: "Create Key" }).click();
    await page.getByRole("radio", { name: "Generate" }).click();
    await keepPicture(page, "new-key-screen");
    await shownButton(page, "Generate & save").click();
    // The server has to know the public key before the host is opened, or the login by key would
    // be refused.
    server.authorize((await storedKey(page, "from the field")).public_key);
    await untilEqual(async () => (await hostsOf(page))["127.0.0.1"]?.ssh_key?.label, "from the field");
    // No earlier subtest stores a key, so a count of one shows that saving the key and then the
    // host did not create a duplicate.
    assert.equal((await storedKeys(page)).length, 1);
    await openHosts(page, host);
    await server.untilKeyLogins(1);
    await untilConnected(page);
  });

  await t.test("a private key typed into an identity's key field opens as that key", async () => {
    const { privateKey } = makeSshKey(t, "ecdsa");
    // No card is opened here: the panel of "deploy" is still open from the first subtest.
    await openKeychain(page);
    await shownButton(page, "Key, Certificate, FIDO2").click();
    await page.getByRole("menuitem", { name: "Key", exact: true }).click();
    await placeholder(page, "Key").fill(privateKey);
    await page.keyboard.press("Enter");
    // Enter takes the typed text for a private key and not for a name, so it lands in the key
    // form's own field and the label stays empty.
    assert.deepEqual(
      [await shownField(page, "Private key").inputValue(), await shownField(page, "Label").inputValue()],
      [privateKey, ""],
    );
    await shownButton(page, "Save").click();
    // The key saved without a label is named after its type. Reading it through the host "linked"
    // shows that the key was attached to the identity the host refers to.
    await untilEqual(async () => (await hostsOf(page)).linked?.ssh_key?.label, "Type ECDSA");
    await closePanel(page);
  });

  await t.test("an identity and a host outlive their key, on a second device too", async () => {
    // This host has the key in its own hidden login, so removing the key is tested both there and
    // in the shared identity.
    await save("own key", { username: "root", ssh_key: await storedKey(page, "Type ECDSA") });
    const [email, password] = ["ada@example.com", "correct horse"];
    const sync = (device: Page) => saveRecord(device, "SYNC_SEQUENTIALLY", "does-not-block-ui");
    await saveRecord(page, "EMAIL_SIGN_UP", { email, password });
    // Uploads the records before the second device logs in, so that there is something for it to
    // receive.
    await sync(page);
    const there = await startDevice(t, service);
    await settled(there);
    await there.ask("LOGIN", { username: email, password, rememberPassword: true });
    // Returns a function because untilEqual calls it repeatedly. A missing key is spelled out by
    // the template, so "deploy undefined" means that the user name survived and the key is gone.
    const logins = (device: Page) => async () => {
      const hosts = await hostsOf(device);
      return [hosts.linked, hosts["own key"]].map(
        (identity) => `${identity?.username} ${identity?.ssh_key?.label}`,
      );
    };
    await untilEqual(logins(there.page), ["deploy Type ECDSA", "root Type ECDSA"]);

    await openKeychain(page);
    await chooseInCardMenu(page, "Type ECDSA", "Remove");
    await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
    // The first device is checked before the second, which receives the removal through the cloud.
    // The key from the third subtest must remain on both.
    for (const device of [page, there.page]) {
      await untilEqual(logins(device), ["deploy undefined", "root undefined"]);
      assert.deepEqual(
        (await storedKeys(device)).map(({ label }) => label),
        ["from the field"],
      );
    }
  });
});
