import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import type { EntitySyncStatus } from "#shared/records/statuses.ts";
import { CryptoError } from "../../encryption/crypto-error.ts";
import type { Cryptor } from "../../encryption/cryptor.ts";
import {
  doubleEncryptionDetector,
  type EncryptionOperation,
} from "../../encryption/double-encryption-detector.ts";
import { reCryptSkipReporter } from "../../encryption/re-crypt-skip-reporter.ts";
import type { ReportedModel } from "../../encryption/reported-model.ts";
import type { Database } from "../database/database.ts";
import type { Table } from "../database/table.ts";
import type { Reference } from "../relations/reference.ts";
import { ReferenceIndex } from "../relations/reference-index.ts";
import {
  type CollectionDefinition,
  type CollectionName,
  collectionDefinitions,
} from "../schema/collection-definitions.ts";
import { collectionSchema } from "../schema/migrations.ts";
import { type Fields, type StoredRow, SyncModel } from "./sync-model.ts";

/** Beyond this many written rows, reading everything anew is about as quick as finding what they affect. */
const MAX_NOTED_ROWS = 10_000;

/** A row to write. One without a key is new and is assigned one. */
export type RowToWrite = Omit<StoredRow, "local_id"> & { readonly local_id?: number };

/**
 * The records of one kind, on disk and fully cached in memory, where secret fields stay encrypted. All calls are
 * synchronous, so that several changes fit into one transaction; a failed change affects neither disk nor memory.
 */
export class RecordCollection {
  readonly name: CollectionName;
  readonly definition: CollectionDefinition;
  readonly dbName: string;
  protected readonly database: Database;
  readonly #secretFields: readonly string[];
  #table: Table<StoredRow> | undefined;
  #cryptor: Cryptor | undefined;
  #models = new Map<number, SyncModel>();
  #modelsByRemoteId = new Map<number, SyncModel>();
  readonly #delayed = new Set<SyncModel>();
  #removalCount = 0;
  #writtenRows: Set<StoredRow> | "all" = "all";
  /** Built on first use. */
  #referenceIndexes = new Map<string, ReferenceIndex>();

  constructor(name: CollectionName, database: Database) {
    this.name = name;
    this.definition = collectionDefinitions[name];
    this.dbName = this.definition.dbName ?? name;
    this.database = database;
    const { cryptoFields, sodiumCryptoFields } = this.definition;
    this.#secretFields = [...cryptoFields, ...sodiumCryptoFields];
  }

