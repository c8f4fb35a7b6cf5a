import { invariant } from "#shared/invariant.ts";
import { attempt, isOk } from "#shared/result.ts";
import type { Cryptor } from "../../encryption/cryptor.ts";
import type { Database, SchemaVersion } from "../database/database.ts";
import type { Key, Table } from "../database/table.ts";

/** A small standalone table for data that is not part of a vault. */
export abstract class LocalRepository<Kind extends { id?: Key; local_id?: Key }> {
  protected readonly database: Database;
  readonly #name: string;
  readonly #versions: readonly SchemaVersion[];
  #table: Table<Kind> | undefined;

  constructor(database: Database, name: string, versions: readonly SchemaVersion[]) {
    this.database = database;
    this.#name = name;
    this.#versions = versions;
  }

  protected get table(): Table<Kind> {
    invariant(this.#table);
    return this.#table;
  }

  async init(): Promise<void> {
    this.#table = this.database.openTables(this.#name, this.#versions)[this.#name] as object as Table<Kind>;
  }

  /** Returns the record with its key as `local_id`. */
  async set(record: Kind): Promise<Kind> {
    const stored = this.table.put(record);
    return { ...record, local_id: stored.local_id ?? stored.id };
  }

  async getAll(): Promise<Kind[]> {
    return this.table.getAll();
  }

  count(): number {
    return this.table.count();
  }

  async delete(keys: readonly Key[]): Promise<void> {
    this.table.delete(keys);
  }

  async deleteAll(): Promise<void> {
    this.table.clear();
  }
}

/** A local repository whose rows are wholly or partly encrypted. */
export abstract class SealedLocalRepository<
  Kind extends { id?: Key; local_id?: Key },
> extends LocalRepository<Kind> {
  #cryptor: Cryptor | undefined;

  protected get cryptor(): Cryptor {
    invariant(this.#cryptor);
    return this.#cryptor;
  }

  /** With `reEncrypt`, the stored rows are re-encrypted. Values that cannot be decrypted stay as they are. */
  setCryptor(cryptor: Cryptor, reEncrypt = false): void {
    const former = this.#cryptor;
    if (reEncrypt && former) {
      const rows = this.table.getAll().map((row) => attempt(() => this.open(row, former)));
      this.table.putAll(rows.filter(isOk).map(({ value }) => this.seal(value, cryptor)));
    }
    this.database.onRollback(() => {
      this.#cryptor = former;
    });
    this.#cryptor = cryptor;
  }

  override async set(record: Kind): Promise<Kind> {
    const { local_id } = await super.set(this.seal(record, this.cryptor));
    return { ...record, local_id };
  }

  /** All of it or nothing. */
  replaceAll(records: readonly Kind[]): void {
    this.database.transaction(() => {
      this.table.clear();
      this.table.putAll(records.map((record) => this.seal(record, this.cryptor)));
    });
  }

  override async getAll(): Promise<Kind[]> {
    return this.table.getAll().map((row) => this.open(row, this.cryptor));
  }

  /** Both methods throw when a value cannot be encrypted or decrypted. */
  protected abstract seal(record: Kind, cryptor: Cryptor): Kind;
  protected abstract open(row: Kind, cryptor: Cryptor): Kind;
}
