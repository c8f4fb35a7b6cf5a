import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { utils } from "#native/libvellmar/crypto.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { DEFAULT_TEAM_VAULT_KEY } from "#shared/records/vault.ts";
import { CryptoError } from "./crypto-error.ts";
import { type Cryptor, TextCryptor } from "./cryptor.ts";
import { KeyPairCryptor, PasswordCryptor } from "./key-cryptors.ts";
import { LegacyBaseCryptor, legacyPasswordCryptor } from "./legacy-cryptor.ts";
import { LocalCryptoSystem } from "./local-crypto-system.ts";
import { MigrationCryptor } from "./migration-cryptor.ts";
import { RNCryptorError } from "./rncryptor.ts";
import { type EncryptionSchema, SyncCryptor } from "./sync-cryptor.ts";
import { PersonalV4Cryptor, TeamMemberCryptor, TeamOwnerCryptor } from "./vault-cryptors.ts";
import { VaultKeyMap } from "./vault-key-map.ts";

const base64 = (bytes: Uint8Array | string) => Buffer.from(bytes).toString("base64");
const salt = (byte: number) => base64(new Uint8Array(8).fill(byte));

function collectReports(t: TestContext): string[] {
  const reports: string[] = [];
  t.after(crashReporting.start(({ message }) => void reports.push(message)));
  return reports;
}

function makeKeyPair() {
  const { publicKey, privateKey } = utils.generateKeyPair();
  return { publicKey: base64(publicKey), privateKey: base64(privateKey) };
}

function openVault() {
  const [owner, member] = [makeKeyPair(), makeKeyPair()];
  const encryptedKey = new KeyPairCryptor(owner).encrypt(LocalCryptoSystem.generateEncryptionKey()) as string;
  const ownerCryptor = new TeamOwnerCryptor({ type: "owner", keyPair: owner, encryptedKey });
  const memberCryptor = new TeamMemberCryptor({
    type: "member",
    keyPair: { privateKey: member.privateKey, ownerPublicKey: owner.publicKey },
    encryptedKey: ownerCryptor.exchangeSecret(member.publicKey),
  });
  return { ownerCryptor, memberCryptor };
}

/** Each cryptor, paired with the one that must decrypt its output. */
async function allCryptors(): Promise<
  [writer: Pick<Cryptor, "encrypt">, reader: Pick<Cryptor, "decrypt">][]
> {
  const local = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());
  const legacy = legacyPasswordCryptor(salt(1), salt(2), "pässwörd");
  const personal = new PersonalV4Cryptor({ key: LocalCryptoSystem.generateEncryptionKey() });
  const { ownerCryptor, memberCryptor } = openVault();
  const password = { password: "pässwörd", encryptionSalt: salt(1), hmacSalt: salt(2) };
  const keyPairCryptor = new KeyPairCryptor(makeKeyPair());
  const passwordCryptor = await PasswordCryptor.create(password);
  const samePassword = await PasswordCryptor.create(password);
  const sealsBytes = (sealer: KeyPairCryptor): Pick<Cryptor, "encrypt"> =>
    ({ encrypt: (text: string) => sealer.encrypt(base64(text)) }) as Cryptor;
  const opensBytes = (opener: KeyPairCryptor): Pick<Cryptor, "decrypt"> =>
    ({
      decrypt: (sealed: string) => {
        const opened = opener.decrypt(sealed);
        return CryptoError.is(opened) ? opened : Buffer.from(opened, "base64").toString();
      },
    }) as Cryptor;
  return [
    [local, local],
    [legacy, legacyPasswordCryptor(salt(1), salt(2), "pässwörd")],
    [local, new MigrationCryptor(legacy, local)],
    [legacy, new MigrationCryptor(legacy, local)],
    [personal, personal],
    [ownerCryptor, memberCryptor],
    [memberCryptor, ownerCryptor],
    [sealsBytes(keyPairCryptor), opensBytes(keyPairCryptor)],
    [sealsBytes(passwordCryptor), opensBytes(samePassword)],
  ];
}