  get cryptor(): Cryptor {
    invariant(this.#cryptor);
    return this.#cryptor;
  }

  get cryptorName(): string | undefined {
    return this.#cryptor?.cryptoName;
  }

  protected get table(): Table<StoredRow> {
    invariant(this.#table);
    return this.#table;
  }

  get models(): IteratorObject<SyncModel> {
    return this.#models.values();
  }

  get length(): number {
    return this.#models.size;
  }

  /** Lets callers detect that records were removed since they last checked. */
  get removalCount(): number {
    return this.#removalCount;
  }

  /** The records with changes that the service does not have yet. */
  get delayedModels(): IteratorObject<SyncModel> {
    return this.#delayed.values();
  }

  /** The rows that were written or removed since the last call, each in its former and its present form. */
  takeWrittenRows(): Set<StoredRow> | "all" {
    const rows = this.#writtenRows;
    this.#writtenRows = new Set();
    return rows;
  }

  /** Opens the table and loads it. Without a cryptor nothing is read. */
  initializeStorage(cryptor?: Cryptor): void {
    const { versions, upTo } = collectionSchema(this.name, cryptor);
    const tables = this.database.openTables(this.dbName, versions, upTo);
    this.#table = tables[this.dbName] as object as Table<StoredRow>;
    this.#cryptor = cryptor;
    this.#writtenRows = "all";
    this.#models.clear();
    this.#modelsByRemoteId.clear();
    this.#delayed.clear();
    this.#referenceIndexes.clear();
    for (const row of cryptor ? this.table.getAll() : []) {
      // Rows marked as deleted are only kept until the service has been told.
      if (row.status !== "DELETE_FAILED") this.#enter(new SyncModel(this, row));
    }
  }

  /** Encrypts secrets with this cryptor from now on; with `reEncrypt`, also those already on disk. */
  setCryptor(cryptor: Cryptor, reEncrypt = false): void {
    const former = this.#cryptor;
    const rows = reEncrypt && former ? this.#reEncrypt(cryptor) : [];
    this.database.onRollback(() => {
      this.#cryptor = former;
    });
    this.#cryptor = cryptor;
    for (const row of rows) {
      const model = this.findByLocalId(row.local_id);
      if (model) this.write(row, model, model.local_updated_at);
      else this.table.put(row);
    }
  }

  clearData(): void {
    this.database.transaction(() => {
      this.table.clear();
      for (const model of [...this.models]) this.#follow(model, null);
    });
  }

  findByLocalId(localId: number | null | undefined): SyncModel | undefined {
    return localId ? this.#models.get(localId) : undefined;
  }

  findByRemoteId(id: number | null | undefined): SyncModel | undefined {
    return id ? this.#modelsByRemoteId.get(id) : undefined;
  }

  /** The server id takes precedence, because it identifies the record on every device. */
  findById(reference: Reference | null | undefined): SyncModel | undefined {
    return this.findByRemoteId(reference?.id) ?? this.findByLocalId(reference?.local_id);
  }

  /** The records that refer to one of the targets through this relation. */
  findReferring(relation: string, ...targets: readonly Reference[]): SyncModel[] {
    const index = this.#referenceIndex(relation);
    const [only] = targets;
    // One record can refer to several of the targets in one list.
    return only && targets.length === 1
      ? index.find(only)
      : [...new Set(targets.flatMap((target) => index.find(target)))];
  }

  /** Decrypts the row for display: a value that cannot be decrypted is empty. */
  show(row: StoredRow): Record<string, unknown> {
    return this.#open(row, (field) => (this.#isSerializable(field) ? null : ""));
  }

  /**
   * Decrypts the row, leaving out the content it was received in. A value that cannot be decrypted is a
   * `CryptoError`.
   */
  read(row: StoredRow): Record<string, unknown> {
    return this.#open(row, (_, failure) => failure);
  }

  /** Decrypts the row including its content, or returns the error of the first value that cannot be decrypted. */
  readWhole(row: StoredRow): Fields | CryptoError {
    const plain = this.read(row);
    if (row.content) plain.content = this.openValue("content", row.content);
    const failure = Object.values(plain).find((value) => CryptoError.is(value));
    return failure ? this.#inContext(failure, row, "decrypt") : plain;
  }

  /** Returns a field's decrypted value, or the `CryptoError`. */
  openValue(field: string, value: unknown): unknown {
    if (!value || !this.#isSecret(field)) return value;
    const text = this.cryptor.decrypt(value as string);
    return this.#isSerializable(field) && !CryptoError.is(text) ? parse(text) : text;
  }

  /** Writes what the user has changed. Without a model the record is new. */
  save(model: SyncModel | undefined, fields: Fields): SyncModel {
    const sealed = this.seal(
      model ? this.#withoutLosses(model, fields) : fields,
      "set/local",
      model?.attributes,
    );
    const status = this.#statusAfterEdit(model, fields);
    const row = { ...model?.attributes, ...sealed, status };
    return this.write(this.noteEdit(row, model?.attributes), model, new Date());
  }

  /** Adds to a row that is being saved what must be remembered of its change. */
  protected noteEdit(row: RowToWrite, _former: StoredRow | undefined): RowToWrite {
    return row;
  }

  /** Deletes rows. One that the service knows is kept as a tombstone until the service has been told. */
  destroy(models: Iterable<SyncModel>, reason?: Pick<StoredRow, "wasGarbage">): void {
    this.database.transaction(() => {
      const unknown: number[] = [];
      for (const model of models) {
        if (model.hasRemoteId()) this.markAsDeleted({ ...model.attributes, ...reason });
        else unknown.push(model.attributes.local_id);
        this.#follow(model, null);
      }
      this.table.delete(unknown);
    });
  }

  /** Deletes rows permanently, without telling the service. */
  hardDestroy(models: Iterable<SyncModel>): void {
    const all = [...models];
    this.database.transaction(() => {
      this.table.delete(all.map(({ attributes }) => attributes.local_id));
      for (const model of all) this.#follow(model, null);
    });
  }

  /** The tombstones: deleted rows that the service has not been told about yet. */
  getDeletedRows(): StoredRow[] {
    return this.table.where("status", ["DELETE_FAILED"]);
  }

  markAsDeleted(row: StoredRow): void {
    this.table.put({ ...row, status: "DELETE_FAILED" });
  }

  removeDeletedRows(rows: readonly StoredRow[]): void {
    this.table.delete(rows.map(({ local_id }) => local_id));
  }

  /** Changes all matching rows in their stored form, keeping their statuses. Returns how many there were. */
  modifySome(matches: (row: StoredRow) => boolean, change: (row: StoredRow) => Fields): number {
    const matching = [...this.models].filter(({ attributes }) => matches(attributes));
    if (matching.length === 0) return 0;
    this.database.transaction(() => {
      for (const model of matching) {
        this.write({ ...model.attributes, ...change(model.attributes) }, model, model.local_updated_at);
      }
    });
    return matching.length;
  }

  /** Encrypts the fields for storage. Throws the `CryptoError` of a value that cannot be encrypted. */
  seal(fields: Fields, operation: EncryptionOperation, row?: Reference): Record<string, unknown> {
    const sealed: Record<string, unknown> = { ...fields };
    const model = this.#describe(row);
    for (const field in sealed) {
      if (this.#isSecret(field))
        sealed[field] = this.#sealValue(model, field, sealed[field], operation, this.cryptor);
    }
    return sealed;
  }

  /** Writes a row as it is: disk first, then memory. */
  write(row: RowToWrite, model?: SyncModel, localUpdatedAt: Date | null = null): SyncModel {
    return this.database.transaction(() => {
      const stored = this.table.put(row as StoredRow);
      const target = model ?? new SyncModel(this, stored);
      this.#follow(target, stored, localUpdatedAt);
      return target;
    });
  }

  #open(
    row: StoredRow,
    insteadOf: (field: string, failure: CryptoError) => unknown,
  ): Record<string, unknown> {
    return logger.withEncryptionLogin("local", this.dbName, () => {
      const plain: Record<string, unknown> = { ...row };
      if (row.content) plain.content = undefined;
      if (row.edit) plain.edit = undefined;
      if (row.edited) plain.edited = undefined;
      if (row.known) plain.known = undefined;
      for (const field of this.#secretFields) {
        if (!plain[field]) continue;
        const value = this.openValue(field, plain[field]);
        plain[field] = CryptoError.is(value) ? insteadOf(field, value) : value;
      }
      return plain;
    });
  }

  /**
   * A value that cannot be decrypted is shown as empty and comes back empty. That must not overwrite the stored
   * value.
   */
  #withoutLosses(model: SyncModel, fields: Fields): Fields {
    const lost = this.#secretFields.filter((field) => fields[field] === "" || fields[field] === null);
    const unreadable = lost.filter((field) => CryptoError.is(model.get(field)));
    return Object.fromEntries(Object.entries(fields).filter(([field]) => !unreadable.includes(field)));
  }

  /** A change to fields that are never synced does not need to be sent. */
  #statusAfterEdit(model: SyncModel | undefined, fields: Fields): EntitySyncStatus {
    if (!model?.hasRemoteId()) return "CREATE_FAILED";
    const { localRelations } = this.definition;
    return Object.keys(fields).every((field) => field in localRelations)
      ? model.attributes.status
      : "UPDATE_FAILED";
  }

  #reEncrypt(cryptor: Cryptor): StoredRow[] {
    return logger.withEncryptionLogin("migration", this.dbName, () =>
      this.table.getAll().map((row) => {
        const { edit } = row;
        const next = this.#reEncryptRow(row, cryptor);
        return edit?.base
          ? { ...next, edit: { ...edit, base: this.#reEncryptRow(edit.base, cryptor) } }
          : next;
      }),
    );
  }

  #reEncryptRow(row: StoredRow, cryptor: Cryptor): StoredRow {
    const changes: Record<string, unknown> = {};
    for (const field in row) {
      // An empty string is stored encrypted too.
      if (!this.#isSecret(field) || !row[field]) continue;
      const value = this.openValue(field, row[field]);
      if (value === undefined) continue;
      if (CryptoError.is(value)) {
        // The value is kept, since its key may still turn up.
        reCryptSkipReporter.report(this.#describe(row), field, value);
        continue;
      }
      changes[field] = this.#sealValue(this.#describe(row), field, value, "recrypt", cryptor);
    }
    return { ...row, ...changes };
  }

  #sealValue(
    model: ReportedModel,
    field: string,
    value: unknown,
    operation: EncryptionOperation,
    cryptor: Cryptor,
  ): string | null {
    if (value === null || value === undefined) return null;
    const text = this.#isSerializable(field) ? JSON.stringify(value) : String(value);
    doubleEncryptionDetector.detectValue(model, text, operation);
    const sealed = cryptor.encrypt(text);
    if (CryptoError.is(sealed)) throw this.#inContext(sealed, model.attributes, "encrypt");
    return sealed;
  }

  #inContext(
    failure: CryptoError,
    { id, local_id }: Reference,
    operation: "encrypt" | "decrypt",
  ): CryptoError {
    const { message } = failure;
    const kind = this.definition.entityName;
    return failure.withContext({ kind, id: id ?? null, local_id: local_id ?? 0, message, operation });
  }

  #describe(attributes: Reference = {}): ReportedModel {
    const { entityName, cryptoFields, sodiumCryptoFields } = this.definition;
    return { entityName, attributes, collection: this, cryptoFields, sodiumCryptoFields };
  }

