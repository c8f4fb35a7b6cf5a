/*
 * Tests the crypto systems from three sides: against fixed cipher texts from other programs,
 * against each other when a vault key is shared, and against damaged or unusable input. Failures
 * do not throw here, so the tests look for an undefined result and then for the code in
 * `getLastError`. The fixed keys are runs of one repeated byte, which lets the tests rebuild the
 * same keys that the stored texts were made with.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { test } from "node:test";
import {
  type CryptoSystem,
  errorCodes,
  ForMemberWithOwnerKey,
  ForOwner,
  FromEncryptionKey,
  FromKeyPair,
  FromPassword,
  utils,
} from "./crypto.ts";

const base64 = (text: string) => Buffer.from(text, "base64");
const filledWith = (byte: number, length = 32) => new Uint8Array(length).fill(byte);
const salt = Uint8Array.from({ length: 16 }, (_, index) => index);

/** Made by other programs (PyNaCl, argon2-cffi), to prove that existing data stays readable. */
const fromElsewhere = {
  password: "BAFdDVFnfDfza6gmlo3vnXSgoGS7l6n7quv3fJoI7m3ZdHHlF8TaPRxxhiVDICaAcP==",
  ownerPublicKey: "pOCSkrZRwni5dyxWn1+puxPZBrRqtoyd+dwrRAn4ogk=",
  ownerCopy:
    "BAFkZWZnaGlqa2xtbm9wcXJzdHV2d3h5enuU0tBu5unrJYksC1ob5AwYO3xSeVMIE7e5/yKIOkN3GBjRBTfnWYFciMSwfhMJ5Vg=",
  memberCopy:
    "BAFkZWZnaGlqa2xtbm9wcXJzdHV2d3h5enu7Hjs5HX6wUz8zrB624V8E6ispoc7gO8xtlkXnWysAlU53TekccrF6z694lvbwc9E=",
  vaultText: "BAFkZWZnaGlqa2xtbm9wcXJzdHV2d3h5envWxHZxYwYk1tUvDhL63VLuDZB7zNQFVg==",
};
/**
 * The public key has to belong to this private key, since `FromKeyPair` computes it anew and
 * compares the two.
 */
const owner = { privateKey: filledWith(1), publicKey: base64(fromElsewhere.ownerPublicKey) };
const memberPrivateKey = filledWith(2);

test("decrypts what other programs have encrypted in the same format", async () => {
  const fromPassword = await FromPassword.create(Buffer.from("pässwörd"), salt);
  // Between them, the cases reach `open` with a derived key, a plain key, and a vault key unboxed
  // by its owner or by a member.
  const cases: [CryptoSystem, string][] = [
    [fromPassword, fromElsewhere.password],
    [new FromEncryptionKey(filledWith(7)), fromElsewhere.vaultText],
    [new ForOwner(owner, base64(fromElsewhere.ownerCopy)), fromElsewhere.vaultText],
    [
      new ForMemberWithOwnerKey(owner.publicKey, memberPrivateKey, base64(fromElsewhere.memberCopy)),
      fromElsewhere.vaultText,
    ],
  ];
  for (const [system, sealed] of cases) {
    // A failed decryption becomes an empty text, so it shows up as a failed comparison and not as
    // a TypeError from `Buffer.from`.
    assert.equal(Buffer.from(system.decrypt(base64(sealed)) ?? []).toString(), "Grüße");
  }
  // The owner's copy holds the vault key itself, the same 32 bytes of 7 that open `vaultText`
  // above.
  assert.deepEqual(
    new FromKeyPair(owner).decrypt(base64(fromElsewhere.ownerCopy)),
    filledWith(7),
    "a box from a key pair to itself",
  );
});

test("an owner shares the vault key with one member only", () => {
  const [ann, ben, eve] = [utils.generateKeyPair(), utils.generateKeyPair(), utils.generateKeyPair()];
  const encryptedKey = new FromKeyPair(ann).encrypt(utils.generateEncryptionKey())!;
  const vault = new ForOwner(ann, encryptedKey);
  const sealed = vault.encrypt(Buffer.from("secret"))!;
  // Boxed with the key that Ann's private and Ben's public key agree on. Ben gets the same key
  // from his private and her public one.
  const keyForBen = vault.exchangeSecret(ben.publicKey)!;

  const forBen = new ForMemberWithOwnerKey(ann.publicKey, ben.privateKey, keyForBen);
  assert.equal(Buffer.from(forBen.decrypt(sealed)!).toString(), "secret");
  // Eve's keys are valid and do agree on a key with Ann's, but not on the one the box was made
  // with. The constructor therefore fails to open the vault key, and later calls return that
  // failure.
  const forEve = new ForMemberWithOwnerKey(ann.publicKey, eve.privateKey, keyForBen);
  assert.equal(forEve.getLastError(), errorCodes["crypto::Error::Unknown"]);
  assert.equal(forEve.decrypt(sealed), undefined);
  assert.equal(forEve.encrypt(Buffer.from("x")), undefined);
});

