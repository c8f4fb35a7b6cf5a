/*
 * Runs key managers of several devices and users against one key server in memory and checks who
 * can decrypt what after sign-ins, password changes, grants and lost or replaced keys. A Device
 * joins its own credentials with a connection to that server, so two devices of one user share
 * only what the server holds. Tests usually seal a text with one cryptor and open it with another,
 * which shows whether both hold the same key. Planned failures in the server's map make a single
 * request fail, and snapshots of the accounts show that a refused step has changed nothing.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import sodium from "libsodium-wrappers";
import { utils } from "#native/libvellmar/crypto.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { creatingDefaultTeamVaultKey, reLogin } from "#shared/actions/keys.ts";
import { HttpError } from "#shared/errors.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { DEFAULT_TEAM_VAULT_KEY } from "#shared/records/vault.ts";
import { CredentialsStorage } from "./credentials-storage.ts";
import { CryptoError } from "./crypto-error.ts";
import { MissingPersonalKeyError } from "./key-errors.ts";
import { KeyManager, type TeamOptions } from "./key-manager.ts";
import type { GrantRequest } from "./key-ring-repository.ts";
import { InMemoryKeyServer } from "./test-key-server.ts";
import { TeamMemberCryptor, TeamOwnerCryptor } from "./vault-cryptors.ts";
import { VaultRolesResolver } from "./vault-roles-resolver.ts";

const ANN = 1;
const personalVault = { is_shared: false, encrypted_with: null };
/**
 * A null key id marks a shared record that names no vault key of its own; it is opened with the
 * team's default vault key.
 */
const inVault = (keyId: number | null) => ({ is_shared: true, encrypted_with: keyId });

function collectReports(t: TestContext): string[] {
  const reports: string[] = [];
  // What start returns is handed to the test as its clean-up, so the collecting ends with the
  // test.
  t.after(crashReporting.start(({ message }) => void reports.push(message)));
  return reports;
}

/** A device whose credentials live only in its own memory. */
class Device {
  readonly credentials = new CredentialsStorage();
  readonly dispatched: Action[] = [];
  readonly keys: KeyManager;
  readonly #server: InMemoryKeyServer;
  readonly #userId: number;
  readonly #team: TeamOptions;

  constructor(server: InMemoryKeyServer, userId: number, team?: TeamOptions) {
    this.#server = server;
    this.#userId = userId;
    this.#team = team;
    // Actions are only recorded here. Nothing reacts to them, so a dispatched reLogin does not
    // sign the device in again.
    this.keys = new KeyManager(server.connect(userId), this.credentials, (action) =>
      this.dispatched.push(action),
    );
  }

