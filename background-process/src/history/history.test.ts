import assert from "node:assert/strict";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { HttpError } from "#shared/errors.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { History } from "#shared/records/history.ts";
import { Host } from "#shared/records/host.ts";
import type { SessionLogStatus } from "#shared/records/statuses.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { SyncOptionsCryptor } from "../encryption/sync-options-cryptor.ts";
import type { Store } from "../storage/store.ts";
import { openStore, storeFolder, syncOptions, TEAM_VAULT } from "../storage/test-device.ts";
import type { HistoryRow } from "./history-row.ts";
import { HistorySynchronizer } from "./history-synchronizer.ts";
import type { LogSetRecord } from "./history-tables.ts";
import type { HistoryApi, HistoryItem, HistorySyncRequest, ReceivedHistoryItem } from "./history-wire.ts";
import { SessionLogCleaner } from "./session-log-cleaner.ts";

const options = syncOptions("v5");
const sealText = (text: string) => new SyncOptionsCryptor(options).encrypt(text) as string;

/** A fake of the cloud service's history API, which accepts only a few items at a time. */
class HistoryPeer implements HistoryApi {
  readonly requests: HistorySyncRequest[] = [];
  readonly items: ReceivedHistoryItem[] = [];
  logs: LogSetRecord[] = [];
  #limit: number;

  constructor(limit: number) {
    this.#limit = limit;
  }

  async syncHistory(request: HistorySyncRequest) {
    this.requests.push(request);
    const sent = request.historyconnection_set;
    if (sent.length > this.#limit) throw new HttpError({ status: 413 });
    const created = sent.map((item) => ({ ...item, id: this.items.length + sent.indexOf(item) + 1 }));
    this.items.push(...created.map(({ local_id: _, ...item }) => item));
    const others = this.items.filter(
      ({ id }) => id > (request.history_last_id ?? 0) && !created.some((item) => item.id === id),
    );
    return {
      historyconnection_set: [...others, ...created],
      hostinteraction_set: [],
      deleted_historyconnection_set: [],
      log_set: this.logs,
      deleted_log_set: [],
      device_set: [{ id: 1, name: "laptop" }],
      revision: this.requests.length,
    };
  }
}

async function makeStore(t: TestContext) {
  const folder = storeFolder(t);
  const store = await openStore(t, folder, new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey()));
  return { store, logs: folder.logs };
}

/** What the sync service does in one run. */
async function sync(store: Store, peer: HistoryPeer, meanwhile?: () => void): Promise<void> {
  const unsynced = store.historyService.getUnsyncedDBHistories()!;
  const result = await new HistorySynchronizer(peer, store).sync(options, unsynced, store.getHosts());
  meanwhile?.();
  await store.historyService.removeSessionLogsAfterSync(result.deletedLogSet, result.deleted);
  store.historyRepository.gotSynced({ ...result, syncVersionUpgrade: unsynced.syncVersionUpgrade });
}

function connect(store: Store, logs: string, number: number): number {
  const name = `${number}.log`;
  writeFileSync(join(logs, name), "recording");
  const history = new History({
    label: `session ${number}`,
    connected_at: number * 1000,
    active: true,
    protocol: "ssh",
    log_status: "WRITING",
    session_log_data: { name, secretKey: "secret of the log" },
  });
  return store.historyService.setHistory(history).local_id!;
}

const statusesOf = (store: Store): SessionLogStatus[] =>
  store.historyService.getHistoryEntities().map(({ log_status }) => log_status);

