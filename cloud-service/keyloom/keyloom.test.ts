/*
 * Runs a real test service and checks Keyloom through client calls and through the public profile
 * as a server would fetch it. The first test goes through requests that must be refused and
 * compares the identity and profile with their state before. The second follows one identity
 * through logins, logouts, removed keys and a recovery, and its subtests build on each other's
 * devices and keys, so their order matters. The third covers what members of a vault see of each
 * other and what a changed password does to the profile.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { signCertificate } from "#native/libvellmar/certificate.ts";
import { generateSshKey } from "#native/libvellmar/key-writer.ts";
import { pack } from "#native/libvellmar/wire-format.ts";
import type { CAKey } from "#shared/actions/keyloom.ts";
import { memberProfile, type NewDeviceKey, type NewSecurityKey } from "#shared/cloud/keyloom.ts";
import type { HttpError } from "#shared/errors.ts";
import { curlProfile, makeSecurityKeyLine } from "#testing/keyloom.ts";
import { followLatestLink, startTeam, Teammate } from "#testing/team.ts";
import { connectToCloud, startTestCloud } from "../../background-process/src/api/test-cloud.ts";
import { generateCAKey } from "../../background-process/src/keyloom/generate-keys.ts";
import type { CloudService } from "../start-cloud-service.ts";
import { signUp, type TestUser } from "../test-client.ts";

type Api = TestUser["api"];

/**
 * Only the public line is returned; the private half is dropped, because nothing here signs in
 * with the key.
 */
const makeKey = async (type: "ed" | "ec" = "ed") =>
  (await generateSshKey({ type, curve: "P-256", comment: "", password: "" })).public_key;

/**
 * Signs the public key with the private half of the given CA, so passing somebody else's CA yields
 * a well-formed certificate that the service must still refuse. `more` is spread last and can add
 * a biometric_type or override the other fields.
 */
async function certified(
  ca: CAKey,
  public_key: string,
  more: Partial<NewDeviceKey> = {},
): Promise<NewDeviceKey> {
  const certificate = await signCertificate(public_key, ca.ca_private_key, "name");
  return { public_key, certificate, created_at: new Date().toISOString(), ...more };
}

/**
 * The result also carries the created_at that `certified` sets, although the service stamps
 * security keys with its own time.
 */
async function makeSecurityKey(ca: CAKey) {
  return {
    ...(await certified(ca, await makeSecurityKeyLine())),
    label: "Blue",
    encrypted_metadata: "sealed file",
  };
}

/**
 * Sends only the public half of the CA. The sealed private half is any text that is not empty,
 * which is enough to make the service treat the CA as present and refuse to replace it.
 */
const create = (
  api: Api,
  username: string,
  { ca_public_key }: CAKey,
  security_key_bound_keys?: NewSecurityKey[],
) =>
  api.createKeyloom({
    username,
    security_key_bound_keys,
    ca_public_key,
    ca_encrypted_private_key: "sealed",
    default_passkey_type: "ED25519",
  });
/**
 * Replaces all passkeys of the device that `api` is signed in on; it does not add to them. A test
 * that uploads twice from one device keeps only the second set.
 */
const upload = (api: Api, ...device_bound_keys: NewDeviceKey[]) =>
  api.uploadKeyloomPasskeys({ device_bound_keys });

/** A user with an identity and one passkey. */
async function withIdentity(service: CloudService, name: string) {
  const [user, ca] = await Promise.all([signUp(service), generateCAKey()]);
  await create(user.api, name, ca);
  const key = await makeKey();
  // The words after the key must be dropped by the service: `line` below is built from the bare
  // key, so a stored comment would make the profile comparisons fail.
  await upload(user.api, await certified(ca, `${key} a comment of the client`));
  const addSecurityKey = async () => {
    const add = { security_key_bound_keys: [await makeSecurityKey(ca)] };
    const identity = await user.api.updateKeyloomPasskeys({
      add,
      security_token: await user.securityToken(),
    });
    // Takes the last entry as the one just added, so this relies on the service listing security
    // keys in the order of their creation.
    return identity.security_key_bound_keys.at(-1)!;
  };
  // Opens a separate client with its own token, so `user.api` stays signed in on the first device
  // and both can act side by side.
  const signInOn = async (device: string) => {
    const { api } = connectToCloud(service);
    api.updateApiToken((await user.logIn(device)).credentials.token);
    return api;
  };
  // `line` is the exact profile text expected while this one passkey is the only one of the
  // default type, including the final newline.
  return { ...user, ca, line: `${key} #Keyloom - @${name}\n`, addSecurityKey, signInOn };
}