  /** Acts on the server's sign-in response, which carries the salts and the keyset. */
  async signIn(password: string): Promise<void> {
    const account = this.#server.accounts.get(this.#userId)!;
    assert.equal(password, account.password, "the server accepts the password");
    // The old credentials go first, so that whatever the device can read afterwards comes from the
    // password and the server's keyset.
    this.credentials.deleteAllCredentials();
    const credentials = { password, ...account.salts };
    const keyset = this.#server.describeKeyset(this.#userId);
    await this.keys.ensureUserHasAllRequiredCredentials(this.#userId, credentials, keyset, this.#team);
  }

  cryptor() {
    return this.keys.syncCryptor(this.#userId, this.#team);
  }

  /** All steps of a password change, around the request that the server may refuse. */
  async changePassword(password: string, isRecovery = false): Promise<void> {
    const salts = { encryptionSalt: "AQEBAQEBAQE=", hmacSalt: "AgICAgICAgI=" };
    const credentials = { password, ...salts };
    // The order matters. The keyset is encrypted for the new password first, then the server
    // accepts or refuses it, and only then does the device take over the new credentials. A
    // refusal throws in between, so the device keeps the old password together with its keys.
    const keyset = await this.keys.reencryptPersonalPrivateKey(credentials, isRecovery);
    const answer = this.#server.changePassword(this.#userId, password, salts, keyset);
    await this.keys.changePassword(credentials, isRecovery ? answer : undefined);
  }
}

async function signedIn(server: InMemoryKeyServer, userId: number, team?: TeamOptions): Promise<Device> {
  // The password follows from the user id, "password 1" for ANN, which lets tests sign in further
  // devices of the same user.
  server.signUp(userId, `password ${userId}`);
  const device = new Device(server, userId, team);
  await device.signIn(`password ${userId}`);
  return device;
}

test("wherever a password change is interrupted, the accepted password decrypts the same keys", async (t) => {
  collectReports(t);
  const server = new InMemoryKeyServer();
  const first = await signedIn(server, ANN);
  // Sealed once, before the first password change. Each later read of this text proves that the
  // personal key is still the same.
  const sealed = (await first.cryptor()).encryptV5("written before", personalVault) as string;
  const reads = async (device: Device) => (await device.cryptor()).decryptV5(sealed, personalVault);

  // The planned failure is used up by one request, which is why the same change succeeds further
  // down without a reset.
  server.failures.set("changePassword", 487);
  await assert.rejects(first.changePassword("new"), { status: 487 });
  // The server refused the change, so a new device still signs in with the old password, and the
  // first device must not have lost its keys either.
  const second = new Device(server, ANN);
  await second.signIn(`password ${ANN}`);
  assert.deepEqual([await reads(first), await reads(second)], ["written before", "written before"]);

  await first.changePassword("new");
  assert.equal(await reads(first), "written before");
  // This device has nothing but the new password and what the server stores, so it can only read
  // the text if the re-encrypted keyset holds the old keys.
  const third = new Device(server, ANN);
  await third.signIn("new");
  assert.equal(await reads(third), "written before");
  const older = (await first.cryptor()).encryptV3("older schema", personalVault) as string;
  assert.equal((await third.cryptor()).decryptV3(older, personalVault), "older schema");

  // The whole state of the server is searched for the two raw keys as the device holds them.
  const known = JSON.stringify([...server.accounts]);
  const { privateKey } = first.credentials.getKeyPair()!;
  const { key } = first.credentials.getPersonalV4Credentials()!;
  assert.ok(!known.includes(privateKey) && !known.includes(key), "the server holds no key that it could use");
});

test("without a key pair a password change fails, while a recovery creates new keys", async (t) => {
  collectReports(t);
  const server = new InMemoryKeyServer();
  const device = await signedIn(server, ANN);
  // A deep copy, since comparing the live account with itself would succeed whatever had happened
  // to it.
  const before = structuredClone(server.accounts.get(ANN));

  device.credentials.removeCredential("privateKey", true);
  // Without the private key there is nothing to encrypt for the new password. The change fails
  // before the server is asked, so the account stays as it was.
  await assert.rejects(device.changePassword("new"), (error) => CryptoError.is(error));
  assert.deepEqual(server.accounts.get(ANN), before);
  // The failure is planned before the sign-in but hits the recovery, because signing in with a
  // keyset at hand does not request the key pair.
  server.failures.set("getKeyPair", 500);
  const other = new Device(server, ANN);
  await other.signIn(`password ${ANN}`);
  await assert.rejects(other.changePassword("new", true), {
    message: "Network error while retrieving keypair",
  });
  assert.deepEqual(server.accounts.get(ANN), before, "a recovery drops no keys because of the network");

  // This device has lost its private key and the server answers again, so the recovery goes
  // through and leaves the account without a keyset. The next sign-in then creates a new key pair,
  // as the changed public key shows.
  await device.changePassword("new", true);
  assert.equal(server.accounts.get(ANN)!.keyset, undefined);
  const next = new Device(server, ANN);
  await next.signIn("new");
  assert.notEqual(server.accounts.get(ANN)!.keyset?.public_key, before!.keyset!.public_key);
  // Encryption returns its errors instead of throwing them, so a call that merely does not throw
  // would prove nothing.
  assert.equal((await next.cryptor()).encryptV5("works", personalVault) instanceof CryptoError, false);
});

test("the keys on the device are only used while the server holds the same ones", async (t) => {
  const reports = collectReports(t);
  const server = new InMemoryKeyServer();
  const device = await signedIn(server, ANN, { canManageTeam: true });
  const team = { canManageTeam: true };

  // Each request fails once on its own. Either failure must lead to "unknown state" and not be
  // taken for missing keys.
  for (const request of ["getVaultKeys", "getKeyPair"] as const) {
    server.failures.set(request, 503);
    assert.equal((await device.keys.getKeyRingStatus(ANN, team)).status, "unknown state");
  }
  assert.deepEqual(await device.keys.getKeyRingStatus(ANN, null), { status: "no vaults" });

  // Only the personal key is missing: enabling sharing restores it instead of creating new keys.
  const { keyset, salts } = server.accounts.get(ANN)!;
  // Kept for comparison: newly created keys would differ from this one, while a restored key is
  // equal to it.
  const { key } = device.credentials.getPersonalV4Credentials()!;
  device.credentials.removeCredential("personalKey", true);
  const password = { password: `password ${ANN}`, ...salts };
  await device.keys.ensureUserHasAllRequiredCredentials(ANN, password, keyset, team);
  assert.equal(device.credentials.getPersonalV4Credentials()?.key, key);

  // The wrong password cannot open the keyset, and persist has to find that out before it writes
  // anything.
  await assert.rejects(
    device.keys.keyPairRepository.persist({ ...password, password: "wrong" }, keyset!),
    (error) => CryptoError.is(error),
  );
  assert.equal(device.credentials.getPersonalV4Credentials()?.key, key, "nothing was overwritten");

  // Only the server's copy changes. The device still holds a complete pair that would work
  // locally, so nothing but the comparison with the server can reveal the difference.
  server.accounts.get(ANN)!.keyset = { ...keyset!, public_key: "another device made new keys" };
  const status = await device.keys.getKeyRingStatus(ANN, team);
  assert.equal(status.status, "vaults setup incomplete");
  // The cryptor is refused rather than built from outdated keys, and the user is asked to sign in
  // again.
  await assert.rejects(device.cryptor(), MissingPersonalKeyError);
  assert.ok(device.dispatched.some(reLogin.match));
  assert.ok(
    reports.some((report) => report.startsWith("Stored key pair does not match with the remote one")),
  );
});

test("a server cannot slip in a personal key that it knows", async (t) => {
  collectReports(t);
  const server = new InMemoryKeyServer();
  await signedIn(server, ANN);
  const { keyset, salts } = server.accounts.get(ANN)!;
  // A message boxed from the server's own key pair to the user's real public key decrypts with the user's private
  // key.
  const forger = utils.generateKeyPair();
  // crypto_box takes a nonce of 24 bytes. It is placed in front of the box below, because the
  // receiver needs the same nonce to open it.
  const nonce = new Uint8Array(24);
  const userKey = Buffer.from(keyset!.public_key, "base64");
  const box = sodium.crypto_box_easy(utils.generateEncryptionKey(), nonce, userKey, forger.privateKey);
  // The user's real encrypted private key stays in the keyset, so the password still opens it. The
  // foreign public key is the part that has to give the forgery away.
  const forged = {
    ...keyset!,
    public_key: Buffer.from(forger.publicKey).toString("base64"),
    encrypted_personal_key: Buffer.from([4, 1, ...nonce, ...box]).toString("base64"),
  };
  const victim = new Device(server, ANN);
  const password = { password: `password ${ANN}`, ...salts };
  await assert.rejects(victim.keys.keyPairRepository.persist(password, forged), (error) =>
    CryptoError.is(error),
  );
});

test("each team member can decrypt what the owner granted, and nothing else", async (t) => {
  collectReports(t);
  const server = new InMemoryKeyServer();
  const [BEN, EVE] = [2, 3];
  const owner = await signedIn(server, ANN, { canManageTeam: true });
  const ben = await signedIn(server, BEN, { canManageTeam: false });
  const eve = await signedIn(server, EVE, { canManageTeam: false });
  // Signing in as someone who can manage the team has already created the key of the default
  // vault.
  assert.ok(owner.dispatched.some(creatingDefaultTeamVaultKey.match));

  // The third new vault names no role for the member: it is created for the owner, and Ben gets no
  // key to it.
  const grantToBen: GrantRequest = {
    ownerId: ANN,
    memberId: BEN,
    defaultVault: { role: "Editor" },
    vaults: [],
    newVaults: [{ name: "first", role: "Editor" }, { name: "second", role: "Member" }, { name: "owner's" }],
  };
  assert.ok((await owner.keys.grantAccessToVaults(grantToBen)).ok);
  const owned = server.accounts.get(ANN)!.vaultKeys;
  // Index 0 is passed over, because the default vault's key came first, at the owner's sign-in.
  // The three new vaults follow in the order of the request.
  const [first, second, own] = [owned[1]!, owned[2]!, owned[3]!];
  // No default vault is named here, yet Eve can open the default vault's text below: the grant
  // brings its key along.
  const grantToEve: GrantRequest = {
    ownerId: ANN,
    memberId: EVE,
    vaults: [{ id: second.vault, role: "Member" }],
  };
  assert.ok((await owner.keys.grantAccessToVaults(grantToEve)).ok);

  // The order of these four fixes the columns of the results below: default vault, first, second,
  // owner's.
  const texts = [null, first.original_key, second.original_key, own.original_key].map(
    (keyId) => [inVault(keyId), `text of ${keyId}`] as const,
  );
  const ownerCryptor = await owner.cryptor();
  const sealed = texts.map(([vault, text]) => ownerCryptor.encryptV5(text, vault) as string);
  const opens = async (device: Device) => {
    const cryptor = await device.cryptor();
    return sealed.map((text, index) => {
      try {
        return cryptor.decryptV5(text, texts[index]![0]) === texts[index]![1];
      } catch (error) {
        // Only a CryptoError counts as "cannot open". Another exception fails the test instead of
        // passing for a denied access.
        assert.ok(CryptoError.is(error));
        return false;
      }
    });
  };
  assert.deepEqual(await opens(owner), [true, true, true, true]);
  assert.deepEqual(await opens(ben), [true, true, true, false]);
  // Eve opens the default vault and the second one, but neither the first nor the owner's own.
  assert.deepEqual(await opens(eve), [true, false, true, false]);

  // Not even the raw keys that a member holds can decrypt another vault.
  const keysOfEve = [...((await eve.cryptor()).vaults?.values() ?? [])];
  // This goes past the choice of a key by vault: each key that Eve holds is tried directly on the
  // text of the first vault.
  assert.ok(keysOfEve.every((cryptor) => CryptoError.is(cryptor.decrypt(sealed[1]!))));

  const roles = await new VaultRolesResolver(ben.keys).getVaultRoles(BEN, { canManageTeam: false });
  assert.ok(roles.status === "has vaults");
  // The default vault is listed twice with the same role, under its constant and under the id of
  // its key. Both sides are sorted, so the order of the map does not matter.
  assert.deepEqual(
    [...roles.roles].toSorted(),
    [
      [DEFAULT_TEAM_VAULT_KEY, "Editor"],
      [first.original_key, "Editor"],
      [second.original_key, "Member"],
      [owned.find(({ is_default }) => is_default)!.original_key, "Editor"],
    ].toSorted(),
  );
});

test("a grant that cannot be completed sends nothing and reports why", async (t) => {
  collectReports(t);
  const server = new InMemoryKeyServer();
  const BEN = 2;
  const owner = await signedIn(server, ANN, { canManageTeam: true });
  const ben = await signedIn(server, BEN, { canManageTeam: false });
  // This account exists but has no key pair yet, as that is only made at the first sign-in.
  server.signUp(4, "has never signed in");
  // Copied after the accounts are set up, so that a difference found later can only come from one
  // of the three grants that fail.
  const before = structuredClone([...server.accounts]);

  const request: GrantRequest = { ownerId: ANN, memberId: BEN, vaults: [{ id: 9999, role: "Member" }] };
  const unknownVault = await owner.keys.grantAccessToVaults(request);
  // The causes are gathered in an AggregateError, so the unknown vault is named in its list and
  // not in the outer error.
  assert.ok(!unknownVault.ok && unknownVault.error instanceof AggregateError);
  assert.match(String(unknownVault.error.errors[0]), /No encryption key for vault_id 9999/);
  const noKey = await owner.keys.grantAccessToVaults({ ownerId: ANN, memberId: 4, vaults: [] });
  assert.match(String(!noKey.ok && noKey.error), /Member doesn't have public key/);
  server.failures.set("getKeyPair", 500);
  const offline = await owner.keys.grantAccessToVaults({ ownerId: ANN, memberId: BEN, vaults: [] });
  assert.ok(!offline.ok && offline.error instanceof HttpError);
  assert.deepEqual([...server.accounts], before);

  // The request that just failed for the network now succeeds. It lists no vaults but still gives
  // Ben the team key, which is why repeating it is refused.
  assert.ok((await owner.keys.grantAccessToVaults({ ownerId: ANN, memberId: BEN, vaults: [] })).ok);
  const again = await owner.keys.grantAccessToVaults({ ownerId: ANN, memberId: BEN, vaults: [] });
  assert.match(String(!again.ok && again.error), /Member does have a team key already/);
  const { vault } = server.accounts.get(BEN)!.vaultKeys[0]!;
  // Ben holds no key for a vault with this id. The error comes back in the err list and is not
  // thrown.
  const issued = await ben.keys.obtainIssuedVaultKeys({
    teamOwnerId: BEN,
    vaultId: vault + 1000,
    newVaultMembers: [],
  });
  assert.match(String(issued.err[0]), /Missing vault key/);
});

test("each new vault gets a key of its own, for its members and the owner", async (t) => {
  collectReports(t);
  const server = new InMemoryKeyServer();
  const [BEN, EVE] = [2, 3];
  const owner = await signedIn(server, ANN, { canManageTeam: true });
  const ben = await signedIn(server, BEN);
  await signedIn(server, EVE);
  // The vaults are handled independently. User 99 has no account, so the third vault ends up in
  // err while the other two still get their keys.
  const { ok, err } = await owner.keys.obtainMembersKeysForVaults(ANN, [
    { vaultName: "for Ben", newVaultMembers: [{ user_id: BEN, role: "Editor" }] },
    { vaultName: "for Eve", newVaultMembers: [{ user_id: EVE, role: "Editor" }] },
    { vaultName: "for a stranger", newVaultMembers: [{ user_id: 99, role: "Editor" }] },
  ]);
  // The owner is not among the requested members but gets a copy of each key, placed after the
  // member's.
  assert.deepEqual(
    ok.map(({ vaultName, keys }) => [
      vaultName,
      keys.map(({ encrypted_for, role }) => [encrypted_for, role]),
    ]),
    [
      [
        "for Ben",
        [
          [BEN, "Editor"],
          [ANN, "Owner"],
        ],
      ],
      [
        "for Eve",
        [
          [EVE, "Editor"],
          [ANN, "Owner"],
        ],
      ],
    ],
  );
  assert.equal(err.length, 1);

  // Opens the owner's copy, which is at index 1 in the order checked above. Vault 0 is Ben's and
  // vault 1 is Eve's.
  const openAs = (vault: number) =>
    new TeamOwnerCryptor({
      type: "owner",
      keyPair: owner.credentials.getKeyPair()!,
      encryptedKey: ok[vault]!.keys[1]!.encrypted_key,
    });
  // Ben's copy is opened with his own private key and the owner's public key, the two halves that
  // belong to a box from the owner to him.
  const benCryptor = new TeamMemberCryptor({
    type: "member",
    keyPair: {
      privateKey: ben.credentials.getKeyPair()!.privateKey,
      ownerPublicKey: owner.credentials.getKeyPair()!.publicKey,
    },
    encryptedKey: ok[0]!.keys[0]!.encrypted_key,
  });
  assert.equal(benCryptor.decrypt(openAs(0).encrypt("secret") as string), "secret");
  // Had both vaults been given the same key, Ben could read this text as well.
  assert.ok(CryptoError.is(benCryptor.decrypt(openAs(1).encrypt("secret") as string)));
});