test("histories are sent in batches that the server accepts, and log files stay consistent with them", async (t) => {
  const { store, logs } = await makeStore(t);
  const { historyRepository, historyService } = store;
  const localIds: number[] = [];
  for (let number = 1; number <= 6; number++) localIds.push(connect(store, logs, number));
  const [open, ...ended] = localIds;
  historyRepository.deactivateHistoryElement({ localIds: ended, prepareLog: true });
  historyRepository.setBookmarkByHistoryLocalId(ended[0]!, "comment of the user");

  // A teammate's connection, with a local id from their device and a log name that points outside the folder.
  const peer = new HistoryPeer(4);
  const command = {
    host: "192.0.2.1",
    title: "hostile",
    session_log_data: { name: "../../x.log", secretKey: "k" },
  };
  peer.items.push({
    id: 1,
    local_id: open,
    timestamp: "2024-01-01T00:00:00",
    command: sealText(JSON.stringify(command)),
    window_id: 3,
  });

  await sync(store, peer);
  assert.deepEqual(
    peer.requests.map(({ historyconnection_set }) => historyconnection_set.length),
    [6, 3],
  );
  assert.doesNotMatch(JSON.stringify(peer.requests), /session \d|secret/);
  await sync(store, peer);
  const unsynced = historyService.getUnsyncedDBHistories()!;
  assert.deepEqual([unsynced.created, unsynced.syncVersionUpgrade, unsynced.historyLastId], [[], false, 7]);
  const hostile = historyService.getHistoryEntities().find(({ label }) => label === "hostile");
  assert.deepEqual([hostile?.address, hostile?.session_log_data], ["192.0.2.1", null]);
  // Nor does it pass for one that was made here.
  assert.equal(historyRepository.getByLocalIds([hostile!.local_id!])[0]!.window_id, undefined);
  // This device's own rows are unchanged: one open, the others waiting for their upload.
  assert.deepEqual(statusesOf(store).sort(), ["UNKNOWN", ...Array(5).fill("UPLOAD_FAILED"), "WRITING"]);
  assert.equal(historyService.getLogsToUpload().length, 5);

  // The server's comment does not overwrite one written since, and that one can now be sent.
  const [row] = historyRepository.getByLocalIds([ended[0]!]);
  peer.logs = [{ id: 50, history_connection: row!.id!, bookmark_comment: sealText("comment of the server") }];
  await sync(store, peer);
  assert.equal(historyRepository.getBookmarksMap().get(ended[0]!), "comment of the user");
  assert.equal(historyRepository.getUnsyncedBookmarks().created[0]?.log_id, 50);
  peer.logs = [{ id: 50, history_connection: row!.id! }];
  await sync(store, peer, () => historyRepository.removeBookmarkByHistoryLocalId(ended[0]!));
  assert.deepEqual(historyRepository.getUnsyncedBookmarks().deleted, []);

  await historyService.removeSessionLogsByLocalIds([open!, ended[1]!]);
  assert.ok(!readdirSync(logs).includes("3.log") && readdirSync(logs).includes("1.log"));
  await store.clearAll();
  assert.deepEqual(readdirSync(logs), ["1.log"]);
  assert.deepEqual(historyService.getHistoryEntities(), []);
});

test("a response keeps comments that were changed since, and recordings that wait for their upload", async (t) => {
  const { store, logs } = await makeStore(t);
  const { historyRepository } = store;
  const set = (comment: string) => (localId: number) =>
    historyRepository.setBookmarkByHistoryLocalId(localId, comment);
  const remove = (localId: number) => historyRepository.removeBookmarkByHistoryLocalId(localId);
  const cases = [
    { done: set("new"), answer: "old", shown: "new", isSent: true },
    { done: set("new"), answer: undefined, shown: "new", isSent: true },
    { done: set("new"), answer: "new", shown: "new", isSent: false },
    { done: remove, answer: "old", shown: undefined, isSent: true },
    { done: remove, answer: undefined, shown: undefined, isSent: false },
  ];
  const localIds: number[] = [];
  for (const number of cases.keys()) localIds.push(connect(store, logs, number + 1));
  historyRepository.deactivateHistoryElement({ localIds, prepareLog: true });
  const peer = new HistoryPeer(100);
  await sync(store, peer);
  const rows = historyRepository.getByLocalIds(localIds);
  const comment = (text: (index: number) => string | undefined) => {
    peer.logs = rows.map(({ id }, index) => {
      const bookmark_comment = text(index);
      return {
        id: 50 + index,
        history_connection: id!,
        bookmark_comment: bookmark_comment && sealText(bookmark_comment),
      };
    });
  };
  comment(() => "old");
  historyRepository.bulkSetLogStatus({ localIds: [localIds[0]!], status: "UPLOAD_COMPLETE" });
  await sync(store, peer);
  assert.deepEqual(statusesOf(store), ["LOG_SYNCHRONIZED", ...Array(4).fill("UPLOAD_FAILED")]);

  comment((index) => cases[index]!.answer);
  await sync(store, peer, () => {
    for (const [index, { done }] of cases.entries()) done(localIds[index]!);
  });
  const shown = historyRepository.getBookmarksMap();
  const { created, deleted } = historyRepository.getUnsyncedBookmarks();
  const unsent = new Set([...created.map(({ log_id }) => log_id), ...deleted]);
  assert.deepEqual(
    localIds.map((localId, index) => [shown.get(localId), unsent.has(50 + index)]),
    cases.map((each) => [each.shown, each.isSent]),
  );
});

