/*
 * Drives the running program through its Keychain screen with Playwright and checks the resulting
 * keys with `ssh-keygen` and with logins on a key server. The subtests share one program, one page
 * and one server and must run in order: the removal, for example, expects the "RSA" and "locked"
 * keys that the import left behind. `logins` is a running total for the whole test, so each
 * connection has to raise it by one before the server is asked to wait for it. The last subtest
 * quits the program, so nothing that needs the page can come after it.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { cpSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import type { SshKeyFields } from "#shared/records/ssh-key.ts";
import { answer, connectionFlow, openHosts } from "#testing/connection-flow.ts";
import { dropFile } from "#testing/drop-file.ts";
import { holdAutosave } from "#testing/forms.ts";
import {
  chooseInCardMenu,
  chooseNew,
  closePanel,
  keepPicture,
  openKeychain,
  shownButton,
  shownField,
  shownText,
  startKeyServer,
  startOnKeychain,
  storedKey,
  storedKeys,
  toolbarButton,
} from "#testing/keychain.ts";
import { card } from "#testing/lists.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { readAllFiles, temporaryFolder } from "#testing/temporary-folder.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";

/**
 * Passphrases of generated keys are this text plus a cipher name, so the log search at the end
 * finds those as well by looking for this text alone.
 */
const PASSPHRASE = "violet harbour";
/** By keyboard, which needs no aiming while the fields above it still grow. */
const pick = (page: Page, name: string) => page.getByRole("radio", { name, exact: true }).press("Space");

