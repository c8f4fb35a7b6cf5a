import { deepEqual } from "#shared/deep-equal.ts";
import { sameVault } from "#shared/records/vault.ts";
import { CryptoError } from "../../encryption/crypto-error.ts";
import type { RecordDatabase } from "../collections/record-database.ts";
import type { Collections } from "../collections/sync-collection.ts";
import type { Fields, StoredRow, SyncModel } from "../collections/sync-model.ts";
import type { Database } from "../database/database.ts";
import {
  mapReferences,
  type Reference,
  referencesIn,
  type StoredReference,
  toStoredReference,
} from "../relations/reference.ts";
import { isPassedOver } from "../relations/relations-in-force.ts";
import { type CollectionName, ownFields, relationsOf } from "../schema/collection-definitions.ts";

/** A record that is being stored. Saving fills in its ids. */
interface Entity {
  local_id: number | null;
  id?: number | null;
}

/**
 * The decrypted records of one collection. Like the collections it is synchronous, inside or outside a transaction.
 */
export class EntityRepository<Kind extends object = Fields> {
  readonly collection: Collections[CollectionName];
  protected readonly collections: Collections;
  protected readonly database: Database;

  constructor(name: CollectionName, { collections, database }: RecordDatabase) {
    this.collection = collections[name];
    this.collections = collections;
    this.database = database;
  }

  get length(): number {
    return this.collection.length;
  }

  count(): number {
    return this.length;
  }

  countOf(matches: (row: StoredRow) => boolean): number {
    return this.collection.models.reduce((count, { attributes }) => count + (matches(attributes) ? 1 : 0), 0);
  }

  countShared(): number {
    return this.countOf(({ is_shared }) => is_shared === true);
  }

  getModel(reference: Reference | null | undefined): SyncModel | undefined {
    return this.collection.findById(reference);
  }

  getAll(options?: { local_updated_at?: boolean }): Fields[] {
    return this.collection.models.map((model) => this.modelToJson(model, options)).toArray();
  }

  get(reference: Reference | null | undefined): Fields | null {
    const model = this.getModel(reference);
    return model ? this.modelToJson(model) : null;
  }

  last(): Fields | null {
    const model = [...this.collection.models].at(-1);
    return model ? this.modelToJson(model) : null;
  }

  modelToJson(model: SyncModel, { local_updated_at = false } = {}): Fields {
    const plain = this.collection.show(model.attributes);
    return local_updated_at ? { ...plain, local_updated_at: model.local_updated_at } : plain;
  }

  /** The reference by which other rows refer to the record; null if it is not stored. */
  getAsRepositoryID(reference: Reference | null | undefined): StoredReference | null {
    const model = this.getModel(reference);
    return model ? toStoredReference(model.attributes) : null;
  }