test("every cryptor decrypts what it encrypted, and returns an error for a tampered text", async (t) => {
  collectReports(t);
  for (const [index, [writer, reader]] of (await allCryptors()).entries()) {
    for (const text of ["", "Grüße, 世界", "ü".repeat(500_000)]) {
      const sealed = writer.encrypt(text) as string;
      assert.notEqual(sealed, text);
      assert.equal(reader.decrypt(sealed), text, `cryptor ${index}`);
    }
    const sealed = Buffer.from(writer.encrypt("secret") as string, "base64");
    for (let bit = 0; bit < sealed.length * 8; bit++) {
      const damaged = Buffer.from(sealed);
      damaged[bit >> 3]! ^= 1 << (bit & 7);
      const opened = reader.decrypt(damaged.toString("base64"));
      assert.ok(CryptoError.is(opened), `cryptor ${index}, bit ${bit}`);
      assert.equal(String(opened), "", "shown as nothing");
    }
    if (writer instanceof TextCryptor) assert.equal(writer.encrypt(null), null);
    if (reader instanceof TextCryptor) assert.equal(reader.decrypt(null), null);
  }
});

test("the legacy cryptor decrypts the format's published test vectors", () => {
  const vectors: [password: string, salts: [string, string], plain: string, sealed: string][] = [
    [
      "a",
      ["0000000000000000", "0000000000000000"],
      "",
      "03010000000000000000000000000000000000000000000000000000000000000000b3039be31cd7ece5e754f5c8da17003666313ae8a89ddcf8e3cb41fdc130b2329dbe07d6f4d32c34e050c8bd7e933b12",
    ],
    [
      "thepassword",
      ["0001020304050607", "0102030405060708"],
      "01",
      "03010001020304050607010203040506070802030405060708090a0b0c0d0e0f0001a1f8730e0bf480eb7b70f690abf21e029514164ad3c474a51b30c7eaa1ca545b7de3de5b010acbad0a9a13857df696a8",
    ],
    [
      "thepassword",
      ["0102030405060700", "0203040506070801"],
      "0123456789abcdef",
      "030101020304050607000203040506070801030405060708090a0b0c0d0e0f0001020e437fe809309c03fd53a475131e9a1978b8eaef576f60adb8ce2320849ba32d742900438ba897d22210c76c35c849df",
    ],
  ];
  for (const [password, salts, plain, sealed] of vectors) {
    const [encryption, hmac] = salts.map((hex) => Buffer.from(hex, "hex").toString("base64")) as [
      string,
      string,
    ];
    const cryptor = legacyPasswordCryptor(encryption, hmac, password).getCryptor();
    assert.equal(cryptor.decrypt(Buffer.from(sealed, "hex")).toString("hex"), plain);
  }
  assert.equal(
    LegacyBaseCryptor.generateHash("abc"),
    "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad",
  );
});

test("the legacy cryptor reports what it could not decrypt, without leaking its secrets", () => {
  const cryptor = legacyPasswordCryptor(salt(1), salt(2), "password");
  const sodiumText = new PersonalV4Cryptor({ key: LocalCryptoSystem.generateEncryptionKey() }).encrypt(
    "x",
  ) as string;
  const otherText = legacyPasswordCryptor(salt(1), salt(2), "other").encrypt("x") as string;
  const cases: [sealed: string, message: string, version: number][] = [
    [sodiumText, "RNCryptor has tried to decrypt a Sodium encrypted message", 4],
    [otherText, "RNCryptor decryption has failed", 3],
    ["no cipher text", "RNCryptor has got a ciphertext with an unknown version", 0],
  ];
  for (const [sealed, message, version] of cases) {
    const error = cryptor.decrypt(sealed) as CryptoError;
    assert.deepEqual([error.message, error.cryptorVersion], [message, version]);
    assert.ok(error.parentError instanceof RNCryptorError);
  }
  assert.equal(cryptor.decrypt(""), "");
  assert.equal(cryptor.decrypt(7 as never), 7, "old stores hold numbers");

  const wrongSalts = legacyPasswordCryptor(salt(1), "", "password").encrypt("x") as CryptoError;
  assert.equal(wrongSalts.message, "RNCryptor encryption has failed");
  const { encryptionKey, hmacKey } = cryptor.getCryptor().settings;
  const settings = JSON.stringify(cryptor.getSettings());
  assert.ok(settings.includes(salt(1)) && !settings.includes(encryptionKey) && !settings.includes(hmacKey));
});