  #isSecret(field: string): boolean {
    return field === "content" || this.#secretFields.includes(field);
  }

  #isSerializable(field: string): boolean {
    return field === "content" || this.definition.valueTypes[field] === "object";
  }

  #referenceIndex(relation: string): ReferenceIndex {
    let index = this.#referenceIndexes.get(relation);
    if (!index) {
      index = new ReferenceIndex(relation);
      for (const model of this.models) index.add(model);
      this.#referenceIndexes.set(relation, index);
    }
    return index;
  }

  /** Updates the cache after a write: the record gets these attributes or is removed. A rollback undoes this. */
  #follow(model: SyncModel, next: StoredRow | null, localUpdatedAt: Date | null = null): void {
    const { attributes, local_updated_at } = model;
    const former = this.#models.get(attributes.local_id) === model ? attributes : null;
    this.database.onRollback(() => this.#replace(model, next, former, local_updated_at));
    this.#replace(model, former, next, localUpdatedAt);
    if (this.#writtenRows === "all") return;
    for (const row of [former, next]) if (row) this.#writtenRows.add(row);
    if (this.#writtenRows.size > MAX_NOTED_ROWS) this.#writtenRows = "all";
  }

  #replace(
    model: SyncModel,
    former: StoredRow | null,
    next: StoredRow | null,
    localUpdatedAt: Date | null,
  ): void {
    if (former) {
      if (former.id && this.findByRemoteId(former.id) === model) this.#modelsByRemoteId.delete(former.id);
      this.#delayed.delete(model);
      for (const index of this.#referenceIndexes.values()) index.remove(model);
      if (!next) {
        this.#models.delete(former.local_id);
        this.#removalCount++;
      }
    }
    if (!next) return;
    model.attributes = next;
    model.local_updated_at = localUpdatedAt;
    this.#enter(model);
  }

  #enter(model: SyncModel): void {
    const { local_id, id } = model.attributes;
    this.#models.set(local_id, model);
    if (id) this.#modelsByRemoteId.set(id, model);
    if (model.isDelayed()) this.#delayed.add(model);
    for (const index of this.#referenceIndexes.values()) index.add(model);
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
