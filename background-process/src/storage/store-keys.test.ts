import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import { crashReporting } from "#shared/logger/logger.ts";
import { History } from "#shared/records/history.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { CryptoError, orRaise } from "../encryption/crypto-error.ts";
import { legacyPasswordCryptor } from "../encryption/legacy-cryptor.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { MigrationCryptor } from "../encryption/migration-cryptor.ts";
import type { Store } from "./store.ts";
import { TestCloud } from "./test-cloud.ts";
import { openStore, storeFolder, syncOptions, TEAM_VAULT, TestDevice } from "./test-device.ts";
import { getForChangePassword } from "./wire/password-change-record.ts";

const makeKey = () => LocalCryptoSystem.generateEncryptionKey();

/** Stores a value in every place that is encrypted. */
async function fill(store: Store): Promise<void> {
  const identity = { is_visible: false, username: "root", password: "password" };
  await store.setHost(
    new Host({ label: "own", ssh_config: { identity, mosh_server_command: "mosh-server" } }),
  );
  await store.setHost(
    new Host({
      ...TEAM_VAULT,
      label: "shared",
      credentials_mode: "credentials_sharing",
      ssh_config: { identity },
    }),
  );
  store.historyService.setHistory(
    new History({
      label: "session",
      connected_at: 1000,
      session_log_data: { name: "a.log", secretKey: "key" },
    }),
  );
  await store.teamMemberRepository.set({ id: 3, email: "member@example.com" });
  await store.personalDeviceKeyPairRepository.set({ private_key: "private" });
}

async function read(store: Store) {
  const [history] = store.historyService.getHistoryEntities();
  return {
    hosts: store.getHosts().map(({ label, ssh_config }) => [label, ssh_config?.identity?.password]),
    mosh: store.getHosts()[0]?.ssh_config?.mosh_server_command,
    history: [history?.label, history?.session_log_data?.secretKey],
    member: (await store.teamMemberRepository.getAll())[0]?.email,
    deviceKey: (await store.personalDeviceKeyPairRepository.getAll())[0]?.private_key,
  };
}

const filled = {
  hosts: [
    ["own", "password"],
    ["shared", "password"],
  ],
  mosh: "mosh-server",
  history: ["session", "key"],
  member: "member@example.com",
  deviceKey: "private",
};

test("a wrong key is refused, and the right one brings everything back", async (t) => {
  const folder = storeFolder(t);
  const cryptor = new LocalCryptoSystem(makeKey());
  const store = await openStore(t, folder, cryptor);
  await fill(store);
  store.database.close();
  t.after(crashReporting.start(() => {}));
  await assert.rejects(openStore(t, folder, new LocalCryptoSystem(makeKey())), CryptoError);
  assert.deepEqual(await read(await openStore(t, folder, cryptor)), filled);
});

test("without a key everything can be cleared, and any key is then accepted", async (t) => {
  const folder = storeFolder(t);
  const store = await openStore(t, folder, new LocalCryptoSystem(makeKey()));
  await fill(store);
  store.database.close();
  await store.init();
  assert.deepEqual([store.getHosts().length, store.hostsRepository.count()], [0, 0]);
  const { groups } = store.collections;
  assert.throws(() => groups.saveSyncData({ data: [], deletedIds: [1] }, store.collections, true));
  await store.clearAll();
  store.database.close();
  const fresh = await openStore(t, folder, new LocalCryptoSystem(makeKey()));
  assert.deepEqual([fresh.getHosts().length, fresh.historyRepository.getAll().length], [0, 0]);
});

