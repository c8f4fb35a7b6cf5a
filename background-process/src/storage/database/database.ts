import { chmodSync, closeSync, mkdirSync, openSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { failureOf } from "#shared/failure.ts";
import { DatabaseError } from "./database-error.ts";
import { parseIndexes } from "./indexes.ts";
import { Table } from "./table.ts";

/** One version in the schema history of a group of tables. */
export interface SchemaVersion {
  version: number;
  /** Index definitions of the tables that are new or indexed differently in this version; null drops a table. */
  tables?: Record<string, string | null>;
  /** Migrates rows from the previous version to this one. */
  upgrade?(tables: Tables): void;
}

type Tables = Record<string, Table>;

const databases = new Map<string, Database>();

/** Returns this process's single connection to the file, which is locked against other processes. */
export function databaseAt(path: string): Database {
  const database = databases.get(path) ?? new Database(path);
  databases.set(path, database);
  return database;
}

/** How long to wait for an exiting process to release the file. */
const LOCK_TIMEOUT_MS = 5000;

/**
 * The database file in which the background process stores records. All calls are synchronous, so that related
 * changes fit into one transaction.
 */
export class Database {
  readonly path: string;
  #connection: DatabaseSync | undefined;
  /** Callbacks that undo the open transaction's in-memory changes; undefined while no transaction is open. */
  #undo: (() => void)[] | undefined;
  #failure: { error: unknown } | undefined;

  constructor(path: string) {
    this.path = path;
  }

  get connection(): DatabaseSync {
    this.#connection ??= connect(this.path);
    return this.#connection;
  }

  close(): void {
    this.#connection?.close();
    this.#connection = undefined;
  }

  /**
   * Applies the work completely or not at all, on disk and, through `onRollback`, in memory. A nested transaction
   * is part of the outer one: if it fails, the outer one fails too, even if the error is caught.
   */
  transaction<Result>(work: () => Result): Result {
    if (this.#undo) return this.#join(work);
    this.connection.exec("BEGIN IMMEDIATE");
    this.#undo = [];
    try {
      const result = this.#join(work);
      if (this.#failure) throw this.#failure.error;
      this.connection.exec("COMMIT");
      return result;
    } catch (error) {
      // A full disk can have ended the transaction already.
      if (this.connection.isTransaction) this.connection.exec("ROLLBACK");
      for (const undo of this.#undo.reverse()) undo();
      throw error;
    } finally {
      this.#undo = undefined;
      this.#failure = undefined;
    }
  }

  /** Registers how to undo an in-memory change if the open transaction is rolled back. */
  onRollback(undo: () => void): void {
    this.#undo?.push(undo);
  }

  /**
   * Opens a group of tables that share a version, after upgrading them to `upTo` or to the newest version. They are
   * never downgraded.
   */
  openTables(name: string, versions: readonly SchemaVersion[], upTo = versions.at(-1)!.version): Tables {
    return this.transaction(() => {
      const stored = this.#readVersion(name);
      if (stored > versions.at(-1)!.version) {
        throw new DatabaseError(this.path, `"${name}" was written by a newer version of the program`);
      }
      const tables: Tables = {};
      for (const { version, tables: changes = {}, upgrade } of versions) {
        if (version > Math.max(stored, upTo)) break;
        const isNew = version > stored;
        for (const [table, indexes] of Object.entries(changes)) {
          const former = tables[table];
          if (indexes === null) {
            delete tables[table];
            if (isNew) former?.drop();
            continue;
          }
          const next = new Table(this, `${name}.${table}`, parseIndexes(indexes));
          if (isNew && former) next.reindex(former);
          else if (isNew) next.create();
          tables[table] = next;
        }
        if (isNew) upgrade?.(tables);
        if (isNew) this.#writeVersion(name, version);
      }
      return tables;
    });
  }

  /** Whether the group of tables has ever been opened. */
  hasTables(name: string): boolean {
    return this.#readVersion(name) > 0;
  }

  #join<Result>(work: () => Result): Result {
    if (this.#failure) throw this.#failure.error;
    try {
      const result = work();
      if (result instanceof Promise) {
        result.catch(() => {});
        throw new TypeError("A transaction cannot wait for a promise.");
      }
      return result;
    } catch (error) {
      this.#failure ??= { error };
      throw error;
    }
  }

  #readVersion(name: string): number {
    const row = this.connection.prepare("SELECT version FROM versions WHERE name = ?").get(name);
    return Number(row?.version ?? 0);
  }

  #writeVersion(name: string, version: number): void {
    this.connection.prepare("INSERT OR REPLACE INTO versions VALUES (?, ?)").run(name, version);
  }
}

function connect(path: string): DatabaseSync {
  let connection: DatabaseSync | undefined;
  try {
    const folder = dirname(path);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    chmodSync(folder, 0o700);
    // SQLite's journal files inherit the permissions of the database file.
    closeSync(openSync(path, "a", 0o600));
    chmodSync(path, 0o600);
    connection = new DatabaseSync(path, { timeout: LOCK_TIMEOUT_MS });
    connection.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;");
    const { quick_check: verdict } = connection.prepare("PRAGMA quick_check(1)").get() ?? {};
    if (verdict !== "ok") throw new Error(String(verdict));
    connection.exec("CREATE TABLE IF NOT EXISTS versions (name TEXT PRIMARY KEY, version INTEGER NOT NULL)");
    return connection;
  } catch (error) {
    connection?.close();
    throw new DatabaseError(path, failureOf(error).message, error);
  }
}
