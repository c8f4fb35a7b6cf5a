/*
 * Runs two copies of the program against a test cloud, an SSH server and a software security key,
 * and follows one identity from set-up to deletion and set-up again. The subtests form a single
 * story: each starts from the dialogs, hosts and keys the one before left, so they can't be
 * reordered or run alone. Logins on the second device show which passkeys the server accepts.
 * Private keys are collected along the way, and the last step searches for them in files, traffic
 * and console output.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { closeAllDialogsByName } from "#shared/actions/dialogs.ts";
import { connectionFlow, openHosts } from "#testing/connection-flow.ts";
import { dispatchAll } from "#testing/forms.ts";
import { keepPicture } from "#testing/keychain.ts";
import { curlProfile } from "#testing/keyloom.ts";
import { keyloomScreen, logInOnce, press, pressInRow, submit } from "#testing/keyloom-screens.ts";
import { saveHostAt, trustServer } from "#testing/saved-host.ts";
import { openSettings } from "#testing/settings.ts";
import { SoftwareFidoDevice } from "#testing/software-fido-device.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { startSshd } from "#testing/sshd.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { recordTraffic, settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

const PIN = "739154";

/**
 * The callback runs inside the page, where `storeForUi` is a global, so it can't use variables of
 * this test.
 */
const keyloomOf = (page: Page) => page.evaluate(() => storeForUi.store.getState().keyloom);

/** The program's own files; the browser's come and go. */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.parentPath.startsWith(join(folder, "browser")))
    .map((entry) => join(entry.parentPath, entry.name));