test("the service refuses what would let somebody else in, and the profile stays as it was", async (t) => {
  const service = await startTestCloud(t);
  const [ada, eve, gone, newcomer] = await Promise.all([
    withIdentity(service, "ada"),
    withIdentity(service, "eve"),
    withIdentity(service, "gone"),
    signUp(service),
  ]);
  const { api, ca } = ada;
  // Added before the cases run, so that they have a real passkey id to steal and a real security
  // key to imitate.
  const adasSecurityKey = await ada.addSecurityKey();
  // The reset ends this user's identity but not the hold on its name: further down, the profile of
  // "gone" answers 404, while creating "gone" anew is still refused.
  await gone.api.resetPassword(gone.email);
  await followLatestLink(service, gone.email);
  // `key` comes with a certificate of ada's CA, while `otherKey` is a bare public line that no CA
  // has signed.
  const [key, otherKey] = [await certified(ca, await makeKey()), await makeKey()];
  const add = { security_key_bound_keys: [await makeSecurityKey(ca)] };
  // Keeps the certificate of `key` and swaps only the public key, so a refusal shows that the two
  // are checked against each other.
  const uploadAs = (public_key: string) => upload(api, { ...key, public_key });
  // Decodes the key's data, appends one more packed field and encodes it again. The result still
  // begins with the bytes of the certified key, so a check that reads only the expected fields and
  // ignores the rest would let it through.
  const longer = `ssh-ed25519 ${Buffer.concat([Buffer.from(key.public_key.split(" ")[1]!, "base64"), pack("x")]).toString("base64")}`;
  // The request is always ada's; only the security token belongs to the given user. That is how a
  // stranger's token is tried on her identity.
  const withToken = async (user: TestUser, change: object) =>
    api.updateKeyloomPasskeys({ ...change, security_token: await user.securityToken() });

  // `field` is the one key expected in the refusal's JSON: the input at fault, or "detail" when
  // the refusal names none. Two of the uploads put a good key before a bad one, so a change that
  // was applied only in part would show up afterwards. Among the names, "ada" is in use and "gone"
  // is still held, while the others break the rules on length, first character or allowed
  // characters.
  const cases: [what: string, attempt: () => Promise<unknown>, status: number, field: string][] = [
    ["a second line", () => uploadAs(`${key.public_key}\n${otherKey}`), 400, "device_bound_keys"],
    ["an option", () => uploadAs(`command="sh" ${key.public_key}`), 400, "device_bound_keys"],
    ["more than a key in the key's data", () => uploadAs(longer), 400, "certificate"],
    ["a certificate for another key", () => uploadAs(otherKey), 400, "certificate"],
    [
      "a certificate of another CA",
      async () => upload(api, key, await certified(eve.ca, otherKey)),
      400,
      "certificate",
    ],
    ["a security key as a device's", () => upload(api, ...add.security_key_bound_keys), 400, "public_key"],
    [
      "a new CA over a good one",
      () => api.updateKeyloom({ ca_public_key: eve.ca.ca_public_key, ca_encrypted_private_key: "x" }),
      400,
      "detail",
    ],
    ["half a new CA", () => api.updateKeyloom({ ca_public_key: eve.ca.ca_public_key }), 400, "detail"],
    [
      "an emptied CA",
      () => api.updateKeyloom({ ca_encrypted_private_key: "" }),
      400,
      "ca_encrypted_private_key",
    ],
    ["a security key without a token", () => api.updateKeyloomPasskeys({ add }), 400, "security_token"],
    ["a security key with a stranger's token", () => withToken(eve, { add }), 400, "security_token"],
    [
      "a security key of another CA",
      async () => withToken(ada, { add: { security_key_bound_keys: [await makeSecurityKey(eve.ca)] } }),
      400,
      "certificate",
    ],
    [
      "a software key as a security key",
      () => withToken(ada, { add: { security_key_bound_keys: [{ ...adasSecurityKey, ...key }] } }),
      400,
      "public_key",
    ],
    [
      "a new identity with a security key of another CA",
      async () => create(newcomer.api, "newcomer", eve.ca, [await makeSecurityKey(ca)]),
      400,
      "certificate",
    ],
    [
      "a new identity with a software key as a security key",
      () => create(newcomer.api, "newcomer", ca, [{ ...adasSecurityKey, ...key }]),
      400,
      "public_key",
    ],
    ["the same key twice", () => upload(api, key, key), 400, "public_key"],
    ["a deletion without a token", () => api.deleteKeyloom(""), 400, "security_token"],
    [
      "a stranger's passkey id",
      () => eve.api.updateKeyloomPasskeys({ remove: [adasSecurityKey.id] }),
      404,
      "detail",
    ],
    [
      "a default type that a device cannot use",
      () => eve.api.updateKeyloom({ default_passkey_type: "ECDSA-SK" }),
      400,
      "default_passkey_type",
    ],
    ["a second identity", () => create(api, "ada2", ca), 400, "username"],
    ...["ada", "gone", "ab", "a".repeat(33), "1ab", "Ada", "a/b", "abc\n"].map(
      (name): (typeof cases)[number] => [
        `the name ${JSON.stringify(name)}`,
        () => create(newcomer.api, name, ca),
        400,
        "username",
      ],
    ),
  ];
  // Read once, before the first case, so that damage done by one case cannot become the expected
  // state of the next.
  const before = await api.getKeyloom();
  for (const [what, attempt, status, field] of cases) {
    await t.test(what, async () => {
      // Both handlers go into one `then`, so the failure thrown when the attempt succeeds is not
      // caught by the second handler and mistaken for a refusal.
      const refusal: HttpError = await attempt().then(
        () => assert.fail("It was accepted"),
        (error) => error,
      );
      // `Object()` turns a missing JSON body into an empty object, so such a refusal fails the
      // comparison with a readable difference instead of a TypeError.
      assert.deepEqual([refusal.status, Object.keys(Object(refusal.responseJSON))], [status, [field]]);
      assert.deepEqual(await api.getKeyloom(), before);
      // Ada also has a security key by now, but an address without a type lists only the default
      // type, so her single ED25519 line is the whole answer.
      assert.equal(await curlProfile(service, "ada"), ada.line);
    });
  }

  await t.test("creating again with the same name gives the identity that exists", async () => {
    // Another CA is passed on purpose: a repeated creation must return the stored identity and
    // leave its CA alone.
    assert.deepEqual(await create(api, "ada", eve.ca), before);
  });

  await t.test("a deleted identity's name is kept for its account", async () => {
    await eve.api.deleteKeyloom(await eve.securityToken());
    assert.equal(await eve.api.getKeyloom(), undefined);
    // Tried between the deletion and eve's return, the only moment when her name belongs to no
    // identity. Her own creation then succeeds, and with an empty list, since the old passkeys
    // went with the old identity.
    await assert.rejects(create(newcomer.api, "eve", ca), { status: 400 });
    assert.deepEqual((await create(eve.api, "eve", eve.ca)).device_bound_keys, []);
  });

  await t.test("the profile is plain lines for a program, and a page for a browser", async () => {
    // Checks the cache header on every answer it fetches, refusals and pages included, because a
    // cached list could go on naming a passkey that has been removed.
    const get = async (path: string, accept = "*/*") => {
      const response = await fetch(`${service.address}/keyloom/${path}`, { headers: { accept } });
      assert.equal(response.headers.get("cache-control"), "no-store");
      return [response.status, await response.text()] as const;
    };
    assert.deepEqual(await get("ada/ED25519"), [200, ada.line]);
    // The type is matched without regard to case. A security key's line comes without the
    // "#Keyloom" comment that device keys carry.
    assert.deepEqual(await get("ada/ecdsa-sk"), [200, `${adasSecurityKey.public_key}\n`]);
    // A known type without passkeys is an empty success, unlike the unknown names, unknown types
    // and extra path segments below, which give 404.
    assert.deepEqual(await get("ada/ECDSA"), [200, ""]);
    for (const path of ["nobody", "gone", "ada/DSA", "ada/RSA/more"])
      assert.deepEqual(await get(path), [404, ""]);
    const [, page] = await get("ada", "text/html");
    // The space after the address shows that it ends with the name, as no type was asked for.
    assert.ok(page.includes(ada.line.trim()) && page.includes(`curl -fs ${service.address}/keyloom/ada `));
    assert.match((await get("", "text/html"))[1], /Keyloom is passkeys for SSH/);
    assert.equal((await api.bulkAccount()).account.keyloom_site, `${service.address}/keyloom`);
  });
});

