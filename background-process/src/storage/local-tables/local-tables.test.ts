import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { CryptoError } from "../../encryption/crypto-error.ts";
import { LocalCryptoSystem } from "../../encryption/local-crypto-system.ts";
import { Database } from "../database/database.ts";
import { openStore, storeFolder } from "../test-device.ts";
import { DatabaseMetadataRepository } from "./database-metadata-repository.ts";
import { SettingsCollection } from "./settings-collection.ts";
import { StorageIntegrityDetector } from "./storage-integrity-detector.ts";

const makeCryptor = () => new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());

test("a mismatch between the device settings and the database is noticed once", async (t) => {
  const reports: string[] = [];
  t.after(crashReporting.start(({ message }) => void reports.push(message)));
  const { databasePath, folder } = storeFolder(t);
  const database = new Database(databasePath);
  t.after(() => database.close());
  const repository = new DatabaseMetadataRepository(database);
  const detect = async () => (await new StorageIntegrityDetector(repository).detect())?.kind ?? null;
  const stamp = (own: number | null, stored: number) => {
    if (own === null) LocalStorage.removeItem("initialization_timestamp");
    else LocalStorage.setInitializationTimestamp(own);
    return repository.setInitTimestamp(stored);
  };

  assert.equal(await detect(), null);
  assert.equal(LocalStorage.getInitializationTimestamp(), await repository.getInitTimestamp());
  for (const [change, kind] of [
    [() => stamp(1, 2), "marker-mismatch"],
    [() => stamp(null, 2), "missing-local-storage-marker"],
    [
      () =>
        database
          .openTables("databaseMetadata", [{ version: 1, tables: { databaseMetadata: "&key" } }])
          .databaseMetadata!.clear(),
      "missing-database-marker",
    ],
  ] as const) {
    await change();
    assert.deepEqual([await detect(), await detect()], [kind, null]);
  }
  assert.equal(reports.length, 3);

  writeFileSync(join(folder, "damaged"), "not a database".repeat(100));
  const damaged = new DatabaseMetadataRepository(new Database(join(folder, "damaged")));
  assert.equal(await new StorageIntegrityDetector(damaged).detect(), null);
  assert.match(reports.at(-1)!, /^Storage integrity detection failed/);
});

test("the account's settings survive a restart, and a failed write leaves them unchanged", async (t) => {
  const folder = storeFolder(t);
  const open = async () => {
    const settings = new SettingsCollection(folder.databasePath);
    await settings.initializeStorage();
    return settings;
  };
  const settings = await open();
  const { database } = await openStore(t, folder, makeCryptor());
  assert.deepEqual(
    [settings.getDeprecatedAuthorizedFeatures(), settings.getDeprecatedLastSync(), settings.isSyncingKeys()],
    [{}, undefined, false],
  );
  await settings.setSettings({ synchronize_key: true, updated_at: "2024-01-01T00:00:00" });
  await settings.setDeprecatedLastSync(5);
  await settings.setDeprecatedTeamInfo({ owner: "owner@example.com", owner_id: 3 });
  database.close();

  const reopened = await open();
  assert.deepEqual([reopened.isSyncingKeys(), reopened.getDeprecatedLastSync()], [true, 5]);
  const { page_count } = database.connection.prepare("PRAGMA page_count").get()!;
  database.connection.exec(`PRAGMA max_page_count = ${page_count}`);
  await assert.rejects(reopened.setSettings({ color_scheme: "x".repeat(100_000) }), /full/);
  assert.equal(reopened.getSettings()?.color_scheme, undefined);
  database.connection.exec("PRAGMA max_page_count = 100000");

  await reopened.clearData();
  await reopened.setDeprecatedLastSync(6);
  assert.equal(reopened.getDeprecatedLastSync(), undefined);
  assert.deepEqual(reopened.getDeprecatedUserTeamStatus(), {
    isTeam: null,
    isOwner: null,
    teamOwnerEmail: "",
    teamOwnerId: -1,
  });
});

test("the team's e-mail addresses and the device's key are stored encrypted", async (t) => {
  const folder = storeFolder(t);
  const store = await openStore(t, folder, makeCryptor());
  const { teamMemberRepository, teamInviteRepository, personalDeviceKeyPairRepository, database } = store;
  const member = { id: 3, email: "member@example.com", role: "Editor" };
  assert.deepEqual(await teamMemberRepository.set(member), { ...member, local_id: 3 });
  const keyPair = await personalDeviceKeyPairRepository.set({ private_key: "private", id: 8 });
  assert.deepEqual(await personalDeviceKeyPairRepository.getAll(), [keyPair]);
  assert.deepEqual([keyPair.local_id, keyPair.private_key], [1, "private"]);
  const rows = database.connection
    .prepare(
      'SELECT "$row" AS row FROM "teamMembers.teamMembers" UNION ALL SELECT "$row" FROM "personalDeviceKeyPair.personalDeviceKeyPair"',
    )
    .all();
  assert.equal(rows.length, 2);
  for (const { row } of rows)
    assert.doesNotMatch(Buffer.from(row as Uint8Array).toString("latin1"), /member@|private/);

  class RefusingCryptor extends LocalCryptoSystem {
    protected override encryptText() {
      return new CryptoError("refused", 4);
    }
  }
  teamInviteRepository.setCryptor(new RefusingCryptor(LocalCryptoSystem.generateEncryptionKey()));
  await assert.rejects(
    teamInviteRepository.set({ id: 1, email: "a" }),
    /^Error: Can not encrypt DB team invite item$/,
  );
  assert.deepEqual(await teamInviteRepository.getAll(), []);
});
