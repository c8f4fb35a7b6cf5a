/*
 * Plays through a device that joins a Keyloom set up on a laptop whose key pair was then lost,
 * goes on to add FIDO2 keys in the settings, and ends with the Keyloom being deleted from the
 * laptop. The laptop is driven by requests and the device through its screens. The subtests share
 * one cloud and one account and must run in order, since each starts from what the one before has
 * left.
 */
import assert from "node:assert/strict";
import { delimiter } from "node:path";
import { test } from "node:test";
import * as requests from "#shared/actions/keyloom.ts";
import { keepPicture } from "#testing/keychain.ts";
import {
  curlProfile,
  loseKeyPair,
  makeEcdsaPublicKey,
  makeSecurityKeyLine,
  runKeyloom,
  wizard,
} from "#testing/keyloom.ts";
import { followToWebsite, keyloomScreen, press, submit } from "#testing/keyloom-screens.ts";
import { openSettings } from "#testing/settings.ts";
import { SoftwareFidoDevice } from "#testing/software-fido-device.ts";
import { Teammate } from "#testing/team.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

test("a device joins a Keyloom that has lost its CA key", async (t) => {
  const service = await startTestCloud(t);
  // Sorted by path because later steps pick an option by its index and then touch the key with the
  // same index.
  const keys = [new SoftwareFidoDevice(t), new SoftwareFidoDevice(t)].sort((one, other) =>
    one.path.localeCompare(other.path),
  );
  const env = { VELLMAR_FIDO_DEVICES: keys.map(({ path }) => path).join(delimiter) };
  const device = await startDevice(t, service, { env });
  const { program, page } = device;
  const laptop = runKeyloom(t, await Teammate.signUp(t, service, "ada"), {
    isAvailable: async () => true,
    generateNewKey: makeEcdsaPublicKey,
    removeKey: async () => true,
  });
  const { login } = laptop;
  // The laptop needs a Keyloom with passkeys before its key pair is lost, so that the device finds
  // one that exists but lacks its CA key.
  await laptop.ask(requests.setupKeyloom, { username: "ada", ...wizard });
  await laptop.ask(requests.regenerateKeyloomPasskeys, wizard);
  await loseKeyPair(service, laptop);
  await settled(device);

  const listing = keyloomScreen(page, "Passkeys generation");
  // Asks the cloud and not a window, so it counts what has really been stored.
  const countSecurityKeys = async () =>
    (await laptop.facade.api.getKeyloom())!.security_key_bound_keys.length;

  await t.test("it makes a new CA key first, and may try that again", async () => {
    // Both failures are queued up front, one for each step. The first stops the new CA key; "Try
    // again" gets past that, and the second then stops the upload of the passkeys, which shows as
    // a failed row.
    service.answerNext("updateKeyloom", 500);
    service.answerNext("uploadKeyloomPasskeys", 500);
    await device.ask("LOGIN", login);
    const failure = keyloomScreen(page, "Couldn't create Keyloom");
    await failure.waitFor();
    await keepPicture(page, "ca-failed");
    await press(failure, "Try again");
    await listing.getByText("Couldn't generate").waitFor();
    // The retry has stored a CA key even though the passkeys failed after it.
    assert.notEqual((await laptop.facade.api.getKeyloom())?.ca_encrypted_private_key, "");
  });

  await t.test("after a failure, the next log-in asks for its passkeys again", async () => {
    await device.ask("LOGIN", login);
    await listing.getByRole("button", { name: "Continue", disabled: false }).waitFor();
    // The profile has one line for each key, so two line breaks stand for two keys.
    assert.equal((await curlProfile(service, "ada")).match(/\n/g)?.length, 2);
  });

  await t.test("as the last device it asks about biometrics, and a no keeps the default type", async () => {
    // The laptop adds a security key as well. It stays in the Keyloom and is the first of the
    // three counted later on.
    const publicKey = await makeSecurityKeyLine();
    const { certificate } = await laptop.ask(requests.generateKeyloomPasskeyCertificate, { publicKey });
    const { token: securityToken } = await laptop.facade.getSecurityToken(login.password);
    await laptop.ask(requests.uploadKeyloomFIDO2Passkey, {
      data: { label: "Old key", publicKey, privateKey: "file", certificate, securityToken },
    });
    await listing.getByText("Old key").waitFor();
    await press(listing, "Continue");
    const question = keyloomScreen(page, "Use biometric by default?");
    await question.getByText("Touch ID").waitFor();
    await keepPicture(page, "biometry-badges");
    await press(question, "Don't use Biometrics confirmation");
    const ready = keyloomScreen(page, "This device has been added to your Keyloom");
    const profile = await followToWebsite(ready.getByRole("button", { name: /^Go to / }), "@ada");
    assert.equal(profile, `${service.address}/keyloom/ada`);
    await ready.waitFor({ state: "detached" });
    // The anchors allow nothing but two lines of the plain type, so neither a biometric type nor
    // the security key may turn up here.
    assert.match(await curlProfile(service, "ada"), /^(ssh-ed25519 .*\n){2}$/);
  });

  const settings = await openSettings(program, "/keyloom");
  const choice = keyloomScreen(settings, "Select your FIDO2 device");
  const naming = keyloomScreen(settings, "Set a label for this device");
  const added = keyloomScreen(settings, "FIDO2 devices");
  const askingPassword = keyloomScreen(settings, "Enter your encryption password");
  const chooseAndName = async (index: number, label: string) => {
    await choice.getByRole("option").nth(index).click();
    await submit(naming, "Label", label);
  };

  await t.test("two security keys are chosen from a list and added one after the other", async () => {
    await Promise.all(keys.map((key) => key.plugIn()));
    await press(settings.getByRole("region", { name: "Passkeys" }), "Add FIDO2 Key");
    await submit(askingPassword, "Encryption password", login.password);
    await choice.waitFor();
    await keepPicture(settings, "several-keys");
    // Picks the first key and goes back, which shows that the choice is still open; the second key
    // is then named and touched.
    await choice.getByRole("option").first().click();
    await press(naming, "Back");
    await chooseAndName(1, "Red key");
    await keys[1]!.touch();

    // No password is asked for this time, because the security token of the first round still
    // holds.
    await press(added, "Add FIDO2 Key");
    await press(choice, "Cancel");
    await press(added, "Add FIDO2 Key");
    await chooseAndName(0, "Blue key");
    await keys[0]!.touch();
    await added.getByText("Blue key").waitFor();
    await keepPicture(settings, "two-added");
    // The rows follow the order of adding and not that of the paths, so the red key is first. The
    // button is a list item too.
    assert.deepEqual(await added.getByRole("listitem").allTextContents(), [
      "Red key",
      "Blue key",
      "Add FIDO2 Key",
    ]);
    // The laptop's key and the two added here make 3.
    assert.equal(await countSecurityKeys(), 3);
  });

  await t.test("a key is not uploaded when the security token has ended before the touch", async () => {
    await press(added, "Add FIDO2 Key");
    await chooseAndName(0, "Late key");
    // The key has to be waiting for its touch before the token ends; otherwise the token would be
    // found missing earlier, and this case wouldn't be reached.
    await keys[0]!.untilBlinking();
    // A token ends with its session.
    await device.ask("LOGIN", login);
    await askingPassword.waitFor();
    // Starts a saga in the window that ends with the next success of the certificate request. It
    // has to run before the touch, or that action could be missed. The handle keeps the task in
    // the window, to be awaited later.
    const certified = await settings.evaluateHandle((pattern) => {
      // The function is sent to the window as text and can't use imports from here, so the `take`
      // effect is spelled out as the plain object that redux-saga works with.
      const take = { "@@redux-saga/IO": true, combinator: false, type: "TAKE", payload: { pattern } };
      return storeForUi.runner.run(function* () {
        yield take;
      });
    }, requests.generateKeyloomPasskeyCertificate.success.type);
    await keys[0]!.touch();
    // Makes sure that the certificate was made while the token was gone; only then is the password
    // given.
    await certified.evaluate((task) => task.toPromise());
    await submit(askingPassword, "Encryption password", login.password);
    await press(keyloomScreen(settings, "Something went wrong"), "Cancel");
    await press(choice, "Cancel");
    await press(added, "Done");
    await added.waitFor({ state: "detached" });
    // Still the three from before: the late key never reached the cloud.
    assert.equal(await countSecurityKeys(), 3);
  });

  await t.test("a set-up dialog closes when its identity is deleted on another device", async () => {
    const deleteOnLaptop = () => laptop.ask(requests.deleteKeyloom, { password: login.password });
    // Without a Keyloom the settings offer "Learn more" again, which the next step relies on.
    await deleteOnLaptop();
    await followToWebsite(
      settings.getByRole("button", { name: "Learn more" }),
      "Keyloom is passkeys for SSH",
    );
    // A new set-up on the laptop brings up the listing on this device. The deletion that follows
    // has to close it without a click from the user.
    await laptop.ask(requests.setupKeyloom, { username: "ada", ...wizard });
    await listing.getByRole("button", { name: "Waiting" }).waitFor();
    await deleteOnLaptop();
    await listing.waitFor({ state: "detached" });
  });
});
