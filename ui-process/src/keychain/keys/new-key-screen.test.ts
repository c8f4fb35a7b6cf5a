/*
 * Drives the keychain page in a browser to check keys that are made from inside an identity's and
 * a host's form, and one that is pasted into the key panel itself. The subtests share one page, so
 * their order matters. The first leaves the identity "deploy" with its key "imported", the second
 * adds "on the stick", the third adds a key without a label, and the last removes the first pair
 * and expects the other two to remain.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { openHostForm } from "#shared/state/navigation.ts";
import { storedRecord } from "#testing/connection-flow.ts";
import { dropFile } from "#testing/drop-file.ts";
import { dispatchAll, panel } from "#testing/forms.ts";
import {
  chooseNew,
  closePanel,
  keepPicture,
  openKeychain,
  shownButton,
  shownField,
  startOnKeychain,
  storedKey,
  storedKeys,
  toolbarButton,
} from "#testing/keychain.ts";
import { card, drawnLabels } from "#testing/lists.ts";
import { saveHostAt } from "#testing/saved-host.ts";
import { SoftwareFidoDevice } from "#testing/software-fido-device.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { untilEqual } from "#testing/tab-bar.ts";

/**
 * Matches what has no inert ancestor, so that a field or button in a part of the page marked inert
 * is not picked, even if it has the same placeholder or name.
 */
const onTop = (page: Page) => page.locator(":not([inert] *)");
const placeholder = (page: Page, text: string) =>
  page.getByPlaceholder(text, { exact: true }).and(onTop(page));
const chooseTab = (page: Page, name: string) => page.getByRole("radio", { name }).click();

/**
 * Needs a form with the "Key, Certificate" button on top. The text typed into the search field is
 * also the label that the new key's form starts with.
 */
async function openNewKeyScreen(page: Page, kind: "Key" | "FIDO2", label: string): Promise<void> {
  await page
    .getByRole("button", { name: /Key, Certificate/ })
    .and(onTop(page))
    .click();
  // Without `exact`, "Key" would match every menu item whose name contains it, in upper or lower
  // case, and the click fails on more than one match.
  await page.getByRole("menuitem", { name: kind, exact: true }).click();
  await placeholder(page, kind).fill(label);
  await page.getByRole("option", { name: `Create ${kind}` }).click();
}

test("keys that are made inside other forms", async (t) => {
  const device = new SoftwareFidoDevice(t);
  await device.plugIn();
  const { page } = await startOnKeychain(t, { env: { VELLMAR_FIDO_DEVICES: device.path } });

  await t.test("a new identity takes an imported key, which is stored only by Save", async () => {
    // Two different keys, so that the field's value after the drop proves that the file has
    // replaced the pasted text.
    const [pasted, imported] = [makeSshKey(t, "ed25519"), makeSshKey(t, "ecdsa")];
    await chooseNew(page, "New Identity");
    await placeholder(page, "Username*").fill("deploy");
    await openNewKeyScreen(page, "Key", "imported");
    await shownField(page, "Private key").fill(pasted.privateKey);
    await chooseTab(page, "Import");
    const dropArea = shownButton(page, "Drag and drop a private key file to import");
    await dropArea.waitFor();
    // The key that was pasted on the other tab does not count here: Save stays disabled until a
    // file is dropped.
    assert.ok(await shownButton(page, "Save").isDisabled());
    await keepPicture(page, "import-tab");
    await dropFile(dropArea, imported.file);
    assert.equal(await shownField(page, "Private key").inputValue(), imported.privateKey.trim());
    assert.deepEqual(await storedKeys(page), []);
    await shownButton(page, "Save").click();
    // Polled until the identity itself holds the key. The optional chaining lets an identity that
    // has no key yet give a pair of undefined values instead of throwing.
    const keysOfIdentities = () =>
      page.evaluate(() =>
        storeForUi.store
          .getState()
          .entities.identities.map(({ ssh_key }) => [ssh_key?.label, ssh_key?.public_key]),
      );
    await untilEqual(keysOfIdentities, [["imported", imported.publicKey]]);
    await closePanel(page);
  });

  await t.test("a host takes a key that is made on a security key", async () => {
    const host = await saveHostAt(page, "server", 22, { username: "root" });
    await dispatchAll(page, [openHostForm(host)]);
    await openNewKeyScreen(page, "FIDO2", "on the stick");
    await page.getByRole("option", { name: "Test-Key" }).click();
    assert.equal(await shownField(page, "Label").inputValue(), "on the stick");
    await keepPicture(page, "fido-in-host");
    // Enter submits the form first, and the touch then confirms the making of the key on the
    // device.
    await shownField(page, "Label").press("Enter");
    await device.touch();
    await untilEqual(
      async () => (await storedRecord(page, "hosts", host)).ssh_config?.identity?.ssh_key?.label,
      "on the stick",
    );
    await openKeychain(page);
  });

  await t.test("a key that is pasted without a label outlives its panel, and can be copied", async () => {
    const { privateKey } = makeSshKey(t, "ed25519");
    await toolbarButton(page, "New key").click();
    await shownField(page, "Private key").fill(privateKey);
    await closePanel(page);
    // With no label to go by, the key is found under its type.
    await storedKey(page, "Type ED25519");
    await card(page, "Type ED25519").dblclick();
    await panel(page).getByRole("button", { name: "Copy", exact: true }).click();
    await untilEqual(
      () => page.evaluate(async () => (await navigator.clipboard.readText()).trim()),
      privateKey.trim(),
    );
    await closePanel(page);
  });

  await t.test("keys and identities are removed together", async () => {
    await card(page, "imported").click();
    await card(page, "deploy").click({ modifiers: ["Control"] });
    await card(page, "deploy").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Remove" }).click();
    await page.getByRole("dialog").getByText("Remove a key and an identity").waitFor();
    await keepPicture(page, "remove-several");
    await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
    // The sort compares character codes, so the capital "T" comes before the small "o".
    await untilEqual(async () => (await drawnLabels(page)).sort(), ["Type ED25519", "on the stick"]);
  });
});
