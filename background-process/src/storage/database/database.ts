import { chmodSync, closeSync, mkdirSync, openSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { DatabaseError } from "./database-error.ts";
import { parseIndexes } from "./indexes.ts";
import { Table } from "./table.ts";

/** One step in the history of a group of tables. */
export interface SchemaVersion {
  version: number;
  /** Index texts of the tables that are new or indexed otherwise from this version on; null drops a table. */
  tables?: Record<string, string | null>;
  /** Brings rows of the version before into the form of this one. */
  upgrade?(tables: Tables): void;
}

export type Tables = Record<string, Table>;

const databases = new Map<string, Database>();

/** The process's one way into a file, which nobody else can open meanwhile. */
export function databaseAt(path: string): Database {
  const database = databases.get(path) ?? new Database(path);
  databases.set(path, database);
  return database;
}

/** How long another process, which is about to end, may still hold the file. */
const LOCK_TIMEOUT_MS = 5000;

/**
 * The one file in which the background process keeps records. Everything works at once, so that whatever belongs
 * together is done in one transaction.
 */
export class Database {
  readonly path: string;
  #connection: DatabaseSync | undefined;
  /** Takes back in memory what the open transaction has changed there; there is none while no transaction is open. */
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
   * Does the work whole or not at all, on disk and, through `onRollback`, in memory. Inside another transaction it
   * is a part of that one: once it has failed, the outer one fails too, whoever catches the error in between.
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

  /** Says how to take back a change in memory that belongs to the open transaction. */
  onRollback(undo: () => void): void {
    this.#undo?.push(undo);
  }

  /**
   * Opens the tables that share one version, and first brings them from the version they have to `upTo`, or to the
   * newest. They are never taken back to an older one.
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
    // What SQLite puts beside the file takes over its rights.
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
    throw new DatabaseError(path, error instanceof Error ? error.message : String(error), error);
  }
}
