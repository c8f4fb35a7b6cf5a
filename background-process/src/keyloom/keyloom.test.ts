/*
 * Runs the Keyloom requests end to end in Node's test runner, with the devices of a user against a
 * cloud that each top-level test starts for itself. `start` signs up the user and returns the
 * handles the tests work with; further devices sign in to the same account. Faults come from
 * telling the service how to answer its next call, or from mocking a method of the API or of the
 * platform's key store. The subtests of the first test share one user and run in order, so each
 * begins with what the ones before it have left, and the log-out has to come last.
 */
import assert from "node:assert/strict";
import { execFileSync, spawnSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { takeEvery } from "typed-redux-saga";
import { windowsHello } from "#native/windows-hello/windows-hello.ts";
import {
  emailSignUp,
  login,
  logout,
  securityToken as securityTokenRequest,
} from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import * as requests from "#shared/actions/keyloom.ts";
import { createTeam } from "#shared/actions/team.ts";
import { windowCreated, windowFocused } from "#shared/actions/windows.ts";
import { type KeyloomCombinedData, noKeyloomData } from "#shared/records/keyloom-data.ts";
import { withoutComments } from "#shared/records/passkey-comment.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { keyloomConnectionDataSelector } from "#shared/state/keyloom.ts";
import { currentKeyloomDeviceSelector } from "#shared/state/keyloom-devices.ts";
import {
  syncVaultsKeyloomProfiles,
  vaultKeyloomProfilesSelector,
} from "#shared/state/vault-keyloom-profiles.ts";
import {
  curlProfile,
  loseKeyPair,
  makeEcdsaPublicKey,
  makeSecurityKeyLine,
  runKeyloom,
  setUpKeyloom,
  wizard,
} from "#testing/keyloom.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { startSshd } from "#testing/sshd.ts";
import { followLatestLink, Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { refreshVaults } from "../team/load-vaults.ts";
import type { Enclave } from "./hardware-passkeys.ts";

/**
 * `stored` reads the repository anew at each call, so a test can take a snapshot before a step and
 * compare it afterwards. An `enclave` is passed where a test wants to watch which hardware keys
 * are made and removed.
 */
async function start(t: TestContext, enclave?: Enclave) {
  const service = await startTestCloud(t);
  const ada = runKeyloom(t, await Teammate.signUp(t, service, "ada"), enclave);
  const stored = () => ada.store.keyloomRepository!.getCombinedData();
  return { service, ada, stored, regenerate: () => ada.ask(requests.regenerateKeyloomPasskeys, wizard) };
}

/**
 * Follows the order that the requests need: the certificate is signed for the public key first,
 * the security token is got with the password, and both then go into one upload with the key.
 */
async function addSecurityKey(user: Teammate): Promise<void> {
  const publicKey = await makeSecurityKeyLine();
  const { certificate } = await user.ask(requests.generateKeyloomPasskeyCertificate, { publicKey });
  const securityToken = await user.ask(securityTokenRequest, user.login.password);
  const data = { label: "Blue", publicKey, privateKey: "private file", certificate, securityToken };
  await user.ask(requests.uploadKeyloomFIDO2Passkey, { data });
}

/**
 * Returns the array at once and fills it as actions arrive, so it has to be called before the step
 * that is watched.
 */
function recordActions({ device }: Teammate, type: string): Action[] {
  const actions: Action[] = [];
  device.runner.run(function* () {
    yield* takeEvery(type, (action: Action) => void actions.push(action));
  });
  return actions;
}

test("a device's passkeys", async (t) => {
  const { service, ada, stored, regenerate } = await start(t);
  const { api } = ada.facade;

  await t.test("a creation that fails says why, and one whose answer was lost can be repeated", async () => {
    const create = (username: string) => ada.ask(requests.setupKeyloom, { username, ...wizard });
    const reports = recordActions(ada, "@analytics/Keyloom Setup Failed");
    await assert.rejects(create("A"), { message: /^Use 3 to 32 lowercase/ });
    assert.partialDeepStrictEqual(reports, [
      { payload: { KeyloomSetUpStep: "SendingKeyloomCreateRequest" } },
    ]);
    // The two outcomes are used up in order: the first attempt meets the 500, the second loses its
    // answer, and the third goes through and leaves three passkeys.
    service.answerNext("createKeyloom", 500, "lost");
    await assert.rejects(create("ada"), { message: "Something went wrong" });
    await assert.rejects(create("ada"), { message: "No internet connection" });
    await setUpKeyloom(ada, "ada");
    assert.equal(ada.state.keyloom.localDeviceBoundPasskeys.length, 3);
  });

  await t.test(
    "OpenSSH logs in with each certificate where only the CA is known, and only as its principal",
    async (t) => {
      const folder = temporaryFolder(t);
      const [authorized, key] = [join(folder, "authorized"), join(folder, "key")];
      const { port } = await startSshd(t, [`AuthorizedKeysFile ${authorized}`]);
      const { ca_public_key } = (await api.getKeyloom())!;
      // BatchMode keeps ssh from asking for a password, so that a refusal ends in an exit status
      // and not in a prompt. IdentitiesOnly keeps the keys of an agent from deciding the result.
      const options = [
        "BatchMode=yes",
        "IdentitiesOnly=yes",
        "StrictHostKeyChecking=no",
        "UserKnownHostsFile=/dev/null",
      ];
      const logIn = (principal: string) => {
        // The file names no user key, just the CA and one principal, so the certificate alone can
        // open the login. It is written anew for each attempt, because sshd reads it at each
        // connection.
        writeFileSync(authorized, `cert-authority,principals="${principal}" ${ca_public_key}\n`);
        const args = [
          "-F",
          "none",
          "-i",
          key,
          "-p",
          String(port),
          ...options.flatMap((option) => ["-o", option]),
        ];
        return spawnSync("ssh", [...args, `${ownUserName}@127.0.0.1`, "true"]).status;
      };
      const outcomes = stored().localDeviceBoundPasskeys.map(({ public_key, private_key, certificate }) => {
        // ssh refuses a private key file that others can read, hence the mode, which is applied
        // when the first round creates the file. It finds the certificate by itself, under the
        // name of the key with `-cert.pub` added.
        writeFileSync(key, private_key, { mode: 0o600 });
        writeFileSync(`${key}-cert.pub`, certificate);
        return [public_key.split(" ")[0], logIn("ada"), logIn("eve")];
      });
      // Each row holds the key type, the exit status for the principal ada and that for eve. 0
      // comes from the remote `true`, and 255 is what ssh itself returns when the login fails.
      assert.deepEqual(outcomes, [
        ["ssh-ed25519", 0, 255],
        ["ecdsa-sha2-nistp256", 0, 255],
        ["ssh-rsa", 0, 255],
      ]);
      // The loop has overwritten the same two files each time, so this describes the certificate
      // of the last passkey, the RSA one.
      const description = execFileSync("ssh-keygen", ["-L", "-f", `${key}-cert.pub`], { encoding: "utf8" });
      assert.match(description, /user certificate.*Key ID: "ada"\s+Serial: 0\s+Valid: forever/s);
      assert.equal(description.match(/permit-/g)?.length, 5);
    },
  );

  await t.test("only a 204 means that the identity is gone", async () => {
    const before = stored();
    // Neither a 404 nor another success code may be read as a deletion. If one were, the data of
    // this device would be cleaned up, which the comparison below would show.
    for (const status of [404, 500, 205, 200]) {
      service.answerNext("getKeyloom", status);
      await assert.rejects(ada.ask(requests.fetchKeyloom, undefined), {
        message: "Unable to fetch Keyloom data",
      });
    }
    assert.deepEqual(stored(), before);
  });

  await t.test("a late answer does not undo a newer one", async (t) => {
    // Two gates hold the race in order: `answered` opens once the service has given the old
    // answer, and `delivery` then lets the client have it.
    const [answered, delivery] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    const getKeyloom = api.getKeyloom.bind(api);
    t.mock.method(api, "getKeyloom", async () => {
      const answer = await getKeyloom();
      answered.resolve();
      await delivery.promise;
      return answer;
    });
    const fetching = ada.ask(requests.fetchKeyloom, undefined);
    await answered.promise;
    // The change is asked for while the fetch still holds an answer with the former type. Sent and
    // stored at once, it would be overwritten when that answer is delivered.
    const changing = ada.ask(requests.changeKeyloomDefaultPasskeysType, { type: "RSA", ...wizard });
    // A whole sync takes longer than the change would, if it did not wait for its turn.
    await ada.sync();
    delivery.resolve();
    await Promise.all([fetching, changing]);
    assert.equal(stored().data?.defaultPasskeyType, "RSA");
  });

  await t.test("they are sealed anew with a new local key", async () => {
    const before = stored();
    // Replacing the cryptor has to open each sealed field with the old key and seal it with the
    // new one. The comparison then reads them through the new key, so a field left behind would
    // differ or fail to open.
    await ada.store.updateCryptor(new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey()), true);
    assert.deepEqual(stored(), before);
  });

  await t.test("the CA key still opens after a new password, and in a team", async () => {
    // A regeneration has to sign with the private CA key, so its success is the proof that the key
    // still opens. The password is changed back afterwards because later steps use
    // `ada.login.password` again.
    await ada.facade.passwordChanges.changePasswordWithSecurityToken(ada.login.password, "another password");
    await regenerate();
    await ada.facade.passwordChanges.changePasswordWithSecurityToken("another password", ada.login.password);
    await ada.ask(createTeam, { teamName: "Crew" });
    await ada.catchUp();
    await regenerate();
  });

  await t.test("a vault whose profiles are refused has none, and one that fails is left out", async (t) => {
    // 9998 goes through to the service, which refuses it, and that counts as a vault with no
    // profiles. 9999 gets no answer at all and is missing from the result, since its profiles are
    // unknown and not empty.
    const vaults = [{ id: ada.vault("Team").id! }, { id: 9998 }, { id: 9999 }];
    const getProfiles = api.getVaultKeyloomProfiles;
    t.mock.method(api, "getVaultKeyloomProfiles", (id: number) =>
      id === 9999 ? Promise.reject(new Error("No answer")) : getProfiles(id),
    );
    const { data } = await ada.ask(syncVaultsKeyloomProfiles, { vaults });
    assert.deepEqual(
      data.map(([id, profiles]) => [id, profiles.map(({ keyloom_id }) => keyloom_id?.username)]),
      [
        [vaults[0]!.id, ["ada"]],
        [9998, []],
      ],
    );
  });

  await t.test("the members' profiles go with the vaults when the service refuses their list", async () => {
    await ada.catchUp();
    // The profiles have to be there first, or the wait for an empty list would be over before the
    // refusal had any effect.
    await ada.until((state) => vaultKeyloomProfilesSelector(state).length > 0);
    service.answerNext("getAllVaults", 403);
    await ada.device.runner.run(refreshVaults, ada.facade).toPromise();
    await ada.until((state) => vaultKeyloomProfilesSelector(state).length === 0);
    await ada.catchUp();
  });

  await t.test("a further device is asked once, in the primary window that was focused last", async (t) => {
    const laptop = runKeyloom(t, await Teammate.signIn(t, service, ada.email));
    const asked = recordActions(laptop, showDialogImpl.request.type);
    // The focus moves from 4 to 3 to 2, and the dialog is expected in 3, the latest of them that
    // is a primary window.
    const windows = [windowCreated(3), windowCreated(4), ...[4, 3, 2].map((id) => windowFocused(id))];
    for (const action of [...windows, setAuthorized(true)]) laptop.device.state.dispatch(action);
    // Three fetches succeed, yet the array must hold a single dialog, which is what "once" means
    // here.
    for (let count = 0; count < 3; count++) await laptop.ask(requests.fetchKeyloom, undefined);
    assert.deepEqual(
      asked.map(({ payload }) => [Object(payload).target, Object(payload).props]),
      [[3, { needToGenerateCA: false, isCurrentDeviceLast: true }]],
    );
  });

  await t.test("a log-out leaves nothing, even while new passkeys are on their way", async () => {
    // A regeneration is taken apart into its single requests, so that the log-out falls exactly
    // between the upload and the storing.
    const { data: deviceBoundPasskeys } = await ada.ask(requests.generateKeyloomPasskeys, wizard);
    const uploaded = await ada.ask(requests.uploadKeyloomPasskeys, {
      data: { deviceBoundPasskeys },
      ...wizard,
    });
    await ada.ask(logout, {});
    await assert.rejects(ada.ask(requests.storeKeyloomPasskeysLocally, uploaded));
    await assert.rejects(regenerate());
    assert.deepEqual(stored(), noKeyloomData);
    assert.partialDeepStrictEqual(ada.state.keyloom, { ...noKeyloomData, generation: undefined });
    assert.equal(ada.state.keyloom.localDeviceBoundPasskeys.length, 0);
    assert.equal(await curlProfile(service, "ada"), "");
    // Reads the raw bytes of the database, where deleted records could remain though no query
    // finds them any more. The text searched for is part of the comment that the public keys
    // carry, and latin1 turns each byte into one character, so none is lost in decoding.
    assert.ok(!readFileSync(ada.store.database.path, "latin1").includes("#Keyloom"));
  });
});

test("devices keep their passkeys after a reset, also for a new identity that one of them makes", async (t) => {
  const { service, ada, stored, regenerate } = await start(t);
  const laptop = runKeyloom(t, await Teammate.signIn(t, service, ada.email));
  await setUpKeyloom(ada, "ada");
  await addSecurityKey(ada);
  await laptop.ask(requests.fetchKeyloom, undefined);
  await laptop.ask(requests.regenerateKeyloomPasskeys, wizard);
  await ada.ask(requests.fetchKeyloom, undefined);
  const before = stored();
  // The comments are cut off because they contain the user name, which changes from ada to
  // lovelace below while the keys have to stay the same.
  const keysOf = ({ store }: Teammate) =>
    store
      .keyloomRepository!.getCombinedData()
      .localDeviceBoundPasskeys.map(({ public_key }) => withoutComments(public_key));
  const [keys, laptopKeys] = [ada, laptop].map(keysOf);

  await ada.facade.api.resetPassword(ada.email);
  await followLatestLink(service, ada.email);
  await ada.ask(emailSignUp, { email: ada.email, password: ada.login.password });
  await laptop.ask(login, { ...laptop.login, isReLogin: true });
  for (const device of [ada, laptop])
    await assert.rejects(device.ask(requests.fetchKeyloom, undefined), {
      message: "Unable to fetch Keyloom data",
    });
  // The failed fetches must not be taken for a missing identity, since that would clear the
  // passkeys which the new identity is to take over.
  assert.deepEqual(stored(), before);
  assert.equal(keyloomConnectionDataSelector(ada.state)?.localPasskeys.length, 3);

  // A name that is refused must not cost the passkeys of security keys, whose private files are nowhere else.
  await assert.rejects(ada.ask(requests.setupKeyloom, { username: "é", ...wizard }), {
    message: /^Use 3 to 32/,
  });
  // The old certificates are not signed by the CA of the new identity, so generating passkeys
  // certifies the existing keys anew and makes none. Both devices therefore end with the keys they
  // had, in the same order.
  await setUpKeyloom(ada, "lovelace");
  await laptop.ask(requests.fetchKeyloom, undefined);
  await laptop.ask(requests.regenerateKeyloomPasskeys, wizard);
  assert.deepEqual([ada, laptop].map(keysOf), [keys, laptopKeys]);
  const securityKeysOf = ({ securityPasskeys }: KeyloomCombinedData) =>
    securityPasskeys.map(({ public_key, label, metadata }) => [withoutComments(public_key), label, metadata]);
  for (const { store } of [ada, laptop])
    assert.deepEqual(securityKeysOf(store.keyloomRepository!.getCombinedData()), securityKeysOf(before));
  assert.equal(before.securityPasskeys.length, 1);
  assert.equal(currentKeyloomDeviceSelector(laptop.state)?.passkeys.length, 3);
  // By now the certificates match the current CA, so nothing is left to take over and this
  // regeneration does make new keys.
  await regenerate();
  assert.notDeepEqual(keysOf(ada), keys);
});

test("an answer that arrives after the log-out is not stored", async (t) => {
  const { ada, stored } = await start(t);
  const { api } = ada.facade;
  await ada.ask(requests.setupKeyloom, { username: "ada", ...wizard });
  const updateKeyloom = api.updateKeyloom;
  // Puts the log-out between the answer of the service and its delivery. The change has been made
  // remotely by then, but the session it belongs to has ended before the answer can be stored.
  t.mock.method(api, "updateKeyloom", async (changes: Parameters<typeof updateKeyloom>[0]) => {
    const answer = await updateKeyloom(changes);
    await ada.ask(logout, {});
    return answer;
  });
  await assert.rejects(ada.ask(requests.markKeyloomSetupAsCompleted, wizard));
  assert.deepEqual(stored(), noKeyloomData);
});

test("the Secure Enclave holds exactly the key of the stored passkey", async (t) => {
  const held = new Set<string>();
  const enclave: Enclave = {
    isAvailable: async () => true,
    // `add` returns the set itself, which keeps the order of insertion, so the last element of the
    // spread is the key just made.
    generateNewKey: async () => [...held.add(await makeEcdsaPublicKey())].at(-1)!,
    removeKey: async (publicKey) => held.delete(publicKey),
  };
  const { service, ada, stored, regenerate } = await start(t, enclave);
  // The facade gets the same `removeKey`, so that a key removed by way of it leaves `held` as
  // well.
  Object.assign(ada.facade.sepKeys, { removeKey: enclave.removeKey });
  const storedKeys = () => ada.store.keyloomRepository!.getDeviceBoundPublicKeys();

  await setUpKeyloom(ada, "ada");
  const [first] = held;
  assert.deepEqual(storedKeys(), [first]);
  assert.equal(stored().data?.skPasskeysEnabled, true);
  assert.equal(await curlProfile(service, "ada/ECDSA-SK"), `${first} #Keyloom - @ada\n`);

  // The new key is already in the Enclave when the upload fails. The error path has to remove it
  // again and leave the first key alone, in the Enclave as well as in the repository.
  service.answerNext("uploadKeyloomPasskeys", 500);
  await assert.rejects(regenerate(), { message: "Unable to upload generated passkeys" });
  assert.deepEqual([[...held], storedKeys()], [[first], [first]]);

  // After a success it is the former key that must go, and only once its successor has been
  // stored.
  await regenerate();
  assert.ok(!held.has(first!));
  assert.deepEqual([...held], storedKeys());

  await ada.ask(requests.removeKeyloomLocalGeneratedPasskeys, undefined);
  assert.deepEqual([held.size, stored().localDeviceBoundPasskeys], [0, []]);

  // The step before has emptied the Enclave, so a key is made again to give the deletion of the
  // identity something to remove.
  await regenerate();
  await ada.ask(requests.deleteKeyloom, { password: ada.login.password });
  assert.equal(held.size, 0);
});

test("Windows Hello adds a passkey if it can, and its failure costs no other", async (t) => {
  const { ada, stored, regenerate } = await start(t);
  // The ids are handed out in turn: `credential` at the set-up and the blank one at the
  // regeneration, which has to end with three passkeys all the same.
  const credentialIds = ["credential", " "];
  t.mock.method(windowsHello, "isAvailable", async () => true);
  t.mock.method(windowsHello, "createKey", async () => ({
    publicKey: await makeEcdsaPublicKey(),
    credentialId: credentialIds.shift()!,
  }));
  const removal = t.mock.method(windowsHello, "removeKey", async () => {});

  await setUpKeyloom(ada, "ada");
  // Windows Hello keeps the private half to itself, so `private_key` is empty and the credential
  // id is what finds the key again.
  assert.partialDeepStrictEqual(stored().localDeviceBoundPasskeys[0], {
    biometric_type: "WINHELLO",
    credential_id: "credential",
    private_key: "",
  });
  await regenerate();
  assert.equal(stored().localDeviceBoundPasskeys.length, 3);
  // The one removal is that of the credential from the set-up, whose passkey the regeneration has
  // replaced.
  assert.deepEqual(
    removal.mock.calls.map((call) => call.arguments),
    [["credential"]],
  );
});

test("a CA key that a recovery has lost is made anew, and a good one is kept", async (t) => {
  const { service, ada } = await start(t);
  const { api } = ada.facade;
  await ada.ask(requests.setupKeyloom, { username: "ada", ...wizard });
  const needsCA = async () => (await ada.ask(requests.fetchKeyloom, undefined)).needToGenerateCA;
  // Checks the loss itself too, because renewing a key that still opens would prove nothing.
  const loseCA = async () => {
    await loseKeyPair(service, ada);
    assert.equal(await needsCA(), true);
  };
  // Goes through the three separate steps of a renewal: make a key pair, encrypt it for the user,
  // and send it to the service.
  const renew = async () => {
    const key = await ada.ask(requests.generateKeyloomCAKey, undefined);
    const ca_key = await ada.ask(requests.encryptKeyloomCAKey, key);
    await ada.ask(requests.updateKeyloomCAKey, { ca_key, ...wizard });
    return key.ca_public_key;
  };

  await loseCA();
  // Renews twice but keeps the public key of the first round. The second round meets a key that
  // opens, so the service must still have the first one afterwards.
  const [renewed] = [await renew(), await renew()];
  assert.equal((await api.getKeyloom())?.ca_public_key, renewed);

  // No renewal is asked for this time. The request for a certificate finds the private CA key
  // missing and makes a new one on its own, after which a fetch no longer calls for it.
  await loseCA();
  await ada.ask(requests.generateKeyloomPasskeyCertificate, { publicKey: await makeEcdsaPublicKey() });
  assert.equal(await needsCA(), false);
});
