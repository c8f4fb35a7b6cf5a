// Measures the record store's speed and memory as ratios within one run: node bench/record-store.ts
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { saveManyHosts } from "#testing/many-hosts.ts";
import { LocalCryptoSystem } from "../background-process/src/encryption/local-crypto-system.ts";
import { SessionLogCleaner } from "../background-process/src/history/session-log-cleaner.ts";
import { Store } from "../background-process/src/storage/store.ts";
import { compare, judge } from "./support/judge.ts";

/**
 * Two stores, with 200 and 20,000 hosts, are filled in a temporary folder, and each task is timed
 * against a simpler or smaller counterpart. Saves and sync answers compare the two sizes, while
 * reading and bulk writing compare the large store with bare decryption and bare SQLite. The
 * memory test then opens the large database again from disk, so it depends on the speed test
 * having filled and closed it. All stores share one key, without which the reopened records could
 * not be read.
 */
const HOST_COUNT = 20_000;
const SMALL_COUNT = 200;
const ANSWERED_RECORDS = 10;
const SAVES_IN_ROUND = 50;

// The flag has to be set before the new context is made, since only contexts created afterwards
// have gc.
setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");
const folder = mkdtempSync(join(tmpdir(), "v-"));
// Exit handlers can't wait for promises, hence the synchronous removal. It also runs after an
// uncaught error.
process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
const cryptor = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());

/**
 * Each size has a folder of its own, and the same count leads back to the same database.
 */
const pathOf = (hostCount: number) => join(folder, String(hostCount), "records.sqlite");

async function openStore(hostCount: number): Promise<Store> {
  const store = new Store({ databasePath: pathOf(hostCount) }, new SessionLogCleaner(folder));
  await store.initWithCryptor(cryptor);
  return store;
}

async function fillStore(hostCount: number): Promise<Store> {
  const store = await openStore(hostCount);
  await saveManyHosts(store, hostCount);
  return store;
}

/** Writes all hosts, once through the store and once with a bare SQL statement. */
async function judgeBulkWrite(store: Store): Promise<void> {
  // VACUUM INTO refuses a file that already has content, so this function can run once per folder.
  const copy = join(folder, "copy.sqlite");
  store.database.connection.exec(`VACUUM INTO '${copy}'`);
  const bare = new DatabaseSync(copy);
  // How long a commit waits for the disk depends on these settings. The synchronous level belongs
  // to a connection, so the copy doesn't bring it along.
  bare.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;");
  const rows = bare.prepare('SELECT "$key" AS key, "$row" AS row, id, status FROM "hosts.hosts"').all();
  // Without column names, the values have to follow the table's own column order.
  const statement = bare.prepare('INSERT OR REPLACE INTO "hosts.hosts" VALUES (?, ?, ?, ?)');
  const writeAll = () => {
    store.collections.hosts.modifySome(
      () => true,
      () => ({ status: "UPDATE_FAILED" }),
    );
  };
  const writeBare = () => {
    // One transaction for all rows; otherwise each statement would commit by itself and the
    // baseline would be far slower.
    bare.exec("BEGIN IMMEDIATE");
    for (const { key, row, id, status } of rows) statement.run(key!, row!, id!, status!);
    bare.exec("COMMIT");
  };
  judge("a bulk write, against bare SQLite", await compare(writeAll, writeBare), 3);
  bare.close();
}

async function judgeReading(store: Store): Promise<void> {
  // Gathers the text of each encrypted field in each collection. A null field turns into an empty
  // array, which flatMap drops, so decryptAll gets strings only.
  const sealed = [...store.cs].flatMap((collection) =>
    [...collection.models].flatMap(({ attributes }) => {
      const { cryptoFields = [], sodiumCryptoFields = [] } = collection.definition;
      return [...cryptoFields, ...sodiumCryptoFields].flatMap(
        (field) => (attributes[field] as string | null) ?? [],
      );
    }),
  );
  const decryptAll = () => {
    for (const text of sealed) cryptor.decrypt(text);
  };
  judge("getHosts, against decrypting every text once", await compare(() => store.getHosts(), decryptAll), 3);
}

/** Renames a few hosts, each in a save of its own. */
function savesIn(store: Store): () => Promise<void> {
  const hosts = [...store.collections.hosts.models].slice(0, SAVES_IN_ROUND);
  let round = 0;
  return async () => {
    // The number makes each label new: an address "a.example" gives "a.example 1", then "a.example
    // 2". A save therefore has a change to write in each round.
    round++;
    for (const { attributes } of hosts) {
      const host = store.getHost(attributes)!;
      host.label = `${host.address} ${round}`;
      await store.setHost(host);
    }
  };
}

/** Typical sync responses: a few records that other devices have changed. */
function answersTo(store: Store): () => void {
  const { hosts } = store.collections;
  // Counts on across calls: the first call uses 1 to 50, the second 51 to 100, so no answer
  // repeats an earlier label.
  let answer = 0;
  return () => {
    for (let count = 0; count < SAVES_IN_ROUND; count++) {
      answer++;
      // Ids run from 1 to 10 in each answer, so the 50 answers of a call carry 500 records for the
      // same ten ids.
      const data = Array.from({ length: ANSWERED_RECORDS }, (_, index) => ({
        id: index + 1,
        label: `received ${answer}`,
        address: "192.0.2.1",
      }));
      hosts.saveSyncData({ data }, store.collections, true);
    }
  };
}

async function judgeMemory(): Promise<void> {
  // Leftovers of the speed test have to go first. If they were freed during the measurement, the
  // growth would come out too small.
  collectGarbage();
  const before = process.memoryUsage().heapUsed;
  const store = await openStore(HOST_COUNT);
  // The store is still used below, so this collection leaves it alone and removes only what
  // loading left behind.
  collectGarbage();
  const heap = process.memoryUsage().heapUsed - before;
  let loaded = 0;
  for (const { dbName } of store.cs) {
    const table = `"${dbName}.${dbName}"`;
    const { bytes } = store.database.connection
      .prepare(`SELECT total(length("$row")) AS bytes FROM ${table}`)
      .get()!;
    loaded += Number(bytes);
  }
  judge("the heap, against the bytes loaded", [heap / 1e6, loaded / 1e6], 4, "MB");
  store.database.close();
}

/** A separate function, so that the store can be garbage-collected afterwards. */
async function judgeSpeed(): Promise<void> {
  const [small, large] = [await fillStore(SMALL_COUNT), await fillStore(HOST_COUNT)];
  await judgeReading(large);
  judge(
    `${SAVES_IN_ROUND} saves among 20,000 hosts, against 200`,
    await compare(savesIn(large), savesIn(small)),
    2,
  );
  judge(
    `${SAVES_IN_ROUND} answers among 20,000 hosts, against 200`,
    await compare(answersTo(large), answersTo(small)),
    2,
  );
  // Last, because it changes the status of every host in the large store.
  await judgeBulkWrite(large);
  for (const store of [small, large]) store.database.close();
}

await judgeSpeed();
await judgeMemory();