test("unusable vault keys are reported once, and every call returns that error", (t) => {
  const reports = collectReports(t);
  const { ownerCryptor } = openVault();
  const [stranger, owner] = [makeKeyPair(), makeKeyPair()];
  const cryptor = new TeamMemberCryptor({
    type: "member",
    keyPair: { privateKey: stranger.privateKey, ownerPublicKey: owner.publicKey },
    encryptedKey: ownerCryptor.exchangeSecret(stranger.publicKey),
  });
  assert.ok(cryptor.initializationError);
  assert.equal(cryptor.encrypt("a"), cryptor.initializationError);
  assert.equal(cryptor.decrypt("b"), cryptor.initializationError);
  assert.equal(reports.length, 1);

  assert.equal(ownerCryptor.exchangeSecretSafe("AAAA").ok, false);
  assert.match(reports[1]!, /^Exchange secret has failed with error: incorrect public key size/);
});

test("a damaged text or a misplaced encryption on the device is reported", (t) => {
  const reports = collectReports(t);
  const local = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());
  assert.ok(CryptoError.is(local.decrypt("damaged")));
  assert.ok(CryptoError.is(new LocalCryptoSystem("").encrypt("x")));
  const migration = new MigrationCryptor(legacyPasswordCryptor(salt(1), salt(2), "x"), local);
  assert.equal(local.decrypt(migration.encrypt("late") as string), "late");
  const expected = [
    /^LocalCryptoSystem\.decrypt has failed with error: incomplete ciphertext/,
    /^LocalCryptoSystem\.encrypt has failed with error: incorrect secret key size/,
    /^MigrationCryptor must not encrypt anything/,
  ];
  assert.equal(reports.length, expected.length);
  for (const [index, pattern] of expected.entries()) assert.match(reports[index]!, pattern);
});

test("each record is encrypted with the key of its own vault, or not at all", () => {
  const [legacy, personal, custom, teamDefault] = ["legacy", "personal", "custom", "default"].map(
    (name) =>
      ({ cryptoName: name, encrypt: (text) => `${name}(${text})`, decrypt: (text) => text }) as Cryptor,
  ) as [Cryptor, Cryptor, Cryptor, Cryptor];
  const vaults = new VaultKeyMap([
    [5, custom],
    [9, teamDefault],
  ]).markAsDefault(9);
  const full = new SyncCryptor(legacy, personal, vaults);
  const alone = new SyncCryptor(legacy);

  const personalConfig = { is_shared: false, encrypted_with: null };
  const cases: [
    SyncCryptor,
    EncryptionSchema,
    { is_shared: boolean; encrypted_with: number | null },
    string,
  ][] = [
    [full, "v3", personalConfig, "legacy(x)"],
    [full, "v5", personalConfig, "personal(x)"],
    [full, "v3", { is_shared: true, encrypted_with: 5 }, "custom(x)"],
    [full, "v5", { is_shared: false, encrypted_with: 5 }, "custom(x)"],
    [full, "v5", { is_shared: true, encrypted_with: null }, "default(x)"],
    [full, "v5", { is_shared: true, encrypted_with: 9 }, "default(x)"],
    [
      full,
      "v5",
      { is_shared: true, encrypted_with: 6 },
      "An individual user has tried to encrypt team data (encryption schema: 5)",
    ],
    [
      alone,
      "v3",
      { is_shared: true, encrypted_with: null },
      "An individual user has tried to encrypt team data (encryption schema: 3)",
    ],
    [
      alone,
      "v5",
      personalConfig,
      "A non-migrated individual user has tried to encrypt data with encryption schema 5",
    ],
  ];
  for (const [cryptor, schema, config, expected] of cases) {
    const encrypt = () => (schema === "v3" ? cryptor.encryptV3("x", config) : cryptor.encryptV5("x", config));
    if (expected.endsWith("(x)")) assert.equal(encrypt(), expected);
    else assert.throws(encrypt, (error) => CryptoError.is(error) && error.message === expected);
  }
  assert.equal(full.vaults?.get(DEFAULT_TEAM_VAULT_KEY), teamDefault);
});