test("a migration to the local key that is killed halfway leaves everything readable", async (t) => {
  const folder = storeFolder(t);
  const [localKey, password] = [makeKey(), "password of the device"];
  const salt = Buffer.alloc(8).toString("base64");
  const legacy = legacyPasswordCryptor(salt, salt, password);
  const local = new LocalCryptoSystem(localKey);
  const store = await openStore(t, folder, legacy);
  await fill(store);
  store.database.close();

  const path = import.meta.resolve("./store-keys.child.ts").slice("file://".length);
  const child = spawn(process.execPath, [path, folder.databasePath, folder.logs, localKey, password], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(child.stdout, "data");
  child.kill("SIGKILL");
  await once(child, "exit");

  // Open the store as the next start would, which finds a local key that is not marked as ready.
  const both = new MigrationCryptor(legacy, local);
  const next = await openStore(t, folder, both);
  assert.deepEqual(await read(next), filled);
  await next.updateCryptor(local, true);
  assert.deepEqual(await read(next), filled);
  for (const collection of next.cs) {
    for (const { attributes } of collection.models) orRaise(collection.readWhole(attributes));
  }
  for (const cryptor of [local, both]) {
    next.database.close();
    assert.deepEqual(await read(await openStore(t, folder, cryptor)), filled);
  }
  next.database.close();
  await assert.rejects(openStore(t, folder, legacy), CryptoError);
});

test("a value that cannot be decrypted is shown as empty but never overwritten with that", async (t) => {
  const device = await TestDevice.open(t, "here", new TestCloud(t), syncOptions("v5"));
  const { store } = device;
  const { identities } = store.collections;
  const host = new Host({
    label: "old",
    ssh_config: { identity: { username: "root", password: "password" } },
  });
  await store.setHost(host);
  const sound = [...identities.models][0]!.attributes.password as string;
  const damaged = `${sound.slice(0, -8)}AAAAAAA=`;
  const setStored = (password: string) =>
    identities.modifySome(
      () => true,
      () => ({ password }),
    );
  setStored(damaged);

  const reports: string[] = [];
  t.after(crashReporting.start(({ message }) => void reports.push(message)));
  const shown = store.getHost(host)!;
  assert.equal(shown.ssh_config?.identity?.password, null);
  shown.label = "new";
  shown.ssh_config!.identity!.username = "admin";
  await store.setHost(shown);
  assert.equal([...identities.models][0]!.attributes.password, damaged);

  // The identity is left out of the push, and so is its link, which would dangle. The rest is sent.
  for (let attempt = 0; attempt < 2; attempt++) {
    const { delete_sets: _, ...sets } = device.buildPush()!.body;
    const sizes = Object.entries(sets).map(([set, records]) => [set, records.length] as const);
    assert.deepEqual(Object.fromEntries(sizes.filter(([, size]) => size > 0)), {
      host_set: 1,
      sshconfig_set: 1,
    });
  }
  assert.equal(reports.filter((report) => report.includes("is not synchronised")).length, 1);
  const [model] = [...identities.models];
  assert.throws(
    () => getForChangePassword(model!, store.collections.hosts.cryptor, store.collections, device.options),
    CryptoError,
  );

  setStored(sound);
  assert.equal(store.getHost(host)?.ssh_config?.identity?.password, "password");
  assert.equal(device.buildPush()!.body.identity_set?.length, 1);

  setStored(damaged);
  await store.updateCryptor(new LocalCryptoSystem(makeKey()), true);
  assert.equal([...identities.models][0]!.attributes.password, damaged);
  assert.equal(reports.filter((report) => report.includes("reCrypt skipped")).length, 1);
});

test("a value that cannot be encrypted makes the save fail", async (t) => {
  const store = await openStore(t, storeFolder(t), new LocalCryptoSystem(makeKey()));
  const identity = new Identity({ username: "old" });
  await store.setIdentity(identity);
  class FailingCryptor extends LocalCryptoSystem {
    protected override encryptText(plain: string) {
      return plain === "new" ? new CryptoError("refused", 4) : super.encryptText(plain);
    }
  }
  const failing = new FailingCryptor(makeKey());
  await store.updateCryptor(failing, true);
  identity.username = "new";
  await assert.rejects(store.setIdentity(identity), { message: "refused" });
  assert.equal(store.getIdentity(identity)?.username, "old");
});
