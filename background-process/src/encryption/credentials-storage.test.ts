import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import type { Keytar } from "#native/keytar/keytar.ts";
import { deviceSettings } from "#shared/device-settings/device-settings.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { CredentialsStorage } from "./credentials-storage.ts";
import { LocalCryptoSystem } from "./local-crypto-system.ts";
import { migrateLocalKeyInKeychain } from "./migrate-local-key-in-keychain.ts";
import { MigrationLog } from "./migration-log.ts";
import { SystemKeychain } from "./system-keychain.ts";

const cryptor = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());
const rnCryptorSet = { encryptionKey: "ek", hmacKey: "hk", encryptionSalt: "es", hmacSalt: "hs" };
const keySet = { privateKey: "priv", publicKey: "pub", personalKey: "personal" };

/** Opens the storage as after a restart: nothing in memory, everything from disk. */
function openStorage(): CredentialsStorage {
  const storage = new CredentialsStorage();
  storage.setLocalCryptoSystem(cryptor);
  return storage;
}

beforeEach(() => {
  for (const key of Object.keys(deviceSettings.getTexts())) deviceSettings.removeItem(key);
});

test("reports how much of the account a restart restores", () => {
  const storage = openStorage();
  storage.setRNCryptorSet(rnCryptorSet);
  storage.setKeySet(keySet);
  assert.equal(storage.passwordRememberStatus(), "not-remembered");
  storage.setApiKey("token");
  assert.equal(storage.passwordRememberStatus(), "remembered");
  storage.removeCredential("personalKey", false);
  assert.equal(storage.passwordRememberStatus(), "remembered-without-sharing");
  assert.equal(storage.getPersonalV4Credentials()?.key, "personal", "still there for this run");

  const afterRestart = openStorage();
  assert.equal(afterRestart.getApiKey(), "token");
  assert.deepEqual(afterRestart.getPersonalV3Credentials(), {
    encryptionKey: "ek",
    hmacKey: "hk",
    salts: { encryption: "es", hmac: "hs" },
  });
  assert.equal(afterRestart.getPersonalV4Credentials(), null);
  assert.deepEqual(afterRestart.getKeyPair(), { privateKey: "priv", publicKey: "pub" });

  storage.deleteAllPersistedCredentials();
  assert.equal(storage.getApiKey(), "token");
  assert.equal(storage.passwordRememberStatus(), "not-remembered");
  assert.deepEqual(deviceSettings.getTexts(), {});

  storage.deleteAllCredentials();
  storage.setApiKey("of the next user");
  assert.equal(openStorage().getApiKey(), "of the next user");
});

test("a damaged entry does not affect the others, and one that cannot be encrypted is not stored", (t) => {
  t.after(crashReporting.start(() => {}));
  const storage = openStorage();
  storage.setRNCryptorSet({ ...rnCryptorSet, unknown: "x" } as typeof rnCryptorSet);
  storage.setApiKey("token");
  assert.equal(LocalStorage.getItem("unknown"), null);
  LocalStorage.setCredential("hmacSalt", "damaged");
  const before = deviceSettings.getTexts();

  const afterRestart = openStorage();
  assert.equal(afterRestart.getApiKey(), "token");
  assert.equal(afterRestart.getSalts(), null);
  assert.equal(afterRestart.passwordRememberStatus(), "remembered-without-sharing");
  assert.deepEqual(deviceSettings.getTexts(), before, "nothing was overwritten");

  const broken = new CredentialsStorage();
  broken.setLocalCryptoSystem(new LocalCryptoSystem("no key"));
  broken.setApiKey("new token");
  assert.equal(LocalStorage.getCredential("apiKey"), null);
  assert.equal(broken.getApiKey(), "new token");
});

test("the old key store entry of the local key is migrated once, and retried after a failure", async (t) => {
  t.after(crashReporting.start(() => {}));
  const fail = async () => {
    throw new Error("The key store is locked.");
  };
  const old = async () => [{ account: "localKey", password: "old key" }];
  const stored: string[] = [];
  const empty: Keytar = {
    getPassword: async () => null,
    findCredentials: old,
    setPassword: async (...args) => void stored.push(args.join(" ")),
    deletePassword: async () => false,
  };
  const cases: [Partial<Keytar>, string][] = [
    [{ getPassword: async () => "current", findCredentials: fail }, "skipped"],
    [{ getPassword: fail }, "skipped"],
    [{ findCredentials: fail }, "skipped"],
    [{ findCredentials: async () => [{ account: "other", password: "x" }] }, "skipped"],
    [{ setPassword: fail }, "failed"],
    [{}, "migrated"],
  ];
  for (const [behaviour, expected] of cases) {
    const keychain = new SystemKeychain("vellmar", { ...empty, ...behaviour });
    assert.equal(await migrateLocalKeyInKeychain(keychain, "localKey"), expected);
  }
  assert.deepEqual(stored, ["vellmar localKey old key"]);

  const log = new MigrationLog();
  assert.equal(log.hasSnapLocalKeyMigration(), false);
  log.addSnapLocalKeyMigration();
  log.addSnapLocalKeyMigration();
  assert.deepEqual(new MigrationLog().getMigrationsAll(), ["snapLocalKey"]);
  assert.ok(log.hasSnapLocalKeyMigration() && !log.hasKeyStoreCleanupMigration());
});
