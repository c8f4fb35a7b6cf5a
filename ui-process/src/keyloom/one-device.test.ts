/*
 * Drives the whole program against a test cloud and a real sshd, from the Keyloom set-up to logins
 * with its passkeys. In the first test the subtests share one program, one account, one sshd and
 * one `authorized_keys` file, so they must run in order: a later one relies on the name, the
 * default type and the host that earlier ones left behind. Published passkeys reach the server
 * when `authorize` copies a profile into that file, and `logInOnce` then tells which type of key
 * got in. The second test starts afresh and follows one device through a password reset.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { regenerateKeyloomPasskeys, setupKeyloom } from "#shared/actions/keyloom.ts";
import { Group, type GroupFields } from "#shared/records/group.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import { connectionFlow, openHosts, saveRecord, storedRecord } from "#testing/connection-flow.ts";
import { backgroundPid, dispatchAll, storedHosts, untilSaved } from "#testing/forms.ts";
import { editRecord, sshSection } from "#testing/host-forms.ts";
import { closePanel, keepPicture } from "#testing/keychain.ts";
import { curlProfile, runKeyloom, wizard } from "#testing/keyloom.ts";
import {
  closeTerminal,
  followToWebsite,
  keyloomScreen,
  logInOnce,
  press,
  pressInRow,
  submit,
} from "#testing/keyloom-screens.ts";
import { openForwardingScreen, saveRule, startDownloadServer, startRule } from "#testing/port-forwarding.ts";
import { saveHostAt, trustServer } from "#testing/saved-host.ts";
import { openSftpScreen, sftpPanel } from "#testing/sftp-screen.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { startSshd } from "#testing/sshd.ts";
import { followLatestLink, Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

test("a user sets Keyloom up and logs in with it", async (t) => {
  const service = await startTestCloud(t);
  const device = await startDevice(t, service);
  // Both accounts exist before the program does anything: the program logs in as ada below, and
  // eve is there to occupy a username.
  const [idleDevice, eve] = await Promise.all([
    Teammate.signUp(t, service, "ada"),
    Teammate.signUp(t, service, "eve"),
  ]);
  // The name "eve" has to be registered before the first subtest, which types it to see it
  // refused.
  await runKeyloom(t, eve).ask(setupKeyloom, { username: "eve", ...wizard });
  const { program, page } = device;
  await settled(device);
  await device.ask("LOGIN", idleDevice.login);

  const authorizedKeys = join(temporaryFolder(t), "authorized_keys");
  // Overwrites the file, so the server accepts just the list that was fetched last. sshd reads the
  // file at each login attempt, and a new list therefore counts without a restart. Until the first
  // call the file doesn't exist, and no key is accepted.
  const authorize = async (path: string) => writeFileSync(authorizedKeys, await curlProfile(service, path));
  const sshd = await startSshd(t, [`AuthorizedKeysFile ${authorizedKeys}`]);
  await trustServer(page, sshd);
  await saveHostAt(page, "server", sshd.port, {});
  // Read anew at each use, because the subtests change this host through its card and a copy taken
  // earlier would still carry the old mode.
  const storedHost = async () => (await storedHosts(page)).find(({ label }) => label === "server")!;
  // Waits for the store of the window, not for the saved record; follow it with `untilSaved`
  // before reading the host back. The callback runs inside the page and can't see this scope, so
  // both values go in as arguments. A host without an identity or a mode counts as `null`, which
  // is how a removed Keyloom is awaited.
  const untilMode = (mode: string | null, hostLabel = "server") =>
    page.waitForFunction(
      ([wanted, name]) =>
        (storeForUi.store.getState().entities.hosts.find(({ label }) => label === name)?.ssh_config?.identity
          ?.keyloom_mode ?? null) === wanted,
      [mode, hostLabel],
    );
  // A function instead of a constant, since the window first opens during the first subtest and is
  // closed at the end of the third.
  const settingsPage = () => program.window(settingsWindowId);

  // Ends with the set-up left unfinished on purpose: the name "ada" is registered, but "Finish
  // later" is pressed instead of completing the steps. The next subtest picks it up from there.
  await t.test("the credentials card leads to the set-up, where a taken name is refused", async () => {
    await editRecord(page, "server");
    await press(sshSection(page), "Keyloom, Key, Certificate, FIDO2");
    await keepPicture(page, "card-menu");
    await page.getByRole("menuitem", { name: "Keyloom Passkeys for SSH Set up" }).click();
    const settings = await settingsPage();
    await settings.getByText("Keyloom is passkeys for SSH").waitFor();
    await keepPicture(settings, "landing");
    await press(settings, "Set up Keyloom");
    const naming = keyloomScreen(settings, "Choose your Keyloom username");
    await submit(naming, "username", "eve");
    await naming.getByText("This username is taken.").waitFor();
    await keepPicture(settings, "name");
    // The same screen accepts a second name after the refusal, without being reopened.
    await submit(naming, "username", "ada");

    const waiting = keyloomScreen(settings, "Passkeys generation");
    await waiting.getByRole("button", { name: "Waiting" }).waitFor();
    await keepPicture(settings, "waiting");
    await press(waiting, "Finish later");
    await settings.getByRole("heading", { name: "Finish Keyloom setup" }).waitFor();
    await pressInRow(settings, "Open Vellmar to continue", "Log out");
    await settings.getByText("It is recommended to use at least two devices").waitFor();
    await keepPicture(settings, "finish-view");
  });

  await t.test("a failed upload leaves the old passkeys working, and another try ends well", async () => {
    const settings = await settingsPage();
    // The server gets the old list before anything is regenerated and keeps it to the end of this
    // subtest. Both the login with old passkeys and the later offer to integrate depend on that.
    await authorize("ada");
    const before = await curlProfile(service, "ada");
    // Makes the upload fail after new passkeys were requested. If the device had already swapped
    // its own keys by then, the login below would offer keys that the server doesn't know.
    service.answerNext("uploadKeyloomPasskeys", 500);
    await dispatchAll(settings, [regenerateKeyloomPasskeys.request(wizard)]);
    await settings.getByText("Couldn't generate").waitFor();
    await keepPicture(settings, "failed-row");
    // The mode "default" follows whatever type the account has as its default, which is still
    // ED25519 here. The third subtest changes it to RSA, and later logins in this mode expect
    // that.
    const host = await saveHostAt(page, "with old passkeys", sshd.port, {
      username: ownUserName,
      keyloom_mode: "default",
    });
    assert.equal(await logInOnce(page, host, sshd), "ED25519");

    await pressInRow(settings, "Couldn't generate", "Try again");
    // Set after the upload has been tried again, so that this time the final step fails. The
    // failure screen must offer another try that gets through to the ready screen.
    service.answerNext("updateKeyloom", 500);
    await press(settings, "Finish setup");
    await press(keyloomScreen(settings, "Couldn't create Keyloom"), "Try again");
    const ready = keyloomScreen(settings, "Your Keyloom is ready!");
    await ready.getByRole("button", { name: `Go to ${new URL(service.address).host}/keyloom/ada` }).waitFor();
    await keepPicture(settings, "ready");
    await press(ready, "Done");
    // The profile differs from the one saved at the start, which proves that the second attempt
    // published new passkeys.
    assert.notEqual(await curlProfile(service, "ada"), before);

    // The server still has the old list.
    await openHosts(page, host);
    const integrate = connectionFlow(page).getByRole("button", { name: "Integrate" });
    await integrate.waitFor();
    await keepPicture(page, "integrate");
    await followToWebsite(integrate, "@ada");
    await closeTerminal(page);
  });

  await t.test("the page shows and copies each type's passkeys, and changes the default", async () => {
    const settings = await settingsPage();
    await settings.bringToFront();
    const passkeys = settings.getByRole("region", { name: "Passkeys" });
    // The match must be exact: the address ending in "ada" is also the beginning of the one ending
    // in "ada/RSA", so a partial match would find the wrong text.
    const link = (path: string) => settings.getByText(`${service.address}/keyloom/${path}`, { exact: true });
    await press(passkeys, "ED25519");
    await keepPicture(settings, "types");
    await settings.getByRole("menuitem", { name: "ECDSA-SK" }).click();
    // No security key has been added to this account, so the page shows a hint in place of
    // passkeys for this type.
    await passkeys.getByText("Add a FIDO2 key to use ECDSA-SK passkeys").waitFor();
    await keepPicture(settings, "no-security-key");
    await press(passkeys, "ECDSA-SK");
    await settings.getByRole("menuitem", { name: "RSA" }).click();
    await link("ada/RSA").waitFor();
    await keepPicture(settings, "details");
    await press(passkeys, "Copy passkeys");
    const rsa = await curlProfile(service, "ada/RSA");
    // Polls until the clipboard holds some text, because the press can return before the copy has
    // been written.
    const copied = await settings.evaluate(async () => {
      let text = "";
      while (!text) text = await navigator.clipboard.readText();
      return text;
    });
    // The fetched profile ends with a line break that the copied text lacks, hence the one added
    // here.
    assert.equal(`${copied}\n`, rsa);
    // From here on the short address "ada" serves the RSA list. The last subtest relies on it: a
    // host in the mode "default" then logs in with RSA.
    await settings.getByLabel("Make this passkey type the default").click();
    await link("ada").waitFor();
    assert.equal(await curlProfile(service, "ada"), rsa);
    await settings.close();
  });

  await t.test("a host that is set to Keyloom in its card connects with each type", async () => {
    const row = sshSection(page).getByRole("group", { name: "Keyloom" });
    const name = sshSection(page).getByLabel("Username", { exact: true });
    await page.bringToFront();
    await name.fill("ad");
    await keepPicture(page, "card-autocomplete");
    await page.getByRole("option", { name: "Keyloom @ada" }).click();
    await untilMode("default");
    // Choosing the suggestion replaces the typed "ad": the field is emptied, and the Keyloom name
    // appears as a mere placeholder.
    assert.deepEqual([await name.inputValue(), await name.getAttribute("placeholder")], ["", "ada"]);
    await keepPicture(page, "card-row");
    // The placeholder would stand for "ada", which is not the account that the test server logs in
    // to, so the real user name is filled in.
    await name.fill(ownUserName);
    for (const type of ["ED25519", "ECDSA", "RSA"]) {
      await row.hover();
      await press(row, "Choose passkey type");
      // Without a security key this type is listed but can't be chosen, which is why the loop
      // leaves it out.
      await page.getByRole("menuitem", { name: "ECDSA-SK", disabled: true }).waitFor();
      if (type === "RSA") await keepPicture(page, "card-types");
      await page.getByRole("menuitem", { name: type, exact: true }).click();
      await untilMode(type);
      // The new mode has to be saved before `storedHost` reads the record, or the login would run
      // with the type of the round before.
      await untilSaved(page);
      // Authorizes the list of this one type. A login with a key of another type would be turned
      // down, so the round tests the choice and not just a working connection. After the last
      // round the server holds the RSA list and the host is set to RSA.
      await authorize(`ada/${type}`);
      assert.equal(await logInOnce(page, await storedHost(), sshd), type);
    }
    await closePanel(page);
  });

  await t.test("a host inherits Keyloom from its group, and may choose a type of its own", async () => {
    // RSA fits the list that the preceding subtest left on the server, so the inherited login
    // needs no `authorize`.
    const identity = { is_visible: false, username: ownUserName, keyloom_mode: "RSA" };
    const group = await saveRecord<GroupFields>(
      page,
      "SAVE_GROUP",
      new Group({ label: "fleet", ssh_config: { port: sshd.port, identity } }),
    );
    // The empty `ssh_config` makes the member take its port, user name and mode from the group. A
    // successful login therefore shows that they are inherited.
    const member = new Host({ label: "member", address: "127.0.0.1", group, ssh_config: {} });
    const saved = await saveRecord<HostFields>(page, "SAVE_HOST", { host: member });
    assert.equal(await logInOnce(page, await storedRecord(page, "hosts", saved), sshd), "RSA");

    await editRecord(page, "member");
    const row = sshSection(page).getByRole("group", { name: "Keyloom" });
    await row.hover();
    await keepPicture(page, "card-inherited");
    await press(row, "Choose passkey type");
    // Gives the member a mode of its own, ECDSA, over the group's RSA. Removing it below has to
    // bring the group's mode back rather than leave the host without Keyloom.
    await page.getByRole("menuitem", { name: "ECDSA", exact: true }).click();
    await untilMode("ECDSA", "member");
    await row.hover();
    await press(row, "Remove Keyloom");
    await untilMode(null, "member");
    await untilSaved(page);
    // The member's own mode is gone, yet the row stays because the group still supplies one.
    await row.waitFor();
    // Inherited again, it can only be removed from the group.
    await row.getByRole("button", { name: "Remove Keyloom" }).waitFor({ state: "detached" });
    await closePanel(page);
  });

  await t.test(
    "a background that dies between upload and store asks for a set-up when it starts again",
    async () => {
      // Sends the two requests one by one and skips the step that would store the passkeys on the
      // device. The service now has passkeys that the device hasn't kept.
      const { data } = await device.ask<{ data: unknown }>("GENERATE_KEYLOOM_PASSKEYS", wizard);
      await device.ask("UPLOAD_KEYLOOM_PASSKEYS", { data: { deviceBoundPasskeys: data }, ...wizard });
      // SIGKILL can't be handled, so the background process gets no chance to tidy up or store
      // anything on its way out.
      process.kill(backgroundPid(program), "SIGKILL");
      const next = keyloomScreen(page, "Passkeys generation").getByRole("button", { name: "Continue" });
      // Matches the button only while it has the focus, so the press also proves that the dialog
      // can be confirmed from the keyboard at once.
      await next.and(page.locator(":focus")).press("Enter");
      await press(keyloomScreen(page, "This device has been added to your Keyloom"), "Done");
      // The set-up has put new passkeys in place, so the server needs the current list. The next
      // subtest can't fetch it any more once the service is closed.
      await authorize("ada");
    },
  );

  await t.test(
    "after a restart without the service, terminal, SFTP and forwards get through a jump host",
    async (t) => {
      // The jump host is still set to RSA from the loop above, while the host behind it uses the
      // default, by now RSA as well. Both hops end at the same sshd, so one authorized list lets
      // both through.
      const jump = await storedHost();
      const ssh_config = {
        port: sshd.port,
        identity: { is_visible: false, username: ownUserName, keyloom_mode: "default" },
        host_chain: { hosts_chain: [jump] },
      };
      const behind = new Host({ label: "behind", address: "127.0.0.1", ssh_config });
      const host = await storedRecord(
        page,
        "hosts",
        await saveRecord<HostFields>(page, "SAVE_HOST", { host: behind }),
      );
      const web = await startDownloadServer(t, 1);
      const rule = await saveRule(page, "web", host, { remote_port: web.port });
      // The program quits before the service closes, and the next start finds no service. With the
      // same user data folder, the passkeys and hosts must come from what the device stored.
      await program.quit();
      await service.close();

      const restarted = await startDevice(t, service, { userDataPath: program.userDataPath });
      const window = restarted.page;
      await settled(restarted);
      assert.equal(await logInOnce(window, host, sshd), "RSA");
      await openForwardingScreen(window);
      await startRule(window, "web");
      // The answer has to travel through the jump host and the host behind it, which shows that
      // forwards find the passkeys too, and not just terminals.
      assert.ok(await web.throughPort(rule.port));
      await openSftpScreen(window);
      await sftpPanel(window, "right").choose("behind");
      await sftpPanel(window, "right").untilIdle();

      // Starting the program again with this link brings up the settings window, which must still
      // show the public address although the service is gone.
      await restarted.program.startAgain(["vellmar://app/keyloom"]);
      const settings = await restarted.program.window(settingsWindowId);
      await settings
        .getByRole("region", { name: "Public profile" })
        .getByText(`${service.address}/keyloom/ada`)
        .waitFor();
    },
  );
});

test("after a reset, the page offers a new Keyloom, which takes over the passkeys", async (t) => {
  const service = await startTestCloud(t);
  const device = await startDevice(t, service);
  await settled(device);
  const account = { email: "ada@example.com", password: "correct horse" };
  await device.ask("EMAIL_SIGN_UP", account);
  await device.ask("SETUP_KEYLOOM", { username: "ada", ...wizard });
  await device.ask("REGENERATE_KEYLOOM_PASSKEYS", wizard);
  await device.ask("MARK_KEYLOOM_SETUP_AS_COMPLETED", wizard);
  // Kept from before the reset, to be compared with what the new Keyloom publishes.
  const before = await curlProfile(service, "ada");
  await device.ask("RESET_PASSWORD", account.email);
  await followLatestLink(service, account.email);
  // Signing up with the same address works again after the reset, and leaves an account without a
  // Keyloom while the device still has its passkeys.
  await device.ask("EMAIL_SIGN_UP", account);

  await device.program.startAgain(["vellmar://app/keyloom"]);
  const settings = await device.program.window(settingsWindowId);
  await press(settings, "Set up Keyloom");
  await submit(keyloomScreen(settings, "Choose your Keyloom username"), "username", "lovelace");
  await press(keyloomScreen(settings, "Passkeys generation"), "Continue");
  await press(keyloomScreen(settings, "Your Keyloom is ready!"), "Done");
  await settings.getByText(`${service.address}/keyloom/lovelace`, { exact: true }).waitFor();
  assert.equal(await curlProfile(service, "lovelace"), before.replaceAll("@ada", "@lovelace"));
});