  /**
   * Writes the record only if it differs from the stored one, so that unchanged records are not sent again.
   * `others` are row fields that the entity does not have.
   */
  save(entity: Entity & Partial<Kind>, others: Fields = {}): void {
    const model = this.getModel(entity);
    const given = this.mapEntityToModel({ ...entity, ...others } as object as Kind);
    const fields = model ? this.#withHidden(model, given) : given;
    if (model && !this.#differs(model, fields)) this.#nameStored(entity, model);
    else this.set(entity, fields);
  }

  /** Writes the fields unconditionally and fills in the entity's ids. */
  set(entity: Entity, fields: Fields): SyncModel {
    return this.database.transaction(() => {
      const model = this.collection.save(this.getModel(entity), fields);
      this.#nameStored(entity, model);
      return model;
    });
  }

  /** Extracts the row's own, unencrypted fields from a full record. */
  protected mapEntityToModel(entity: Kind): Fields {
    const { definition, name } = this.collection;
    const record = entity as Fields;
    const fields: Record<string, unknown> = {};
    for (const field of ownFields(definition)) fields[field] = record[field] ?? null;
    for (const [relation, into] of Object.entries(relationsOf[name])) {
      fields[relation] = this.#referTo(into, record[relation]);
    }
    if (definition.nameOfSetInSync) {
      fields.is_shared = Boolean(record.is_shared);
      fields.encrypted_with = record.encrypted_with ?? null;
    }
    return fields;
  }

  /** Writes records of a kind that is never synced, in one transaction. */
  bulkSetUnsyncable(records: readonly (Entity & Fields)[]): void {
    this.database.transaction(() => {
      for (const { local_id, id: _, status: __, ...fields } of records) {
        this.collection.save(this.getModel({ local_id }), fields);
      }
    });
  }

  /** Null when the record is not stored. */
  delete(reference: Reference): null | undefined {
    const model = this.getModel(reference);
    if (!model) return null;
    this.deleteAllInArray([model]);
  }

  deleteMany(references: readonly Reference[]): void {
    this.deleteAllInArray(references.flatMap((reference) => this.getModel(reference) ?? []));
  }

  deleteAllInArray(models: readonly SyncModel[]): void {
    this.collection.destroy(models);
  }

  deleteAllBasedOn(relation: string, ...entities: readonly Reference[]): void {
    this.deleteAllInArray(this.filterBasedOn(relation, ...entities));
  }

  unsetAllInArray(models: readonly SyncModel[], relation: string): void {
    this.database.transaction(() => {
      for (const model of models) this.collection.save(model, { [relation]: null });
    });
  }

  unsetDependencyBasedOn(relation: string, ...entities: readonly Reference[]): void {
    this.unsetAllInArray(this.filterBasedOn(relation, ...entities), relation);
  }

  /** The records that refer to one of the entities through this relation. */
  filterBasedOn(relation: string, ...entities: readonly Reference[]): SyncModel[] {
    return this.collection.findReferring(relation, ...entities);
  }

  filterWithProperty(field: string, ...values: readonly unknown[]): SyncModel[] {
    const wanted = new Set(values);
    wanted.delete(null);
    return this.collection.models.filter((model) => wanted.has(model.get(field))).toArray();
  }

  #differs({ attributes }: SyncModel, fields: Fields): boolean {
    const stored = this.collection.read(attributes);
    const relations = relationsOf[this.collection.name];
    return Object.entries(fields).some(([field, value]) => {
      if (value === stored[field]) return false;
      const into = relations[field];
      const former = into ? this.#referTo(into, stored[field]) : (stored[field] ?? null);
      return CryptoError.is(former) ? Boolean(value) : !deepEqual(former, value);
    });
  }

  /**
   * Keeps the references that were not shown, so that the user cannot have removed them: their targets have not been
   * received yet, were deleted elsewhere, or do not count. In another vault, the latter could come to count.
   */
  #withHidden(model: SyncModel, fields: Fields): Fields {
    const { attributes } = model;
    const staysInVault = sameVault(attributes, fields);
    const hidden = Object.entries(relationsOf[this.collection.name]).filter(([relation, into]) => {
      if (fields[relation] !== null || !attributes[relation]) return false;
      const targets = this.collections[into];
      if (referencesIn(attributes[relation]).some((target) => !targets.findById(target))) return true;
      return staysInVault && isPassedOver(this.collections, model, relation);
    });
    return { ...fields, ...Object.fromEntries(hidden.map(([relation]) => [relation, attributes[relation]])) };
  }

  #referTo(into: CollectionName, value: unknown) {
    return mapReferences(value, (reference) => {
      const target = this.collections[into].findById(reference);
      if (target) return toStoredReference(target.attributes);
      // A list keeps entries that have not been received yet, or connections would bypass a missing jump host.
      return Array.isArray(value) && reference.id ? toStoredReference({ id: reference.id }) : null;
    });
  }

  #nameStored(entity: Entity, { attributes }: SyncModel): void {
    const { local_id, id } = entity;
    this.database.onRollback(() => Object.assign(entity, { local_id, id }));
    entity.local_id = attributes.local_id;
    entity.id = attributes.id ?? null;
  }
}