test("keys in the Keychain", async (t) => {
  // Becomes the program's home, so that the import dialog lists the `.ssh` folder which `byDialog`
  // places here.
  const home = temporaryFolder(t);
  const authority = makeSshKey(t, "ed25519");
  const { program, page } = await startOnKeychain(t, { env: { HOME: home } });
  // Public key is the one login method, so a connection proves that the key itself worked. The
  // trusted authority lets in the certified key, which this test does not authorize by itself.
  const server = await startKeyServer(t, page, [
    `TrustedUserCAKeys ${authority.file}.pub`,
    "AuthenticationMethods publickey",
  ]);
  let logins = 0;
  // Connects to a new host with the given key and comes back to the Keychain, where the next step
  // starts. Pass `passphrase` only when the program has to ask for it; without it, the connection
  // must succeed with no question answered.
  const logsIn = async (ssh_key: SshKeyFields, passphrase?: string) => {
    await openHosts(page, await server.saveHost(ssh_key.label, { ssh_key }));
    if (passphrase) await answer(page, "Please enter passphrase for key", passphrase);
    await server.untilKeyLogins(++logins);
    await untilConnected(page);
    await openKeychain(page);
  };

  // The host is saved without a key, so the connection stops and offers "Add key". Escape must
  // leave that offer in place, because the same button is pressed again.
  await t.test("a connection takes a pasted key, which is stored once", async () => {
    await keepPicture(page, "empty");
    const { privateKey, publicKey } = makeSshKey(t, "ed25519");
    server.authorize(publicKey);
    await openHosts(page, await server.saveHost("waiting", {}));
    const addKey = connectionFlow(page).getByRole("button", { name: "Add key" });
    await addKey.click();
    await shownField(page, "Private key").press("Escape");
    await shownField(page, "Private key").waitFor({ state: "detached" });
    // Three quick presses must open one form and store one key.
    await addKey.dblclick();
    await addKey.press("Enter");
    await shownField(page, "Private key").fill(privateKey);
    await keepPicture(page, "add-key");
    await shownButton(page, "Save").click();
    await server.untilKeyLogins(++logins);
    // No label was typed, so the key's type became its label. Comparing the whole list also shows
    // that no second copy was stored.
    assert.deepEqual(
      (await storedKeys(page)).map(({ label }) => label),
      ["Type ED25519"],
    );
    await untilConnected(page);
    await openKeychain(page);
  });

  await t.test("generated keys open with ssh-keygen and log in", async () => {
    // The second ED25519 key expects " (1)" because its plain label is already taken.
    // `isForgotten` marks a key that is encrypted but whose passphrase is not saved. The ML-DSA
    // case has no `bits`, which ends its checks after the public key's prefix.
    const cases = [
      { choices: ["ED25519"], label: "ED25519", bits: 256 },
      { choices: ["ED25519"], label: "ED25519 (1)", bits: 256, cipher: "AES-256", isForgotten: true },
      { choices: ["ECDSA", "384"], label: "ECDSA", bits: 384, cipher: "3DES" },
      { choices: ["RSA", "2048"], label: "RSA", bits: 2048, cipher: "AES-128" },
      { choices: ["ML-DSA", "44"], label: "MLDSA" },
    ];
    const cipherNames: Record<string, string> = {
      "AES-256": "aes256-ctr",
      "AES-128": "aes128-ctr",
      "3DES": "3des-cbc",
    };
    for (const { choices, label, bits, cipher, isForgotten } of cases) {
      // With a cipher this gives, for example, "violet harbour AES-256"; without one it stays
      // empty and the key is not encrypted.
      const passphrase = cipher ? `${PASSPHRASE} ${cipher}` : "";
      await chooseNew(page, "Generate key");
      for (const choice of choices) await pick(page, choice);
      await shownField(page, "Passphrase").fill(passphrase);
      if (cipher) await pick(page, cipher);
      if (isForgotten) {
        await keepPicture(page, "generate");
        await page.getByText("Save passphrase").click();
        // 15 and 10001 lie just outside the accepted range of 16 to 10000, and each must block the
        // button.
        for (const [rounds, text] of [
          ["15", "16 is the minimal value"],
          ["10001", "10000 is the maximal value"],
        ] as const) {
          await shownField(page, "Rounds").fill(rounds);
          await shownText(page, text).waitFor();
          assert.ok(await shownButton(page, "Generate & save").isDisabled());
        }
        // The lowest accepted number with a stray letter, which must not stop the key from being
        // generated.
        await shownField(page, "Rounds").fill("16x");
      }
      await shownButton(page, "Generate & save").click();
      const key = await storedKey(page, label);
      await shownText(page, "Edit Key").waitFor();
      if (label === "RSA") await keepPicture(page, "key");
      await closePanel(page);
      assert.equal(key.passphrase, isForgotten ? "" : passphrase);
      // Searches the whole serialized state, since the passphrase could linger outside the key's
      // own record.
      if (isForgotten)
        assert.ok(
          !JSON.stringify(await page.evaluate(() => storeForUi.store.getState())).includes(passphrase),
        );
      if (!bits) {
        assert.match(key.public_key, /^ssh-mldsa-44 /);
        continue;
      }
      const file = join(temporaryFolder(t), "key");
      // `ssh-keygen` refuses a private key file that other users can read, hence the mode.
      writeFileSync(file, key.private_key, { mode: 0o600 });
      // `-y` derives the public key from the private one, so a match proves both that the
      // passphrase opens the file and that the two halves belong together. The `-l` line below
      // begins with the key's size, such as "384 ".
      assert.equal(
        String(execFileSync("ssh-keygen", ["-y", "-P", passphrase, "-f", file])).trim(),
        key.public_key,
      );
      assert.match(String(execFileSync("ssh-keygen", ["-l", "-f", file])), new RegExp(`^${bits} `));
      // An OpenSSH private key names its cipher near the start of its base64 body, which begins on
      // the second line. 68 characters decode to 51 whole bytes, enough to hold the name; an
      // unencrypted key says "none".
      assert.ok(
        atob(key.private_key.split("\n")[1]!.slice(0, 68)).includes(cipher ? cipherNames[cipher]! : "none"),
      );
      server.authorize(key.public_key);
      // Where the passphrase was saved, none is passed, so the login also shows that the stored
      // one is used.
      await logsIn(key, isForgotten ? passphrase : undefined);
    }
  });

  await t.test("key files are imported by dialog and by drop; other files leave the form alone", async () => {
    // A locator is resolved at each use, so this one serves every panel opened below.
    const dropArea = shownButton(page, "Drag and drop a private key file to import");
    // The old `.ssh` folder goes first, so that the dialog offers only the files made along with
    // this key.
    const byDialog = async (file: string) => {
      rmSync(join(home, ".ssh"), { recursive: true, force: true });
      cpSync(dirname(file), join(home, ".ssh"), { recursive: true });
      await dropArea.click();
      await page.getByRole("dialog").getByText(basename(file), { exact: true }).dblclick();
    };
    const byDrop = (file: string) => dropFile(dropArea, file);
    const certified = makeSshKey(t, "ed25519");
    // Signs the public key for the user name that logs in, and writes the certificate beside the
    // key file. Importing the private key must pick it up from there, as the type expected further
    // down shows.
    execFileSync("ssh-keygen", [
      "-q",
      "-s",
      authority.file,
      "-I",
      "test",
      "-n",
      ownUserName,
      `${certified.file}.pub`,
    ]);
    const picture = join(temporaryFolder(t), "picture.png");
    await page.screenshot({ path: picture });

    await toolbarButton(page, "New key").click();
    await shownField(page, "Label").fill("typed");
    await keepPicture(page, "new-key");
    // A picture and a public key are both refused as private keys. The label typed before must
    // survive each failure, and the key field must stay empty.
    for (const [bring, file] of [
      [byDrop, picture],
      [byDialog, `${certified.file}.pub`],
    ] as const) {
      await bring(file);
      await page.getByText("Import key failed").waitFor();
      await page.keyboard.press("Escape");
      assert.deepEqual(
        [await shownField(page, "Label").inputValue(), await shownField(page, "Private key").inputValue()],
        ["typed", ""],
      );
    }
    // Else a slow machine would store this as a key.
    const timers = await holdAutosave(page);
    await shownField(page, "Private key").fill("no key");
    await shownText(page, "Incorrect format").waitFor();
    // Emptied while the timers are still held: a form without a private key is not valid for
    // saving, so releasing them stores nothing.
    await shownField(page, "Private key").fill("");
    await shownField(page, "Label").fill("");
    await closePanel(page);
    await timers.evaluate(({ release }) => release());

    // Covers an RSA key in PEM format without a label, which is then expected under "key", an
    // encrypted key, and a key with a certificate.
    const cases = [
      { label: "", bring: byDrop, made: makeSshKey(t, "rsa", "-b", "2048", "-m", "PEM"), type: "Type RSA" },
      {
        label: "locked",
        bring: byDialog,
        made: makeSshKey(t, "ecdsa", "-N", PASSPHRASE),
        type: "Type ECDSA",
      },
      { label: "certified", bring: byDrop, made: certified, type: "Type ED25519 SSH Certificate" },
    ];
    for (const { label, bring, made, type } of cases) {
      await toolbarButton(page, "New key").click();
      await shownField(page, "Label").fill(label);
      await bring(made.file);
      const key = await storedKey(page, label || "key");
      // Until then a click would close the panel of the new key, and this one would still open.
      await shownText(page, "Edit Key").waitFor();
      assert.deepEqual([key.private_key, key.public_key], [made.privateKey.trim(), made.publicKey]);
      await card(page, key.label).getByText(type, { exact: true }).waitFor();
      // The passphrase field depends on whether the private key is encrypted, so only "locked"
      // shows it.
      assert.equal(await shownField(page, "Passphrase").count(), label === "locked" ? 1 : 0);
      await closePanel(page);
    }
    await logsIn(await storedKey(page, "certified"));
  });

  // Escape declines the first removal and the button confirms the second. The card of "RSA" has to
  // vanish before "locked" is looked for, so that the list is checked after a removal has taken
  // effect.
  await t.test("a removal names what goes, and waits for a yes", async () => {
    await chooseInCardMenu(page, "locked", "Remove");
    await page.getByRole("dialog").getByText("locked").waitFor();
    await keepPicture(page, "remove");
    await page.keyboard.press("Escape");
    await chooseInCardMenu(page, "RSA", "Remove");
    await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
    await card(page, "RSA").waitFor({ state: "detached" });
    await card(page, "locked").waitFor();
  });

  await t.test("no secret has reached a log", async () => {
    // Read before the program quits, as the keys come from the page. The fourth line from the end
    // lies in the key's body whether or not the text ends with a line break, and a single line is
    // found even where line breaks were escaped.
    const secrets = [
      PASSPHRASE,
      ...(await storedKeys(page)).map(({ private_key }) => private_key.split("\n").at(-4)!),
    ];
    await program.quit();
    // Covers the program's output and all files in its data folder, so a key stored there in plain
    // text would fail the test too.
    const written = program.output() + readAllFiles(program.userDataPath);
    assert.deepEqual(
      secrets.filter((secret) => written.includes(secret)),
      [],
    );
  });
});