test("a connection that is too large is set aside, and others are not held up by it", async (t) => {
  const { store, logs } = await makeStore(t);
  const localIds = [connect(store, logs, 1), connect(store, logs, 2)];
  t.after(crashReporting.start(() => {}));
  await sync(store, new HistoryPeer(0)).catch(() => {});
  assert.deepEqual(store.historyRepository.getUnsynced().created, []);
  assert.equal(store.historyRepository.getByLocalIds(localIds).length, 2);
  // The first exchange only replaces rows that the server knows, and it does not know these.
  await sync(store, new HistoryPeer(4));
  assert.equal(store.historyRepository.getByLocalIds(localIds).length, 2);
});

test("a connection is listed with its host as it was then, and updates the current host's last-used date", async (t) => {
  const { store } = await makeStore(t);
  const identity = { is_visible: false, username: "root", password: "password" };
  const startup_snippet = { script: "uptime" };
  const ssh_config = { port: 2222, identity, startup_snippet, env_variables: [{ name: "A", value: "1" }] };
  const host = new Host({ ...TEAM_VAULT, label: "old", address: "old.example", tags: ["eu"], ssh_config });
  await store.setHost(host);
  const now = new Date("2024-05-01T12:00:00.750Z");
  const { local_id } = store.historyService.setHistory(
    History.createFromConnection({ host, protocol: "ssh" }, now),
  );
  const telnet = new Host({ address: "telnet.example", telnet_config: { charset: "ISO-8859-1" } });
  for (const connection of [
    { host: telnet, protocol: "telnet" },
    { host: new Host(), protocol: "local" },
  ]) {
    store.historyService.setHistory(History.createFromConnection(connection, now));
  }
  await store.setHost(store.getHost(host)!.clone({ label: "new" }));

  const [ssh, overTelnet, local] = store.historyService.getHistoryEntities();
  assert.deepEqual(
    [ssh?.local_id, ssh?.label, ssh?.host?.local_id, ssh?.host?.label, ssh?.host?.tags, ssh?.connected_at],
    [local_id, "old", host.local_id, "old", ["eu"], now.setMilliseconds(0)],
  );
  const { port, identity: login, startup_snippet: script, env_variables } = ssh!.host!.getMergedSshConfig();
  assert.deepEqual(
    [port, login.username, login.password, script?.script, env_variables],
    [2222, "root", "", "uptime", ssh_config.env_variables],
  );
  assert.deepEqual(
    [overTelnet?.port, overTelnet?.host?.telnet_config?.charset, overTelnet?.host?.ssh_config, local?.label],
    [23, "ISO-8859-1", null, "Local Terminal"],
  );
  assert.deepEqual(store.getHost(host)?.interaction_date, now);

  // Without the key of the host's vault, or if the host has only come there since, it goes into the user's own history.
  t.after(crashReporting.start(() => {}));
  const [row] = store.historyRepository.getUnsynced().created;
  const synchronizer = new HistorySynchronizer(new HistoryPeer(4), store);
  const cases = [
    { former: 7, current: 7, sealedFor: 7 },
    { former: 99, current: 99, sealedFor: null },
    { former: null, current: 7, sealedFor: null },
  ];
  for (const { former, current, sealedFor } of cases) {
    const hosts = [host.clone({ encrypted_with: current })];
    const [item] = synchronizer.encryptForSync(options, [{ ...row!, encrypted_with: former }], hosts);
    assert.equal((item as HistoryItem).encrypted_with, sealedFor);
    const [received] = synchronizer.decryptFromSync(options, [{ ...(item as HistoryItem), id: 1 }]);
    assert.equal((received as HistoryRow).command.title, "old");
  }
});

test("entries that were left open are only closed at program start", async (t) => {
  const { store, logs } = await makeStore(t);
  connect(store, logs, 1);
  store.historyService.setHistory(new History({ active: true, log_status: "WRITING", connected_at: 1 }));
  store.historyRepository.deactivateAllHistoryElements();
  const rows = store.historyRepository.getAll();
  assert.deepEqual(
    rows.map(({ active, log_status, disconnected_at }) => [active, log_status, typeof disconnected_at]),
    [
      [false, "UPLOAD_FAILED", "number"],
      [false, "UNKNOWN", "number"],
    ],
  );
});

