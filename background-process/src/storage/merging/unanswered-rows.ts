import type { RecordCollection } from "../collections/record-collection.ts";
import type { StoredRow } from "../collections/sync-model.ts";
import type { Database } from "../database/database.ts";
import type { Table } from "../database/table.ts";

const schema = [{ version: 1, tables: { rows: "local_id" } }];

/**
 * The new records of one collection that were sent, each as it was last sent, until an answer has come. The service may
 * have them already. One that the user deletes meanwhile is therefore sent once more, to get its id and delete it there, too.
 */
export class UnansweredRows {
  readonly #collection: RecordCollection;
  readonly #database: Database;
  readonly #rows = new Map<number, StoredRow>();
  /** On disk, since the program can exit before the answer comes. */
  #table: Table<StoredRow> | undefined;
  #retried: ReadonlySet<number> = new Set();

  constructor(collection: RecordCollection, database: Database) {
    this.#collection = collection;
    this.#database = database;
  }

  /** Without a key, nothing is read. */
  open(hasKey: boolean): void {
    const { rows } = this.#database.openTables(`${this.#collection.dbName}.unanswered`, schema);
    this.#table = rows as object as Table<StoredRow>;
    this.#rows.clear();
    for (const row of hasKey ? this.#table.getAll() : []) this.#rows.set(row.local_id, row);
  }

  get(localId: number): StoredRow | undefined {
    return this.#rows.get(localId);
  }

  /** The rows of records that the user has deleted since. */
  get deleted(): StoredRow[] {
    return [...this.#rows.values()].filter(({ local_id }) => !this.#collection.findByLocalId(local_id));
  }

  add(rows: readonly StoredRow[]): void {
    const unknown = rows.filter((row) => this.#rows.get(row.local_id) !== row);
    if (unknown.length === 0) return;
    this.#database.transaction(() => {
      this.#table?.putAll(unknown);
      for (const row of unknown) this.#set(row.local_id, row);
    });
  }

  /** Call this once the service has taken or refused them. */
  forget(localIds: Iterable<number>): void {
    const known = [...localIds].filter((localId) => this.#rows.has(localId));
    if (known.length === 0) return;
    this.#database.transaction(() => {
      this.#table?.delete(known);
      for (const localId of known) this.#set(localId, undefined);
    });
  }

  clear(): void {
    this.#table?.clear();
    for (const localId of [...this.#rows.keys()]) this.#set(localId, undefined);
  }

  /**
   * After a refused push. New rows that have been deleted since get a second try, or they would come back. A chain of hosts
   * would be refused again, since it goes on naming those that are gone.
   */
  forgetRefused(): void {
    const isGivenUp = (localId: number) =>
      this.#collection.name === "host_chains" ||
      this.#retried.has(localId) ||
      this.#collection.findByLocalId(localId);
    this.forget([...this.#rows.keys()].filter(isGivenUp));
    this.#retried = new Set(this.#rows.keys());
  }

  #set(localId: number, row: StoredRow | undefined): void {
    const former = this.#rows.get(localId);
    const set = (value: StoredRow | undefined) => {
      if (value) this.#rows.set(localId, value);
      else this.#rows.delete(localId);
    };
    this.#database.onRollback(() => set(former));
    set(row);
  }
}
