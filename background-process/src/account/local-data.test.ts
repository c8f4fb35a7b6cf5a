import assert from "node:assert/strict";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { Host } from "#shared/records/host.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { CredentialsStorage } from "../encryption/credentials-storage.ts";
import { legacyLocalCryptor } from "../encryption/legacy-local-cryptor.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { createLocalKey } from "../encryption/local-key.ts";
import { MigrationCryptor } from "../encryption/migration-cryptor.ts";
import { SessionLogCleaner } from "../history/session-log-cleaner.ts";
import { SettingsCollection } from "../storage/local-tables/settings-collection.ts";
import { Store } from "../storage/store.ts";
import { LocalData } from "./local-data.ts";

async function makeDevice(t: TestContext) {
  const { userDataPath, sessionLogsPath } = useTestEnvironment(t);
  const databasePath = join(userDataPath, "store", "records.sqlite");
  const store = new Store({ databasePath }, new SessionLogCleaner(sessionLogsPath));
  t.after(() => store.database.close());
  const settings = new SettingsCollection(databasePath);
  await settings.initializeStorage();
  const open = () => new LocalData(store, settings, new CredentialsStorage()).open();
  return { store, settings, open };
}

test("a start reads all data, wherever the last run stopped in the migration to the local key", async (t) => {
  t.after(crashReporting.start(() => {}));
  const legacy = await legacyLocalCryptor();
  const local = new LocalCryptoSystem(await createLocalKey());
  for (const isMoved of [false, true]) {
    for (const hasUser of [false, true]) {
      LocalStorage.removeItem("local_key_is_ready");
      const { store, settings, open } = await makeDevice(t);
      if (hasUser) await settings.setDeprecatedUserStr("ada@example.com");
      await store.initWithCryptor(legacy);
      await store.setHost(new Host({ label: "before" }));
      await store.updateCryptor(new MigrationCryptor(legacy, local));
      await store.setHost(new Host({ label: "meanwhile" }));
      if (isMoved) await store.updateCryptor(local, true);
      store.database.close();

      await open();
      const labels = store.getHosts().map(({ label }) => label);
      assert.deepEqual(labels, ["before", "meanwhile"], `${isMoved}, ${hasUser}`);
      // Data that may be encrypted with the user's password is only migrated once that password is known.
      assert.equal(LocalStorage.getLocalKeyIsReady(), isMoved || !hasUser);
    }
  }
});

test("stored records never get a new key, also where the settings are lost that tell of theirs", async (t) => {
  const { store, open } = await makeDevice(t);
  await createLocalKey();
  await open();
  await store.setHost(new Host({ label: "before" }));
  store.database.close();
  for (const name of ["localKey", "local_key_is_ready", "local_key_vault"]) LocalStorage.removeItem(name);
  await assert.rejects(open(), { name: "DecryptionKeyNotFoundError", problem: "missing" });
  assert.equal(LocalStorage.getLocalKey(), null);
});
