import assert from "node:assert/strict";
import { test } from "node:test";
import { LocalCryptoSystem } from "../../encryption/local-crypto-system.ts";
import { historyVersions } from "../../history/history-tables.ts";
import { SessionLogCleaner } from "../../history/session-log-cleaner.ts";
import { Database, type SchemaVersion } from "../database/database.ts";
import type { Row } from "../database/table.ts";
import { RETIRED_MESSAGE_ID } from "../local-tables/in-app-message-repository.ts";
import { Store } from "../store.ts";
import { openStore, storeFolder } from "../test-device.ts";

const RECORD_INDEXES = "++local_id,&local_id,&id,status";
const cryptor = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());
const seal = (text: string) => cryptor.encrypt(text) as string;
const reference = { local_id: 9, id: 90 };

interface Case {
  name: string;
  database: string;
  version: number;
  /** Rows by table. */
  rows: Record<string, Row[]>;
  /** Only for tables that are not record collections. */
  versions?: readonly SchemaVersion[];
  check(store: Store): void | Promise<void>;
}

const rowsOf = (store: Store, name: keyof Store["collections"]) =>
  [...store.collections[name].models].map(({ attributes }) => attributes as Row);

const links = (version: number, rows: Row[], expected: Row[]): Case => ({
  name: `links of version ${version}`,
  database: "ssh_config_identities",
  version,
  rows: { ssh_config_identities: rows },
  check: (store) => assert.deepEqual(rowsOf(store, "ssh_config_identities"), expected),
});

const cases: Case[] = [
  {
    name: "cloud accounts from before there were several services",
    database: "aws_configs",
    version: 1,
    rows: { aws_configs: [{ region: "eu" }, { region: "us", serviceType: "lightsail" }] },
    check: (store) =>
      assert.deepEqual(
        rowsOf(store, "aws_configs").map(({ serviceType }) => serviceType),
        ["ec2", "lightsail"],
      ),
  },
  {
    name: "SSH settings that named their identity themselves",
    database: "ssh_configs",
    version: 1,
    rows: {
      ssh_configs: [
        { id: 5, ssh_identity: reference, status: "SYNCHRONIZED" },
        { port: 22, status: "CREATE_FAILED" },
      ],
    },
    check(store) {
      assert.deepEqual(
        rowsOf(store, "ssh_configs").map(({ identity, ssh_identity }) => [identity, ssh_identity]),
        [
          [reference, undefined],
          [undefined, undefined],
        ],
      );
      const [link, ...others] = rowsOf(store, "ssh_config_identities");
      assert.deepEqual(others, []);
      assert.deepEqual(
        [link?.id, link?.ssh_config, link?.identity, link?.is_shared, link?.status],
        [5, { local_id: 1, id: 5 }, reference, false, "SYNCHRONIZED"],
      );
    },
  },
  {
    name: "Telnet settings that named their identity themselves",
    database: "telnet_configs",
    version: 1,
    rows: { telnet_configs: [{ identity: reference, status: "CREATE_FAILED" }] },
    check(store) {
      const [link] = rowsOf(store, "telnet_config_identities");
      assert.deepEqual([link?.telnet_config, link?.identity], [{ local_id: 1, id: null }, reference]);
      assert.ok(!("id" in link!));
    },
  },
  links(
    1,
    [{ ssh_config: reference }, { config: reference, identity: reference }],
    [{ local_id: 2, ssh_config: reference, identity: reference }],
  ),
  links(
    2,
    [
      { id: 5, identity: reference },
      { remote_id: 5, identity: reference },
      { remote_id: 6, identity: reference },
      { remote_id: 6, identity: reference },
    ],
    [
      { local_id: 1, id: 5, identity: reference },
      { local_id: 3, id: 6, identity: reference },
    ],
  ),
  links(
    3,
    [{ config: reference, identity: reference }],
    [{ local_id: 1, ssh_config: reference, identity: reference }],
  ),
  {
    name: "workspace templates that were lists of hosts",
    database: "workspace_templates",
    version: 1,
    rows: {
      workspace_templates: [
        { label: seal("template"), hosts: [{ local_id: 1 }, { local_id: 2 }, { local_id: 3 }] },
        { label: seal("empty"), hosts: [] },
      ],
    },
    check(store) {
      const [template, ...others] = store.workspaceTemplatesRepository.getAll();
      assert.deepEqual(others, []);
      const terminals = template!.workspaceTerminals as { id: string; host: { local_id: number } }[];
      assert.deepEqual(
        terminals.map(({ host }) => host.local_id),
        [1, 2, 3],
      );
      const layout = JSON.stringify(template!.workspaceLayout);
      assert.ok(terminals.every(({ id }) => layout.includes(id)) && !("hosts" in template!));
    },
  },
  {
    name: "in-app messages with a retired one",
    database: "inAppMessages",
    version: 1,
    versions: [{ version: 1, tables: { inAppMessages: "++local_id, &local_id, &id, created_at" } }],
    rows: {
      inAppMessages: [
        { id: RETIRED_MESSAGE_ID, created_at: new Date(3) },
        { id: "old", created_at: new Date(1) },
        { id: "new", created_at: new Date(2) },
        { id: "without a date" },
      ],
    },
    async check(store) {
      const messages = await store.inAppMessageRepository.getAll();
      assert.deepEqual(
        messages.map(({ id }) => id),
        ["new", "old"],
      );
    },
  },
  ...[2, 3, 4, 5].map(
    (version): Case => ({
      name: `history of version ${version}`,
      database: "activities",
      version,
      versions: historyVersions,
      rows: {
        activities: [
          {
            id: 4,
            status: "SYNCHRONIZED",
            log_status: "UPLOAD_FAILED",
            timestamp: "2024-01-01T00:00:00",
            command: seal('{"title":"session","session_log_data":{"name":"a.log"}}'),
          },
        ],
        ...(version > 2 && { connectionProps: [{ connectionID: "gone" }] }),
      },
      check(store) {
        const [log] = store.historyService.getLogsToUpload();
        assert.deepEqual([log?.label, log?.session_log_data?.name], ["session", "a.log"]);
        assert.deepEqual(store.historyRepository.getBookmarksMap(), new Map());
      },
    }),
  ),
];

for (const startsWithoutKey of [false, true]) {
  for (const { name, database, version, rows, versions, check } of cases) {
    test(`${name}${startsWithoutKey ? ", after a start without a key" : ""}`, async (t) => {
      const folder = storeFolder(t);
      const old = new Database(folder.databasePath);
      const opened = old.openTables(
        database,
        versions ?? [{ version, tables: { [database]: RECORD_INDEXES } }],
        version,
      );
      for (const [table, content] of Object.entries(rows)) opened[table]!.putAll(content);
      old.close();

      if (startsWithoutKey) {
        const store = new Store({ databasePath: folder.databasePath }, new SessionLogCleaner(folder.logs));
        await store.init();
        store.database.close();
      }
      await check(await openStore(t, folder, cryptor));
    });
  }
}

test("a predefined snippet package is counted as what it is", async (t) => {
  const folder = storeFolder(t);
  const old = new Database(folder.databasePath);
  const versions = [{ version: 1, tables: { snippets_packages: RECORD_INDEXES } }];
  const label = seal("My DevOps snippets");
  old
    .openTables("snippets_packages", versions)
    .snippets_packages!.put({ label, analytics_id: "Network Engineer" });
  old.close();
  const store = await openStore(t, folder, cryptor);
  assert.equal(store.snippetsPackagesRepository.last()?.analytics_id, "DevOps");
});