test("two devices and a security key share one Keyloom", async (t) => {
  const serviceFolder = temporaryFolder(t);
  const service = await startTestCloud(t, serviceFolder);
  const wire = await recordTraffic(t, service);
  // Only the second device goes through this relay, so it can be cut off later while the first
  // stays connected. Behind the relay its traffic still reaches the recorder.
  const secondsLine = await startTcpRelay(t, Number(new URL(wire.address).port));
  const securityKey = new SoftwareFidoDevice(t, { pin: PIN });
  // Both programs get the same path, so they see the same security key.
  const env = { VELLMAR_FIDO_DEVICES: securityKey.path };
  const first = await startDevice(t, wire, { env });
  const second = await startDevice(t, { address: `http://127.0.0.1:${secondsLine.port}` }, { env });
  const account = await Teammate.signUp(t, service, "ada");
  const { login } = account;
  // Signing up leaves the helper with an API token of its own, which is given up before either
  // program logs in.
  await account.facade.api.logout(account.facade.api.api_token);
  await Promise.all([settled(first), settled(second)]);
  await first.ask("LOGIN", login);
  const settings = await openSettings(first.program, "/keyloom");
  const passkeys = settings.getByRole("region", { name: "Passkeys" });

  // Two addresses are needed because the bare one lists the default type alone, while the second
  // names ECDSA-SK.
  const profiles = ["ada", "ada/ECDSA-SK"].map((path) => `${service.address}/keyloom/${path}`);
  // With `AuthorizedKeysFile none` the profiles are the server's sole source of keys. They are
  // fetched anew at a login, so a passkey that leaves the profile is refused with no change on the
  // server. sshd won't start with a key command but no user to run it as.
  const sshd = await startSshd(t, [
    "AuthorizedKeysFile none",
    `AuthorizedKeysCommand /usr/bin/curl -s ${profiles.join(" ")}`,
    `AuthorizedKeysCommandUser ${ownUserName}`,
  ]);
  const saveHost = (label: string, keyloom_mode: string) =>
    saveHostAt(second.page, label, sshd.port, { username: ownUserName, keyloom_mode });
  // A set, because both devices report the same security key and it should count once.
  const secrets = new Set<string>();
  // Has to run while the passkeys are still in the store: a deletion empties it, and the final
  // search would then miss these keys.
  const noteSecrets = async (page: Page) => {
    const { localDeviceBoundPasskeys, securityPasskeys } = await keyloomOf(page);
    for (const { private_key } of localDeviceBoundPasskeys) secrets.add(private_key);
    for (const { metadata } of securityPasskeys) secrets.add(metadata);
  };

  await t.test(
    "a second device is asked for its passkeys, and the first one's wizard goes on by itself",
    async () => {
      await press(settings, "Set up Keyloom");
      await submit(keyloomScreen(settings, "Choose your Keyloom username"), "username", "ada");
      const firsts = keyloomScreen(settings, "Passkeys generation");
      await firsts.getByText("It is recommended to use at least two devices").waitFor();
      await keepPicture(settings, "one-device");

      // Queued before the second device logs in, so that its upload meets the error. That gives
      // the "Couldn't generate" row, and the first device stays at "Waiting" until the retry
      // succeeds.
      service.answerNext("uploadKeyloomPasskeys", 500);
      await second.ask("LOGIN", login);
      await firsts.getByRole("button", { name: "Waiting" }).waitFor();
      const seconds = keyloomScreen(second.page, "Passkeys generation");
      await pressInRow(seconds, "Couldn't generate", "Try again");
      await press(firsts, "Continue");
      await press(keyloomScreen(settings, "Your Keyloom is ready!"), "Done");
      await press(seconds, "Continue");
      await press(keyloomScreen(second.page, "This device has been added to your Keyloom"), "Done");

      await trustServer(second.page, sshd);
      // The host's mode is "default", so this also shows that ED25519 is the default type after a
      // plain set-up.
      assert.equal(await logInOnce(second.page, await saveHost("server", "default"), sshd), "ED25519");
    },
  );

  await t.test(
    "a security key is added with password, label, PIN and touch, and works on the other device",
    async () => {
      await press(passkeys, "Add FIDO2 Key");
      const asking = keyloomScreen(settings, "Enter your encryption password");
      await submit(asking, "Encryption password", "wrong");
      await asking.getByText(/wrong|invalid|incorrect/i).waitFor();
      await keepPicture(settings, "password");
      await submit(asking, "Encryption password", login.password);
      await keyloomScreen(settings, "Connect your security key").waitFor();
      await keepPicture(settings, "connect");

      const pinScreen = keyloomScreen(settings, "Enter PIN code");
      // Used twice, as the key is pulled out on the first round and has to be plugged in and named
      // again.
      const plugInAndName = async () => {
        await securityKey.plugIn();
        await submit(keyloomScreen(settings, "Set a label for this device"), "Label", "Blue key");
      };
      await plugInAndName();
      await submit(pinScreen, "PIN", PIN);
      // Blinking means the key is waiting for a touch. Unplugging it at that moment interrupts the
      // operation itself and not one of the earlier screens.
      await securityKey.untilBlinking();
      await securityKey.unplug();
      const failure = keyloomScreen(settings, "Something went wrong");
      await failure.getByText("Please re-connect the device to retry.").waitFor();
      await keepPicture(settings, "pulled-out");
      await press(failure, "Cancel");

      await plugInAndName();
      // CTAP2 grants eight PIN tries, so one wrong entry leaves 7. The correct PIN is then
      // accepted on the same screen.
      await submit(pinScreen, "PIN", "000000");
      await pinScreen.getByText(/The entered pin code is incorrect.\s+7 attempts left/).waitFor();
      await keepPicture(settings, "pin");
      await submit(pinScreen, "PIN", PIN);
      await securityKey.touch();
      const added = keyloomScreen(settings, "FIDO2 devices");
      await added.getByText("Blue key").waitFor();
      await keepPicture(settings, "added");
      await press(added, "Done");
      await passkeys.getByText("Blue key").waitFor();
      await keepPicture(settings, "security-key");
      // The cast merely satisfies the type checker. `ssh-keygen -L -f -` reads the certificate
      // from standard input, so an independent program confirms its type.
      const [{ certificate }] = (await keyloomOf(settings)).securityPasskeys as [never];
      assert.match(
        execFileSync("ssh-keygen", ["-L", "-f", "-"], { input: certificate, encoding: "utf8" }),
        /ECDSA-SK-CERT/,
      );

      // The key was added on the first device and reaches the second one by synchronisation, so
      // the login must wait for it.
      await second.page.waitForFunction(
        () => storeForUi.store.getState().keyloom.securityPasskeys.length === 1,
      );
      // The callback plays the user during the connection, choosing the key from the list and
      // touching it.
      const type = await logInOnce(second.page, await saveHost("guarded", "ECDSA-SK"), sshd, async () => {
        await connectionFlow(second.page).getByText("Blue key").dblclick();
        await securityKey.touch();
      });
      assert.equal(type, "ECDSA-SK");
      await Promise.all([first.page, second.page].map(noteSecrets));
    },
  );

  await t.test("a wrong password deletes nothing, although a security token is at hand", async () => {
    await press(settings, "Keyloom menu");
    await settings.getByRole("menuitem", { name: "Delete Keyloom" }).click();
    const deletion = keyloomScreen(settings, "Confirm Keyloom deletion");
    await submit(deletion, "Encryption password", "wrong");
    await deletion.getByText(/wrong|invalid|incorrect/i).waitFor();
    await keepPicture(settings, "delete");
    await press(deletion, "Cancel");
    // Asks the service, not the screen. Without the `m` flag the anchors span the whole answer, so
    // exactly one key line must still be there.
    assert.match(await curlProfile(service, "ada/ECDSA-SK"), /^sk-ecdsa\S+ \S+ #Keyloom - @ada\n$/);
  });

  await t.test("a removed security key leaves the profile", async () => {
    await press(passkeys, "Security key menu");
    await settings.getByRole("menuitem", { name: "Remove" }).click();
    await passkeys.getByText("Add a FIDO2 key to use ECDSA-SK passkeys").waitFor();
    // An identity that exists but has no key of this type yields an empty profile, unlike the 404
    // expected after a deletion.
    assert.equal(await curlProfile(service, "ada/ECDSA-SK"), "");
  });

  await t.test(
    "a deletion reaches the other device, which forgets its passkeys and the hosts' Keyloom mode",
    async () => {
      // `every` is true for an empty list, so the check of the hosts below would prove nothing on
      // the first device if they had not arrived there yet.
      await first.showsHosts("server", "guarded");
      await press(settings, "Keyloom menu");
      await settings.getByRole("menuitem", { name: "Delete Keyloom" }).click();
      await submit(
        keyloomScreen(settings, "Confirm Keyloom deletion"),
        "Encryption password",
        login.password,
      );
      await settings.getByText("Keyloom is passkeys for SSH").waitFor();
      assert.equal((await fetch(profiles[0]!)).status, 404);
      for (const { page } of [first, second]) {
        // Polled on both pages, since the second device hears of the deletion later than the
        // first. A host without an SSH identity passes too, thanks to the optional chaining.
        await page.waitForFunction(() => {
          const { keyloom, entities } = storeForUi.store.getState();
          const isForgotten = !keyloom.data && keyloom.localDeviceBoundPasskeys.length === 0;
          return isForgotten && entities.hosts.every((host) => !host.ssh_config?.identity?.keyloom_mode);
        });
      }
    },
  );

  await t.test(
    "a device that is logged out from the other is refused by a server that reads the profile",
    async () => {
      await press(settings, "Set up Keyloom");
      await submit(keyloomScreen(settings, "Choose your Keyloom username"), "username", "ada");
      const seconds = keyloomScreen(second.page, "Passkeys generation");
      // An enabled "Continue" shows that the second device's passkeys are ready; closing the
      // dialog earlier could leave it without any.
      await seconds.getByRole("button", { name: "Continue", disabled: false }).waitFor();
      // The set-up is left for the first device to finish.
      await dispatchAll(second.page, [closeAllDialogsByName("KeyloomSetupDeviceDialog")]);
      await seconds.waitFor({ state: "detached" });
      const host = await saveHost("again", "ED25519");
      // A login that works beforehand gives the later refusal its meaning: the same host and
      // passkey fail only after the logout.
      assert.equal(await logInOnce(second.page, host, sshd), "ED25519");
      // The new set-up made new passkeys on both devices, so they are collected a second time.
      await Promise.all([first.page, second.page].map(noteSecrets));

      // The thief keeps the device away from the service, which would make it ask for the password.
      secondsLine.refuse();
      // Sent by the first device, whose line is still open. Taking the first entry that isn't the
      // current device relies on there being just one other.
      await first.ask(
        "LOGOUT_DEVICE",
        (await keyloomOf(first.page)).devices.find((device) => !device.is_current_device),
      );
      await openHosts(second.page, host);
      // The server's own log line proves that a key was offered and rejected, which a connection
      // that failed for another reason would not show.
      await sshd.logs((line) => line.startsWith("Failed publickey"));
      await connectionFlow(second.page).getByRole("button", { name: "Start over" }).waitFor();
    },
  );

  await t.test("a security key that is added in the wizard can become the default", async () => {
    // The first device's wizard is still open from the previous subtest, and the security key is
    // still plugged in, so the label is asked for straight away.
    const listing = keyloomScreen(settings, "Passkeys generation");
    // Renews the security token in advance, which spares the wizard the password screen.
    await first.ask("REFRESH_SECURITY_TOKEN", { password: login.password });
    await press(listing, "Add FIDO2 Key");
    await submit(keyloomScreen(settings, "Set a label for this device"), "Label", "Spare key");
    await submit(keyloomScreen(settings, "Enter PIN code"), "PIN", PIN);
    await securityKey.touch();
    await listing.getByText("Spare key").waitFor();
    await keepPicture(settings, "wizard-with-key");
    await press(listing, "Continue");
    await keepPicture(settings, "biometrics");
    await press(keyloomScreen(settings, "Use biometric by default?"), "Use Biometrics");
    await press(keyloomScreen(settings, "Your Keyloom is ready!"), "Done");
    // The bare address now answers with the security key. As `.` doesn't match a newline, the
    // pattern also rules out a second line, such as an ED25519 key.
    assert.match(await curlProfile(service, "ada"), /^sk-ecdsa.*\n$/);
  });

  await t.test(
    "no private key is in the service's files, on the wire, in a log or unsealed on a device",
    async () => {
      // Both programs must have quit, so that what they write on the way out is searched as well.
      await Promise.all([first, second].map(({ program }) => program.quit()));
      const folders = [serviceFolder, first.program.userDataPath, second.program.userDataPath];
      // latin1 maps each byte to one character, so binary files can be searched for ASCII text
      // without loss.
      const places: [string, string][] = [
        ["the wire", wire.read()],
        ["the console", first.program.output() + second.program.output()],
        ...folders.flatMap(filesIn).map((path): [string, string] => [path, readFileSync(path, "latin1")]),
      ];
      // Two devices went through two set-ups, which makes four batches of three passkeys, and the
      // security key's metadata adds one: 13. A smaller set would mean the search below looks for
      // too little.
      assert.equal(secrets.size, 4 * 3 + 1);
      // Shows that the recording holds readable traffic; in an empty one the absence of keys would
      // mean nothing.
      assert.ok(wire.read().includes("#Keyloom - @ada"));
      // Every OpenSSH key file, the CA's included, has this frame and this start. Its secret is at its end.
      const ends = [...secrets].map((key) => key.replace(/-----.*|\n/g, "").slice(-100));
      for (const [place, text] of places) {
        // Key text is wrapped into lines, and inside JSON the breaks are a backslash and an "n".
        // Both forms are removed, so a 100-character ending can match in one piece.
        const joined = text.replace(/\n|\\n/g, "");
        // Comparing the traces found with an empty list lets a failure carry them, with the place
        // as its message.
        assert.deepEqual(
          ["PRIVATE KEY", "b3BlbnNzaC1rZXktdjE", ...ends].filter((trace) => joined.includes(trace)),
          [],
          place,
        );
      }
    },
  );
});