test("every change of a cipher text is noticed", () => {
  const system = new FromEncryptionKey(utils.generateEncryptionKey());
  for (const length of [0, 1, 30]) {
    const plain = randomBytes(length);
    const sealed = system.encrypt(plain)!;
    assert.deepEqual(Buffer.from(system.decrypt(sealed)!), plain);
    // Covers the whole layout: version, kind, nonce, MAC and data. Even an empty text has 42
    // bytes, so 336 bits are tried.
    for (let bit = 0; bit < sealed.length * 8; bit++) {
      const damaged = sealed.slice();
      // The upper part of the number picks the byte, the lowest three bits the place in it: bit 10
      // is bit 2 of byte 1, which turns the kind from 1 into 5.
      damaged[bit >> 3]! ^= 1 << (bit & 7);
      assert.equal(system.decrypt(damaged), undefined, `bit ${bit} of ${length} bytes`);
    }
  }
});

test("the last error says why there was no result", async () => {
  const system = new FromEncryptionKey(filledWith(7));
  // An empty text gives the shortest valid cipher text, 42 bytes, so cutting it to 41 below is
  // just too short.
  const sealed = system.encrypt(new Uint8Array())!;
  // Overwrites the start and keeps the length, so that the check for a minimal length passes and
  // the later ones are reached.
  const withBytes = (...bytes: number[]) => Uint8Array.from([...bytes, ...sealed.slice(bytes.length)]);
  const vault = new ForOwner(owner, base64(fromElsewhere.ownerCopy));
  const noKey = utils.generateKeyPair();

  const cases: [name: keyof typeof errorCodes, CryptoSystem, () => unknown][] = [
    ["crypto::Error::IncompleteCiphertext", system, () => system.decrypt(sealed.slice(0, 41))],
    ["crypto::Error::RNCryptorVersion", system, () => system.decrypt(withBytes(1))],
    ["crypto::Error::RNCryptorVersion", system, () => system.decrypt(withBytes(3))],
    ["crypto::Error::UnknownVersion", system, () => system.decrypt(withBytes(0))],
    ["crypto::Error::UnknownVersion", system, () => system.decrypt(withBytes(5))],
    ["crypto::Error::UnsupportedVersion", system, () => system.decrypt(withBytes(4, 2))],
    ["crypto::Error::Unknown", system, () => system.decrypt(withBytes(4, 1, 0, 0, 0))],
    ["crypto::Error::IncorrectPublicKeySize", vault, () => vault.exchangeSecret(new Uint8Array(31))],
    ["crypto::Error::Unknown", vault, () => vault.exchangeSecret(new Uint8Array(32))],
  ];
  for (const [name, asked, call] of cases) {
    assert.equal(call(), undefined, name);
    // Has to follow the call, because each call replaces the last error of its system.
    assert.equal(asked.getLastError(), errorCodes[name], name);
  }
  // The last failed call on this system left `Unknown` behind, which this success must replace.
  assert.ok(system.decrypt(sealed));
  assert.equal(system.getLastError(), errorCodes["crypto::Error::None"], "a success clears it");

  // Each of these fails while it is built. In the key pair only the private key is replaced, since
  // the size of the public one is checked first.
  const unusable: [name: keyof typeof errorCodes, CryptoSystem][] = [
    ["crypto::Error::IncorrectSecretKeySize", new FromEncryptionKey(new Uint8Array(16))],
    ["crypto::Error::IncorrectSaltSize", await FromPassword.create(Buffer.from("x"), new Uint8Array(8))],
    ["crypto::Error::IncorrectPrivateKeySize", new FromKeyPair({ ...noKey, privateKey: new Uint8Array() })],
    ["crypto::Error::IncompleteCiphertext", new ForOwner(owner, new Uint8Array())],
  ];
  for (const [name, asked] of unusable) {
    assert.equal(asked.getLastError(), errorCodes[name], `${name} from the start`);
    assert.equal(asked.encrypt(new Uint8Array()), undefined);
    // `encrypt` must hand back the stored reason and not put a general one in its place.
    assert.equal(asked.getLastError(), errorCodes[name], `${name} after a call`);
  }
});
