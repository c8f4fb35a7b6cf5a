// Judges the speed and the memory of the record store by ratios within one run: node bench/record-store.ts
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { LocalCryptoSystem } from "../background-process/src/encryption/local-crypto-system.ts";
import { SessionLogCleaner } from "../background-process/src/history/session-log-cleaner.ts";
import { Store } from "../background-process/src/storage/store.ts";

const HOST_COUNT = 20_000;
const SMALL_COUNT = 200;
const HOSTS_IN_GROUP = 10;
const ANSWERED_RECORDS = 10;
const ROUNDS = 7;
const SAVES_IN_ROUND = 50;

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");
const folder = mkdtempSync(join(tmpdir(), "v-"));
process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
const cryptor = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());

const pathOf = (hostCount: number) => join(folder, String(hostCount), "records.sqlite");

async function openStore(hostCount: number): Promise<Store> {
  const store = new Store({ databasePath: pathOf(hostCount) }, new SessionLogCleaner(folder));
  await store.initWithCryptor(cryptor);
  return store;
}

/** Hosts as people have them: a few fields of their own, a login, a tag, and a group that says the rest. */
async function fillStore(hostCount: number): Promise<Store> {
  const store = await openStore(hostCount);
  const saves: Promise<void>[] = [];
  store.database.transaction(() => {
    let group = new Group();
    for (let number = 0; number < hostCount; number++) {
      if (number % HOSTS_IN_GROUP === 0) {
        const ssh_config = { port: 2200, identity: { is_visible: false, username: "admin" } };
        group = new Group({ label: `group ${number}`, ssh_config });
        saves.push(store.setGroup(group));
      }
      saves.push(store.setHost(makeHost(number, group)));
    }
  });
  await Promise.all(saves);
  return store;
}

function makeHost(number: number, group: Group): Host {
  return new Host({
    address: `host-${number}.example`,
    label: `Host ${number}`,
    os_name: "debian",
    group,
    tags: ["production"],
    ssh_config: { identity: { is_visible: false, username: "root", password: `password ${number}` } },
  });
}

/** The fastest of several rounds: whatever else the machine does can only add to it. */
async function fastest(work: () => unknown, rounds = ROUNDS): Promise<number> {
  let time = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await work();
    time = Math.min(time, performance.now() - start);
  }
  return time;
}

let hasFailed = false;

function judge(what: string, value: number, against: number, limit: number, unit: string): void {
  const ratio = value / against;
  hasFailed ||= !(ratio <= limit);
  const figures = `${value.toFixed(1)} ${unit} against ${against.toFixed(1)} ${unit}`;
  console.log(
    `${ratio <= limit ? "ok  " : "FAIL"} ${what}: ${ratio.toFixed(2)} (at most ${limit}; ${figures})`,
  );
}

/** Writes all hosts, as the store and as a bare statement do it. */
async function judgeBulkWrite(store: Store): Promise<void> {
  const { hosts } = store.collections;
  const ours = await fastest(() => {
    hosts.modifySome(
      () => true,
      () => ({ status: "UPDATE_FAILED" }),
    );
  });
  store.database.close();
  const bare = new DatabaseSync(pathOf(HOST_COUNT));
  bare.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;");
  const rows = bare.prepare('SELECT "$key" AS key, "$row" AS row, id, status FROM "hosts.hosts"').all();
  const statement = bare.prepare('INSERT OR REPLACE INTO "hosts.hosts" VALUES (?, ?, ?, ?)');
  const theirs = await fastest(() => {
    bare.exec("BEGIN IMMEDIATE");
    for (const { key, row, id, status } of rows) statement.run(key!, row!, id!, status!);
    bare.exec("COMMIT");
  });
  bare.close();
  judge("a bulk write, against bare SQLite", ours, theirs, 3, "ms");
}

async function judgeReading(store: Store): Promise<void> {
  const sealed = [...store.cs].flatMap((collection) =>
    [...collection.models].flatMap(({ attributes }) => {
      const { cryptoFields = [], sodiumCryptoFields = [] } = collection.definition;
      return [...cryptoFields, ...sodiumCryptoFields].flatMap(
        (field) => (attributes[field] as string | null) ?? [],
      );
    }),
  );
  const decrypting = await fastest(() => {
    for (const text of sealed) cryptor.decrypt(text);
  });
  const reading = await fastest(() => store.getHosts());
  judge("getHosts, against decrypting every text once", reading, decrypting, 3, "ms");
}

async function timeToSave(store: Store): Promise<number> {
  const hosts = [...store.collections.hosts.models]
    .slice(0, SAVES_IN_ROUND)
    .map(({ attributes }) => attributes);
  let round = 0;
  const time = await fastest(async () => {
    round++;
    for (const reference of hosts) {
      const host = store.getHost(reference)!;
      host.label = `${host.address} ${round}`;
      await store.setHost(host);
    }
  });
  return time / hosts.length;
}

/** An answer as it comes with every sync: a few records that others have changed. */
async function timeToAnswer(store: Store): Promise<number> {
  const { hosts } = store.collections;
  let round = 0;
  const time = await fastest(() => {
    for (let answer = 0; answer < SAVES_IN_ROUND; answer++) {
      round++;
      const data = Array.from({ length: ANSWERED_RECORDS }, (_, index) => ({
        id: index + 1,
        label: `received ${round}`,
        address: "192.0.2.1",
      }));
      hosts.saveSyncData({ data }, store.collections, true);
    }
  });
  return time / SAVES_IN_ROUND;
}

async function judgeMemory(): Promise<void> {
  collectGarbage();
  const before = process.memoryUsage().heapUsed;
  const store = await openStore(HOST_COUNT);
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
  judge("the heap, against the bytes loaded", heap / 1e6, loaded / 1e6, 4, "MB");
  store.database.close();
}

/** Leaves nothing of the store in memory but the time it took. */
async function judgeSpeed(): Promise<void> {
  const [small, large] = [await fillStore(SMALL_COUNT), await fillStore(HOST_COUNT)];
  await judgeReading(large);
  judge("saving a host among 20,000, against 200", await timeToSave(large), await timeToSave(small), 2, "ms");
  judge(
    "saving an answer among 20,000, against 200",
    await timeToAnswer(large),
    await timeToAnswer(small),
    2,
    "ms",
  );
  await judgeBulkWrite(large);
  small.database.close();
}

await judgeSpeed();
await judgeMemory();
process.exitCode = hasFailed ? 1 : 0;