test("a start deletes the recordings that the server has, but none whose name a teammate has given to theirs", async (t) => {
  const { store, logs } = await makeStore(t);
  const { historyRepository, historyService } = store;
  const localIds = [connect(store, logs, 1), connect(store, logs, 2)];
  historyRepository.deactivateHistoryElement({ localIds, prepareLog: true });
  const peer = new HistoryPeer(4);
  await sync(store, peer);
  historyRepository.bulkSetLogStatus({ localIds: [localIds[1]!], status: "UPLOAD_COMPLETE" });

  const command = { host: "192.0.2.1", session_log_data: { name: "1.log", secretKey: "k" } };
  const timestamp = "2024-01-01T00:00:00";
  peer.items.push({ id: 9, timestamp, command: sealText(JSON.stringify(command)) });
  peer.logs = [{ id: 50, history_connection: 9 }];
  await sync(store, peer);
  assert.equal(historyRepository.getSyncedLogs().histories.length, 2);
  await historyService.cleanUpSessionLogFilesLocally();
  assert.deepEqual(readdirSync(logs), ["1.log"]);
});

test("only the named session logs are deleted", async (t) => {
  const { logs } = await makeStore(t);
  const cleaner = new SessionLogCleaner(logs);
  for (let number = 1; number <= 5; number++) {
    writeFileSync(join(logs, `${number}.log`), "12345");
  }
  assert.equal(await cleaner.getSessionLogsFolderSize(), 25);
  await cleaner.cleanSessionLogs(new Set(["2.log", "9.log"]));
  assert.deepEqual(readdirSync(logs), ["1.log", "3.log", "4.log", "5.log"]);
  await cleaner.validateSessionLogFileExists("1.log");
  await assert.rejects(cleaner.validateSessionLogFileExists("2.log"));

  const reports: string[] = [];
  t.after(crashReporting.start(({ message }) => void reports.push(message)));
  const missing = new SessionLogCleaner(join(logs, "missing"));
  await missing.cleanSessionLogs(new Set());
  await missing.cleanSessionLogsDirectory();
  assert.equal(await missing.getSessionLogsFolderSize(), 0);
  assert.ok(reports.length === 1 && reports[0]!.startsWith("Failed to clean session logs directory"));
});

test("a new account gets the comments on the recordings that this device holds", async (t) => {
  const { store, logs } = await makeStore(t);
  const { historyRepository } = store;
  const [first, second] = [connect(store, logs, 1), connect(store, logs, 2)];
  const peer = new HistoryPeer(9);
  historyRepository.setBookmarkByHistoryLocalId(first, "written here");
  await sync(store, peer);
  const [row] = historyRepository.getByLocalIds([second]);
  peer.logs = [{ id: 50, history_connection: row!.id!, bookmark_comment: sealText("written elsewhere") }];
  await sync(store, peer);

  historyRepository.startAnew(false);
  const { created } = historyRepository.getUnsyncedBookmarks();
  assert.deepEqual(
    created.map(({ history_local_id, log_id, bookmark_comment }) => [
      history_local_id,
      log_id,
      bookmark_comment,
    ]),
    [
      [first, null, "written here"],
      [second, null, "written elsewhere"],
    ],
  );
});

test("entries whose ids a restored server gives again go up once more, with their recordings", async (t) => {
  const { store, logs } = await makeStore(t);
  const { historyRepository } = store;
  const end = (localIds: number[]) =>
    historyRepository.deactivateHistoryElement({ localIds, prepareLog: true });
  // Three terminals that were opened in one second.
  const localIds = [1, 1.1, 1.2].map((number) => connect(store, logs, number));
  end(localIds);
  const peer = new HistoryPeer(9);
  await sync(store, peer);
  historyRepository.bulkSetLogStatus({ localIds, status: "UPLOAD_COMPLETE" });
  const [, second] = historyRepository.getByLocalIds(localIds);
  historyRepository.updateLogSet({ id: 50, history_connection: second!.id! });

  peer.items.length = 1;
  localIds.push(connect(store, logs, 4));
  end(localIds.slice(3));
  for (let run = 0; run < 4; run++) await sync(store, peer);
  assert.deepEqual(historyRepository.getUnsynced().created, []);
  const ids = historyRepository.getByLocalIds(localIds).map(({ id }) => id!);
  assert.deepEqual(ids.toSorted(), [1, 2, 3, 4]);
  assert.equal(peer.items.length, 4);
  assert.deepEqual(statusesOf(store), ["UPLOAD_COMPLETE", ...Array(3).fill("UPLOAD_FAILED")]);
  assert.deepEqual(historyRepository.getLogSet(), []);
});