test("the identity follows the account's devices and keys", async (t) => {
  const service = await startTestCloud(t);
  const ada = await withIdentity(service, "ada");
  const { api, ca } = ada;
  const profile = () => curlProfile(service, "ada");
  const recover = async (personal_keyset: { public_key: string; encrypted_private_key: string }) => {
    await api.sendVerificationCode();
    // The first run of eight digits in the mail is taken as the verification code.
    const [security_token] = /\d{8}/.exec(service.readMails()[0]!.text)!;
    const password = { ...(await api.regenerateSpecs()), new_password: "0".repeat(64) };
    // The recovery answers with a new token, and later calls through `api` must go on with it.
    api.updateApiToken(
      (await api.accountRecovery({ ...password, personal_keyset, objects: [], security_token })).token,
    );
  };

  await t.test("a device that is logged out loses its passkeys for good", async () => {
    const laptop = await ada.signInOn("laptop");
    const { devices } = await upload(laptop, await certified(ca, await makeKey()));
    assert.equal((await profile()).match(/\n/g)?.length, 2);
    // The laptop's own upload answer tells which device is the current one; the first device then
    // logs that id out.
    await api.logoutDevice(devices.find((device) => device.is_current_device)!.id);
    assert.equal(await profile(), ada.line);
    // Signing in again under the same device name must not bring the old passkeys back.
    await ada.signInOn("laptop");
    assert.equal(await profile(), ada.line);
  });

  await t.test("ECDSA-SK is the default only while every device can use it", async () => {
    const state = async () => {
      const { sk_passkeys_enabled, default_passkey_type } = (await api.getKeyloom())!;
      return [sk_passkeys_enabled, default_passkey_type];
    };
    const addBiometric = async (device: Api) =>
      upload(device, await certified(ca, await makeKey("ec"), { biometric_type: "TOUCHID" }));
    // This upload replaces the first device's ED25519 key. The laptop, signed in again by the
    // subtest above, has no passkey yet, so one biometric key is not enough to enable ECDSA-SK.
    await addBiometric(api);
    assert.deepEqual(await state(), [false, "ED25519"]);
    await addBiometric(await ada.signInOn("laptop"));
    await api.updateKeyloom({ default_passkey_type: "ECDSA-SK" });
    // Both biometric keys are listed under ECDSA-SK although their lines are of the plain P-256
    // type.
    assert.match(await profile(), /^(ecdsa-sha2-nistp256 .*\n){2}$/);
    // The desktop signs in without any passkey, and that alone makes the service give up the
    // ECDSA-SK default.
    await ada.signInOn("desktop");
    assert.deepEqual(await state(), [false, "ED25519"]);

    const { id } = await ada.addSecurityKey();
    // A security key makes ECDSA-SK possible again even though the desktop still has no passkey.
    // The default stays at ED25519, because the service only ever lowers it by itself and the user
    // has to choose it anew.
    assert.deepEqual(await state(), [true, "ED25519"]);
    await api.updateKeyloom({ default_passkey_type: "ECDSA-SK" });
    await api.updateKeyloomPasskeys({ remove: [id] });
    assert.deepEqual(await state(), [false, "ED25519"]);
  });

  await t.test(
    "a recovery without the key pair empties the CA, and only then can it be replaced",
    async () => {
      // Added first so that the empty list after the recovery proves a removal.
      await ada.addSecurityKey();
      await recover({ public_key: "", encrypted_private_key: "" });
      const identity = (await api.getKeyloom())!;
      assert.deepEqual([identity.ca_encrypted_private_key, identity.security_key_bound_keys], ["", []]);
      const newCA = await generateCAKey();
      // Even with the old CA emptied, one half of a new one is refused; both must come in the same
      // request.
      await assert.rejects(api.updateKeyloom({ ca_public_key: newCA.ca_public_key }), { status: 400 });
      await api.updateKeyloom({
        ca_public_key: newCA.ca_public_key,
        ca_encrypted_private_key: "sealed anew",
      });
      await upload(api, await certified(newCA, await makeKey()));
      // Once the CA is replaced, a fresh certificate from the old one no longer counts.
      await assert.rejects(upload(api, await certified(ca, await makeKey())), { status: 400 });
    },
  );
});

