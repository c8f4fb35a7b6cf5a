import type { StatementSync } from "node:sqlite";
import { decode, encode } from "#shared/codec/codec.ts";
import type { Database } from "./database.ts";
import { DatabaseError } from "./database-error.ts";
import type { Index, Indexes } from "./indexes.ts";
import { WrittenKeys } from "./written-keys.ts";

export type Key = number | string;
export type Row = Record<string, unknown>;

/** Stores rows of any shape as whole values, with an extra column for each indexed field. */
export class Table<Kind extends object = Row> {
  readonly name: string;
  readonly indexes: Indexes;
  #database: Database;
  #statements = new Map<string, StatementSync>();
  /** The SQL of `put`, built only once. */
  #putText: string;
  #lastKey: number | undefined;
  #followers: WrittenKeys<Key>[] = [];

  constructor(database: Database, name: string, indexes: Indexes) {
    this.#database = database;
    this.name = name;
    this.indexes = indexes;
    this.#putText = putText(name, indexes);
  }

  get(key: Key): Kind | undefined {
    return this.#readAll('WHERE "$key" = ?', key)[0];
  }

  getMany(keys: Iterable<Key>): Kind[] {
    return this.#readAll('WHERE "$key" IN (SELECT value FROM json_each(?))', toJson(keys));
  }

  getAll(): Kind[] {
    return this.#readAll("");
  }

  /** The rows whose indexed field has one of the values. */
  where(index: string, values: Iterable<Key>): Kind[] {
    return this.#readAll(`WHERE ${quote(index)} IN (SELECT value FROM json_each(?))`, toJson(values));
  }

  /** Smallest value first; rows without one are left out. */
  sortedBy(index: string): Kind[] {
    return this.#readAll(`WHERE ${quote(index)} IS NOT NULL ORDER BY ${quote(index)}`);
  }

  /** The greatest value in the index; null when there is none. */
  greatest(index: string): Key | null {
    return this.#prepare(`SELECT max(${quote(index)}) AS value FROM ${quote(this.name)}`).get()
      ?.value as Key | null;
  }

  count(): number {
    return Number(this.#prepare(`SELECT count(*) AS count FROM ${quote(this.name)}`).get()?.count);
  }

  /**
   * Inserts the row or replaces the one with the same key, and returns it with its key. Fails if that would violate
   * a unique index.
   */
  put(row: Kind, outsideKey?: Key): Kind {
    const { key: keyName, others } = this.indexes;
    const given = keyName === null ? outsideKey : ((row as Row)[keyName] as Key | null | undefined);
    const key = given ?? this.#nextKey();
    const stored = keyName === null || given === key ? row : { ...row, [keyName]: key };
    const values = others.map(({ name }) => toColumn((row as Row)[name]));
    this.#database.transaction(() => this.#prepare(this.#putText).run(key, encode(stored), ...values));
    if (typeof key === "number" && this.#lastKey !== undefined && key > this.#lastKey) this.#lastKey = key;
    for (const follower of this.#followers) follower.add(key);
    return stored;
  }

  putAll(rows: Iterable<Kind>): Kind[] {
    return this.#database.transaction(() => Array.from(rows, (row) => this.put(row)));
  }

  delete([...keys]: Iterable<Key>): void {
    this.#write('WHERE "$key" IN (SELECT value FROM json_each(?))', toJson(keys));
    for (const follower of this.#followers) for (const key of keys) follower.add(key);
  }

  clear(): void {
    this.#write("");
    for (const follower of this.#followers) follower.addAll();
  }

  /** Collects the keys of all later writes, also of those that are rolled back. */
  followWrites<Own extends Key>(): WrittenKeys<Own> {
    const follower = new WrittenKeys<Own>();
    this.#followers.push(follower);
    return follower;
  }

  create(): void {
    const { isAutomatic, others } = this.indexes;
    const key = `"$key" ${isAutomatic ? "INTEGER PRIMARY KEY AUTOINCREMENT" : "NOT NULL PRIMARY KEY"}`;
    const columns = [key, '"$row" BLOB NOT NULL', ...others.map(({ name }) => quote(name))];
    this.#execute(`CREATE TABLE ${quote(this.name)} (${columns.join(", ")})`);
    for (const index of others) this.#createIndex(index);
  }

  drop(): void {
    this.#execute(`DROP TABLE ${quote(this.name)}`);
  }

  /** Copies the rows from the same table with its previous indexes. */
  reindex({ indexes: { others: former } }: Table): void {
    const { others } = this.indexes;
    for (const { name } of former) {
      this.#execute(`DROP INDEX ${quote(`${this.name}.${name}`)}`);
      if (!others.some((index) => index.name === name)) this.#alter(`DROP COLUMN ${quote(name)}`);
    }
    const added = others.filter((index) => !former.some(({ name }) => name === index.name));
    for (const { name } of added) this.#alter(`ADD COLUMN ${quote(name)}`);
    if (added.length > 0) this.putAll(this.getAll());
    for (const index of others) this.#createIndex(index);
  }

  #createIndex({ name, isUnique }: Index): void {
    const kind = isUnique ? "UNIQUE INDEX" : "INDEX";
    this.#execute(`CREATE ${kind} ${quote(`${this.name}.${name}`)} ON ${quote(this.name)} (${quote(name)})`);
  }

  #alter(change: string): void {
    this.#execute(`ALTER TABLE ${quote(this.name)} ${change}`);
  }

  #execute(text: string): void {
    this.#database.connection.exec(text);
  }

  /** Keys are also counted here, so that a new row can be written with its key in a single step. */
  #nextKey(): number {
    if (!this.indexes.isAutomatic) throw new Error(`A row of "${this.name}" needs a key.`);
    this.#lastKey ??= Number(
      this.#prepare("SELECT seq FROM sqlite_sequence WHERE name = ?").get(this.name)?.seq ?? 0,
    );
    return ++this.#lastKey;
  }

  #readAll(condition: string, ...values: Key[]): Kind[] {
    const rows = this.#prepare(`SELECT "$row" FROM ${quote(this.name)} ${condition}`).all(...values);
    return rows.map(({ $row }) => this.#decode($row as Uint8Array));
  }

  #decode(bytes: Uint8Array): Kind {
    try {
      return decode(bytes) as Kind;
    } catch (error) {
      throw new DatabaseError(this.#database.path, `a row of "${this.name}" is damaged`, error);
    }
  }

  #write(condition: string, ...values: Key[]): void {
    const text = `DELETE FROM ${quote(this.name)} ${condition}`;
    this.#database.transaction(() => this.#prepare(text).run(...values));
  }

  #prepare(text: string): StatementSync {
    const statement = this.#statements.get(text) ?? this.#database.connection.prepare(text);
    this.#statements.set(text, statement);
    return statement;
  }
}

function quote(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}

function putText(name: string, { others }: Indexes): string {
  const columns = ['"$key"', '"$row"', ...others.map((index) => quote(index.name))];
  const updates = columns.slice(1).map((column) => `${column} = excluded.${column}`);
  return `INSERT INTO ${quote(name)} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})
    ON CONFLICT ("$key") DO UPDATE SET ${updates.join(", ")}`;
}

function toJson(values: Iterable<Key>): string {
  return JSON.stringify([...values]);
}

/** Only sortable values can be indexed. */
function toColumn(value: unknown): Key | null {
  if (value instanceof Date) return value.getTime();
  return typeof value === "number" || typeof value === "string" ? value : null;
}
