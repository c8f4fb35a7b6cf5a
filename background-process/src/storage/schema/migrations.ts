import { logger } from "#shared/logger/logger.ts";
import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import { CryptoError } from "../../encryption/crypto-error.ts";
import type { Cryptor } from "../../encryption/cryptor.ts";
import type { Database, SchemaVersion } from "../database/database.ts";
import type { Key, Row, Table } from "../database/table.ts";
import { type CollectionName, collectionDefinitions } from "./collection-definitions.ts";

const RECORD_INDEXES = "++local_id,&local_id,&id,status";

interface CollectionSchema {
  versions: SchemaVersion[];
  /** The highest version to which the rows can be upgraded now; by default the newest. */
  upTo?: number;
}

/** All versions of a collection's table, each with the upgrade that leads to it. */
export function collectionSchema(name: CollectionName, cryptor?: Cryptor): CollectionSchema {
  const upgrades = upgradesOf(name, cryptor);
  const { dbName: table = name } = collectionDefinitions[name];
  const versions = [undefined, ...upgrades].map((upgrade, index) => ({
    version: index + 1,
    tables: { [table]: RECORD_INDEXES },
    upgrade: upgrade && ((tables: Record<string, Table>) => upgrade(tables[table]!)),
  }));
  // Templates are encrypted since their second version, so they cannot be upgraded without a key.
  return { versions, upTo: name === "workspace_templates" && !cryptor ? 1 : undefined };
}

/** Upgrades the collections whose row format has changed, before any of them is read. */
export function migrateCollections(database: Database, cryptor?: Cryptor): void {
  const migrate = (name: CollectionName) => {
    const { versions, upTo } = collectionSchema(name, cryptor);
    return database.openTables(name, versions, upTo)[name]!;
  };
  database.transaction(() => {
    migrateConfigIdentities(database, "telnet_config", migrate("telnet_configs"), migrate);
    migrateConfigIdentities(database, "ssh_config", migrate("ssh_configs"), migrate);
    migrate("aws_configs");
    migrate("snippets_packages");
    migrate("workspace_templates");
  });
}

/** Settings used to refer to their identity directly. The first link records are created from those references. */
function migrateConfigIdentities(
  database: Database,
  configKey: "ssh_config" | "telnet_config",
  configs: Table,
  migrate: (name: CollectionName) => Table,
): void {
  const name = `${configKey}_identities` as const;
  const isNew = !database.hasTables(name);
  const links = migrate(name);
  if (!isNew) return;
  for (const { local_id, id, identity, updated_at, status } of configs.getAll()) {
    if (!identity) continue;
    const serverId = id ? { id } : {};
    links.put({
      ...serverId,
      updated_at,
      [configKey]: { local_id, id: id ?? null },
      identity,
      is_shared: false,
      encrypted_with: null,
      status,
    });
  }
}

type Upgrade = (table: Table) => void;

function upgradesOf(name: CollectionName, cryptor: Cryptor | undefined): (Upgrade | undefined)[] {
  switch (name) {
    case "aws_configs":
      return [changeRows((row) => (row.serviceType ? row : { ...row, serviceType: "ec2" }))];
    case "ssh_configs":
      return [
        changeRows(({ ssh_identity, identity: _, ...row }) =>
          ssh_identity ? { ...row, identity: ssh_identity } : row,
        ),
      ];
    case "ssh_config_identities":
    case "ssh_config_identities_shared":
      return linkUpgrades("ssh_config");
    case "telnet_config_identities":
    case "telnet_config_identities_shared":
      return linkUpgrades("telnet_config");
    case "snippets_packages":
      return [changeRows((row) => renamePackage(row, cryptor))];
    case "workspace_templates":
      return [cryptor && changeRows((row) => migrateTemplate(row, cryptor))];
    default:
      return [];
  }
}

/** Rows for which `change` returns nothing are deleted. */
function changeRows(change: (row: Row) => Row | undefined): Upgrade {
  return (table) => {
    for (const row of table.getAll()) {
      const changed = change(row);
      if (!changed) table.delete([row.local_id as Key]);
      else if (changed !== row) table.put(changed);
    }
  };
}

function linkUpgrades(configKey: string): Upgrade[] {
  return [
    changeRows((row) => (row.identity ? row : undefined)),
    (table) => {
      const taken = new Set(table.getAll().map(({ id }) => id));
      changeRows(({ remote_id, ...row }) => {
        if (!remote_id) return row;
        if (row.id === remote_id) return row;
        if (taken.has(remote_id)) return undefined;
        if (row.id) return row;
        taken.add(remote_id);
        return { ...row, id: remote_id };
      })(table);
    },
    changeRows(({ config, ...row }) => (config ? { [configKey]: config, ...row } : row)),
  ];
}

/** Older versions recorded the predefined DevOps package as a different one. */
function renamePackage(row: Row, cryptor: Cryptor | undefined): Row {
  if (row.analytics_id !== "Network Engineer" || !cryptor) return row;
  const label = cryptor.decrypt(row.label as string);
  return typeof label === "string" && label.includes("DevOps") ? { ...row, analytics_id: "DevOps" } : row;
}

/** Converts a template's list of hosts to one terminal per host, side by side. */
function migrateTemplate({ hosts, ...row }: Row, cryptor: Cryptor): Row | undefined {
  const terminals = (Array.isArray(hosts) ? hosts : []).map((host) => ({ id: crypto.randomUUID(), host }));
  if (terminals.length === 0) return undefined;
  const workspaceTerminals = cryptor.encrypt(JSON.stringify(terminals));
  if (CryptoError.is(workspaceTerminals)) {
    logger.info(`Failed to encrypt terminals for workspace template ${row.local_id} during migration`);
    return undefined;
  }
  const layoutRoot = SplitViewLayoutTree.buildBalancedTree(terminals.map(({ id }) => id)).toJSON();
  return { ...row, workspaceTerminals, workspaceLayout: { layoutRoot } };
}
