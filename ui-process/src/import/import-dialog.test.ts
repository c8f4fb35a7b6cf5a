/*
 * Drives the import dialog in a running program, from choosing a source to logging in with
 * imported hosts. The subtests share one program, home folder and user data, and their order
 * matters: the missing SSH folder is tested before that folder is written, the saved template is
 * used again by the next subtest, and killing the background process comes near the end. The last
 * one searches what the program has written for the password planted by earlier imports.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, truncateSync, writeFileSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import type { Locator } from "playwright-core";
import { CSV_COLUMNS } from "#shared/import/csv-template.ts";
import { dropFile } from "#testing/drop-file.ts";
import { backgroundPid, storedHosts } from "#testing/forms.ts";
import { freePort } from "#testing/free-port.ts";
import { showHosts } from "#testing/hosts-screen.ts";
import { importDialog, importFace, pressInFace, startImportFrom } from "#testing/import-dialog.ts";
import {
  bookmark,
  encryptForMobaXterm,
  encryptForSecureCrt,
  registryExport,
  secureCrtExport,
  writeFiles,
} from "#testing/import-files.ts";
import { keepPicture, storedKeys } from "#testing/keychain.ts";
import { card } from "#testing/lists.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { openForwardingScreen, startDownloadServer, startRule } from "#testing/port-forwarding.ts";
import { startProgram } from "#testing/program.ts";
import { makeSshKey, makeTestUser, startSshd } from "#testing/sshd.ts";
import { tabOf } from "#testing/tab-bar.ts";
import { readAllFiles, temporaryFolder } from "#testing/temporary-folder.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";

const PASSWORD = "planted-host-password";
const SELECTION = "Import selection";
const { username } = userInfo();

test("the import dialog", async (t) => {
  const home = temporaryFolder(t);
  const authorizedKeys = join(temporaryFolder(t), "authorized");
  // Both servers read the same key file, which lies outside the home folder. A subtest decides
  // which keys may log in by overwriting it.
  const sshdConfig = [`AuthorizedKeysFile ${authorizedKeys}`];
  const [jumpServer, server] = [await startSshd(t, sshdConfig), await startSshd(t, sshdConfig)];
  // With HOME set to a temporary folder, "~/.ssh" means the files written here and not those of
  // the person running the tests.
  const program = await startProgram(t, { env: { HOME: home } });
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await showHosts(page);

  const dropArea = (face: string) => importFace(page, face).getByRole("button").first();
  // The face is a parameter because, after a refused file, the next one is dropped on the
  // "Unusable import file" face.
  async function drop(name: string, content: string | Uint8Array, face = "Import file") {
    writeFiles(home, { [name]: content });
    await dropFile(dropArea(face), join(home, name));
  }
  const untilRefused = (text: string) => importFace(page, "Unusable import file").getByText(text).waitFor();
  const tick = (name: string | RegExp): Locator =>
    importFace(page, SELECTION).getByRole("checkbox", { name });
  // Imports the current selection, then waits for the dialog to go and for a notice with exactly
  // this text. Clearing the notices afterwards matters because several subtests expect "Imported 1
  // host.", and an old notice could satisfy a later wait.
  async function importAndSee(notice: string) {
    await pressInFace(page, SELECTION, "Import");
    await importDialog(page).waitFor({ state: "detached" });
    const snack = page.getByRole("status").filter({ hasText: notice });
    await snack.getByText(notice, { exact: true }).waitFor();
    await keepPicture(page, "import-notice");
    await page.evaluate(() => {
      const { dispatch, getState } = storeForUi.store;
      for (const { id } of getState().snacks)
        dispatch({ type: "@SNACK/REMOVE_SNACK_NOTIFICATION", payload: id });
    });
    await snack.waitFor({ state: "detached" });
  }
  const storedHost = async (name: string) => (await storedHosts(page)).find(({ label }) => label === name)!;
  async function logInTo(label: string) {
    await card(page, label).dblclick();
    await tabOf(page, label).waitFor();
    await untilConnected(page);
    // SSH_CONNECTION lists the client's address and port, then the server's address and port. The
    // fourth field therefore tells which server the shell runs on, even when the connection went
    // through the jump server.
    assert.equal(await runInTerminal(page, "echo $SSH_CONNECTION | cut -d' ' -f4"), String(server.port));
    await showHosts(page);
  }

  await t.test("a missing SSH folder is named", async () => {
    await startImportFrom(page, "~/.ssh");
    await untilRefused("There is no ~/.ssh folder on this computer.");
    await pressInFace(page, "Unusable import file", "Back");
    await keepPicture(page, "import-start");
    await pressInFace(page, "Import sources", "Later");
    await importDialog(page).waitFor({ state: "detached" });
  });

  await t.test("a host of the SSH folder connects through its jump host without a question", async () => {
    // The host "inner" names the first key, "Host *" names the second, and no host names the
    // third, which is still expected among the imported keys. The two that are named may log in.
    const [own, general, loose] = [
      makeSshKey(t, "ed25519"),
      makeSshKey(t, "ecdsa"),
      makeSshKey(t, "ed25519"),
    ];
    writeFileSync(authorizedKeys, `${own.publicKey}\n${general.publicKey}\n`);
    // Match exec and ProxyCommand would both create this file if they were run. Its absence at the
    // end shows that neither the import nor the connection executed commands from the config.
    const marker = join(home, "has-run");
    const [rulePort, download] = [await freePort(), await startDownloadServer(t, 1)];
    writeFiles(join(home, ".ssh"), {
      config: `Include more/*
        Match exec "touch ${marker}"
          User nobody
        Host inner
          HostName 127.0.0.1
          Port ${server.port}
          IdentityFile ~/.ssh/own
          ProxyJump ${username}@127.0.0.1:${jumpServer.port}
          LocalForward ${rulePort} 127.0.0.1:${download.port}
          LocalForward /tmp/socket db:5432
        Host other
          IdentityFile %d/.ssh/own
          ProxyCommand touch ${marker}
        Host *
          User ${username}
          IdentityFile ~/.ssh/general`,
      own: own.privateKey,
      "own.pub": own.publicKey,
      general: general.privateKey,
      loose: loose.privateKey,
      "lonely.pub": loose.publicKey,
      known_hosts: [
        `[127.0.0.1]:${server.port} ${server.hostKey}`,
        `[127.0.0.1]:${jumpServer.port} ${jumpServer.hostKey}`,
        `|1|c2FsdA==|aGFzaA== ${server.hostKey}`,
        `@revoked old.example ${loose.publicKey}`,
        `2001:db8::7 ${server.hostKey}`,
      ].join("\n"),
    });
    // Opening a named pipe for reading normally blocks until something writes to it, so an import
    // that treated it as a plain file would hang here.
    execFileSync("mkfifo", [join(home, ".ssh/pipe")]);
    // Taken before the import and compared at the end, to show that the folder is left unchanged.
    const before = readAllFiles(join(home, ".ssh"));

    await startImportFrom(page, "~/.ssh");
    await pressInFace(page, SELECTION, "Hosts");
    await tick(`inner:${server.port}`).waitFor();
    await keepPicture(page, "import-selection");
    // What is left out can be traced to the files above: the forward that listens on a socket
    // path, the Include line, the ProxyCommand and the hashed entry. The other four of the five
    // known_hosts lines are imported.
    await importAndSee(
      "Imported 6 hosts, 3 keys, 1 port forwarding rule and 4 known hosts. " +
        "Left out: 1 port forwarding rule, 1 Include line, 1 proxy command and 1 hashed known host.",
    );
    const keys = (await storedKeys(page)).map(({ label, public_key }) => [label, public_key]);
    // A public key is stored only for "own", which has a .pub file of the same name. "general" has
    // none, and the one for "loose" is called lonely.pub, so both get an empty string.
    assert.deepEqual(keys.sort(), [
      ["general", ""],
      ["loose", ""],
      ["own", own.publicKey],
    ]);
    await logInTo("inner");
    // The port check in logInTo would also pass for a direct connection; this log line shows that
    // the jump server was really used.
    await jumpServer.logs((line) => line.startsWith("Accepted publickey"));
    await openForwardingScreen(page);
    await startRule(page, `Local:${rulePort} → inner → 127.0.0.1:${download.port}`);
    assert.ok(await download.throughPort(rulePort));
    await showHosts(page);
    assert.equal(existsSync(marker), false);
    assert.equal(readAllFiles(join(home, ".ssh")), before);
  });

  await t.test("after files that cannot be used, a PuTTY session logs in with its own key", async () => {
    const keyFile = join(home, "key.ppk");
    // Reading the new passphrase from /dev/null leaves it empty, so the key can be used without a
    // question.
    execFileSync("puttygen", ["-q", "-t", "ed25519", "-o", keyFile, "--new-passphrase", "/dev/null"]);
    // Replaces the keys of the previous subtest, so the login below has to use the key that was
    // just imported.
    writeFileSync(authorizedKeys, execFileSync("puttygen", ["-L", keyFile]));
    await startImportFrom(page, "PuTTY");
    await keepPicture(page, "import-file");
    await drop("empty.reg", "");
    await untilRefused("empty.reg");
    await drop("binary.reg", Uint8Array.of(1, 0, 200, 0, 0), "Unusable import file");
    await untilRefused("binary.reg");
    await keepPicture(page, "import-bad-file");

    const session = { HostName: "127.0.0.1", Protocol: "ssh", PortNumber: server.port, UserName: username };
    const sessions = registryExport({
      "From%20PuTTY": { ...session, PublicKeyFile: keyFile },
      Keyless: { ...session, PublicKeyFile: "C:\\gone.ppk" },
    });
    writeFiles(home, { "huge.reg": sessions });
    // Lengthens the file with zero bytes to 51 × 1,048,576 = 53,477,376 bytes, so it begins like
    // the good export but is far larger.
    truncateSync(join(home, "huge.reg"), 51 * 2 ** 20);
    // Calls dropFile directly, because the drop helper would write the file again at its short
    // length.
    await dropFile(dropArea("Unusable import file"), join(home, "huge.reg"));
    await untilRefused("huge.reg");
    await drop("good.reg", sessions, "Unusable import file");
    // The session with the missing key file still becomes a host; its key alone is left out. The
    // "%20" in the other session's name is read as a space, as the label in the login below shows.
    await importAndSee("Imported 2 hosts and 1 key. Left out: 1 key that could not be read.");
    await logInTo("From PuTTY");
  });

  const prompt = importFace(page, "Encrypted import");
  // Pressing Enter tests the submission of the form rather than a click on Decrypt.
  async function tryPassphrase(passphrase: string) {
    await prompt.getByLabel("Passphrase").fill(passphrase);
    await prompt.getByLabel("Passphrase").press("Enter");
  }

  await t.test("a wrong passphrase can be skipped, and the hosts of an unticked group move up", async () => {
    const session = (Hostname: string) => ({
      Hostname,
      "Password V2": encryptForSecureCrt(PASSWORD, "right"),
    });
    const Sessions = { Outer: { Middle: { moved: session("a.example"), unwanted: session("b.example") } } };
    await startImportFrom(page, "SecureCRT");
    await drop("sessions.xml", secureCrtExport({ Sessions }));
    await tryPassphrase("wrong");
    const complaint = prompt.getByText("Passphrase you entered is invalid.");
    await complaint.waitFor();
    await keepPicture(page, "import-passphrase");
    // A single typed character must be enough to take the complaint away.
    await prompt.getByLabel("Passphrase").press("x");
    await complaint.waitFor({ state: "hidden" });
    await pressInFace(page, "Encrypted import", "Skip");

    // Everything starts ticked, so one click on each heading clears its list. With nothing
    // selected, Import has to be disabled.
    await tick("All Groups").click();
    await tick("All Hosts").click();
    await importFace(page, SELECTION).getByRole("button", { name: "Import", disabled: true }).waitFor();
    const filter = importFace(page, SELECTION).getByPlaceholder("Filter");
    // The capitals show that the filter ignores case. "Outer" is ticked under this filter and must
    // stay ticked when the next one hides it.
    await filter.fill("OUT");
    await tick("Outer").check();
    await filter.fill("a.exam");
    await tick("moved").check();
    assert.equal(await importFace(page, SELECTION).getByRole("checkbox").count(), 1);
    await importAndSee("Imported 1 host and 1 group. Left out: 1 encrypted password.");
    const { group, ssh_config } = await storedHost("moved");
    // "Middle" stayed unticked, so the host moves from there up to "Outer", which has no parent.
    // The identity is null because the password could not be decrypted.
    assert.deepEqual([group?.label, group?.parent_group, ssh_config?.identity], ["Outer", null, null]);
  });

  await t.test("a file that is encrypted as a whole needs its passphrase", async () => {
    // The password is encrypted on its own and then again with the whole text. Both use the
    // passphrase "right", so entering it once opens both layers.
    const text = `[Bookmarks]\nsealed=${bookmark(109, { 1: "c.example", 2: "22", 3: "ann" })}\n
[Passwords]\nann@c.example=${encryptForMobaXterm(PASSWORD, "right")}`;
    await startImportFrom(page, "MobaXterm");
    await drop("sealed.mobaconf", encryptForMobaXterm(text, "right"));
    // Without the passphrase nothing of this file can be read, so skipping leads back to the drop
    // area and not to the selection, and the file is dropped a second time.
    await pressInFace(page, "Encrypted import", "Skip");
    await drop("sealed.mobaconf", encryptForMobaXterm(text, "right"));
    await tryPassphrase("right");
    await importAndSee("Imported 1 host.");
    assert.equal((await storedHost("sealed")).ssh_config?.identity?.password, PASSWORD);
  });

  await t.test("a host of a table logs in with its password", needsRoot("to make a user"), async (t) => {
    const { name, password } = makeTestUser(t);
    await startImportFrom(page, "CSV");
    await pressInFace(page, "Import template", "Skip download");
    // The row gives a user name and password but no key, so the login below depends on the
    // password having been imported.
    await drop("table.csv", `${CSV_COLUMNS}\n,From CSV,,127.0.0.1,ssh,${server.port},${name},${password}`);
    await importAndSee("Imported 1 host.");
    await logInTo("From CSV");
  });

  await t.test("the template that the dialog saves can be imported", async () => {
    await startImportFrom(page, "CSV");
    await keepPicture(page, "import-template");
    await pressInFace(page, "Import template", "Download");
    const saving = page.getByRole("dialog", { name: "Select the File Path to save" });
    await saving.locator('input[value="vellmar_import.csv"]').fill(join(home, "vellmar_import.csv"));
    await saving.getByRole("button", { name: "Save" }).click();
    // The wizard reaches this face after the template has been saved without an error, so finding
    // the drop area also means that the file can be read below.
    await dropArea("Import file").click();
    assert.match(readFileSync(join(home, "vellmar_import.csv"), "utf8"), /^Groups,Label,/);
    await page
      .getByRole("dialog", { name: "Select a file to import" })
      .getByText("vellmar_import.csv")
      .dblclick();
    await importAndSee("Imported 2 hosts and 2 groups.");
    assert.deepEqual((await storedHost("Web server")).tags.sort(), ["eu", "web"]);
  });

  await t.test("a save that breaks off says so, and cannot be repeated", async () => {
    await startImportFrom(page, "CSV");
    await pressInFace(page, "Import template", "Skip download");
    await dropFile(dropArea("Import file"), join(home, "vellmar_import.csv"));
    await importFace(page, SELECTION).waitFor();
    const background = backgroundPid(program);
    // A stopped process cannot answer, which holds the dialog at "Saving entities" until it has
    // been seen. SIGKILL also ends a stopped process, and the finally block makes sure that it is
    // not left hanging if a wait fails.
    process.kill(background, "SIGSTOP");
    try {
      await pressInFace(page, SELECTION, "Import");
      await importDialog(page).getByText("Saving entities").waitFor();
    } finally {
      process.kill(background, "SIGKILL");
    }
    const failure = importFace(page, "Import failure");
    await failure.getByText("Some of your data may have been saved.").waitFor();
    await keepPicture(page, "import-failure");
    assert.deepEqual(await failure.getByRole("button").allInnerTexts(), ["Close"]);
  });

  await t.test("no password stands in the clear in a log or a file", async () => {
    // Quitting first brings whatever is written during shutdown into the search. The password was
    // encrypted in both files that contained it, so finding its plain text here would mean that
    // the program had written it out decrypted.
    await program.quit();
    assert.equal((program.output() + readAllFiles(program.userDataPath)).includes(PASSWORD), false);
  });
});