test("a vault's profiles go to its participants, and a changed password hides devices until they sign in", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const [bob, ca] = await Promise.all([team.add("bob"), generateCAKey()]);
  const { api } = bob.facade;
  await create(api, "bob", ca);
  const key = await certified(ca, await makeKey());
  await upload(api, key);
  const line = `${key.public_key} #Keyloom - @bob`;

  await team.owner.createVault("Private");
  // Bob does not take part in this vault, and the answer is 404 rather than a refusal that would
  // confirm that it exists.
  await assert.rejects(api.getVaultKeyloomProfiles(team.owner.vault("Private").id!), { status: 404 });
  // Not through the client's schema, which would drop whatever the service tells beyond it.
  const profiles = await team.owner.facade.api.get(`/api/v4.1/team/vault/${bob.vault("Team").id}/keyloom/`);
  // The exact comparison also proves that certificates, ids and the CA stay out of what other
  // members get.
  const keyloom_id = {
    username: "bob",
    device_bound_keys: [{ public_key: line }],
    security_key_bound_keys: [],
  };
  const bobs = { user_id: bob.userId, email: bob.email, full_name: "", keyloom_id };
  // A participant without an identity is still listed, with null in place of one.
  assert.deepEqual(profiles, [
    { user_id: team.owner.userId, email: team.owner.email, full_name: "", keyloom_id: null },
    bobs,
  ]);

  // Parsing drops the two keys that smuggle in an option or a second line and keeps the good one,
  // so a single bad key does not cost a member the whole profile.
  const forged = [`command="sh" ${line}`, `${line}\n${line}`, line].map((public_key) => ({ public_key }));
  assert.deepEqual(
    memberProfile.parse({ ...bobs, keyloom_id: { ...keyloom_id, device_bound_keys: forged } }),
    bobs,
  );

  const other = await Teammate.signIn(t, service, bob.email);
  await other.facade.passwordChanges.changePasswordWithSecurityToken(bob.login.password, "another password");
  // The password was changed from another sign-in of bob, so his first device is hidden. Its
  // passkey is not deleted: after signing in again the same line is back without an upload.
  assert.equal(await curlProfile(service, "bob"), "");
  await bob.device.signIn({ username: bob.email, password: "another password" });
  assert.equal(await curlProfile(service, "bob"), `${line}\n`);
});
