import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import type { SyncSetName } from "#shared/records/set-names.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import { AggregatedCryptoError, CryptoError } from "../../encryption/crypto-error.ts";
import type { Cryptor } from "../../encryption/cryptor.ts";
import type { SyncOptions } from "../../sync/sync-options.ts";
import type { Database } from "../database/database.ts";
import type { KeySync } from "../merging/key-sync.ts";
import { startEdit, withEdit } from "../merging/pending-edit.ts";
import { saveAnswer } from "../merging/save-answer.ts";
import { UnansweredRows } from "../merging/unanswered-rows.ts";
import { mayBePushed } from "../merging/vault-rights.ts";
import { referencesIn } from "../relations/reference.ts";
import {
  type CollectionName,
  relationsOf,
  type SyncedCollectionName,
} from "../schema/collection-definitions.ts";
import { type PushRecord, toPushRecord } from "../wire/push-record.ts";
import {
  type OpenedRecord,
  type OpeningOptions,
  openReceivedRecord,
  type ReceivedRecord,
} from "../wire/received-record.ts";
import { RecordCollection, type RowToWrite } from "./record-collection.ts";
import { type Fields, type StoredRow, SyncModel } from "./sync-model.ts";

export type Collections = {
  readonly [Name in CollectionName]: Name extends SyncedCollectionName ? SyncCollection : RecordCollection;
};

/**
 * The rows that went into a push, by local id. The push's complete response is saved together with them, because
 * they show what has changed meanwhile and which records the push created.
 */
export type SentRows = ReadonlyMap<number, StoredRow>;

interface CollectionPush {
  updatedEntities: PushRecord[];
  /** Server ids. */
  deletedEntities: number[];
  sent: SentRows;
}

export interface CollectionAnswer {
  data: readonly OpenedRecord[];
  deletedIds?: readonly number[];
  /** Sent records that the service has in a newer form, into which the device's edits are to be merged. */
  newerIds?: readonly number[];
  /**
   * How far the service's clock is ahead of this device's, in milliseconds: either may be wrong. Missing in an answer that
   * broke off.
   */
  clockLead?: number;
  /** Whether the service was put back to an older state, so that its records can be older than ours. */
  isPutBack?: boolean;
  /** Only given with the complete response to the push that contained these rows. */
  sent?: SentRows;
}

export interface ResendScope {
  vaultKeyIds: ReadonlySet<number | null>;
  /** False leaves personal keys and identities out. */
  syncKeysAndIdentities?: boolean;
}

/** The records of one kind that are synced between the user's devices through the cloud service. */
export class SyncCollection extends RecordCollection {
  readonly nameOfSetInSync: SyncSetName;
  /** Whether the records are re-encrypted for the service when the account's password changes. */
  readonly useInResetPassword: boolean;
  /** The relations that are synced, each with the collection that it points to. */
  readonly syncedRelations: readonly (readonly [relation: string, into: SyncedCollectionName])[];
  /** Those of them without whose target the record is useless. */
  readonly neededRelations: SyncCollection["syncedRelations"];
  readonly unanswered: UnansweredRows;
  #isReadable = new WeakMap<StoredRow, boolean>();
  #reported = new Set<number>();
  #checkedRemovalCount = -1;

  constructor(name: SyncedCollectionName, database: Database) {
    super(name, database);
    this.unanswered = new UnansweredRows(this, database);
    const { nameOfSetInSync, useInResetPassword = true, localRelations } = this.definition;
    this.nameOfSetInSync = nameOfSetInSync!;
    this.useInResetPassword = useInResetPassword;
    this.syncedRelations = Object.entries(relationsOf[name]).filter(
      (entry): entry is [string, SyncedCollectionName] => !(entry[0] in localRelations),
    );
    this.neededRelations = this.syncedRelations.filter(([relation]) =>
      this.definition.neededRelations?.includes(relation),
    );
  }

  override initializeStorage(cryptor?: Cryptor): void {
    super.initializeStorage(cryptor);
    this.unanswered.open(cryptor !== undefined);
  }

  override clearData(): void {
    this.database.transaction(() => {
      super.clearData();
      this.unanswered.clear();
    });
  }

  override hardDestroy(models: Iterable<SyncModel>): void {
    const all = [...models];
    super.hardDestroy(all);
    this.unanswered.forget(all.map(({ attributes }) => attributes.local_id));
  }

  hasUnsyncedEntities(): boolean {
    return !this.delayedModels.next().done;
  }

  protected override noteEdit(row: RowToWrite, former: StoredRow | undefined): RowToWrite {
    return withEdit(this, row, former);
  }

  /** The changes that a push would send now, of all rows or of some. */
  countUnsent(options: KeySync, matches: (row: StoredRow) => boolean = () => true): number {
    const isSent = (row: StoredRow) => this.shouldSyncRaw(row, options) && matches(row);
    const changed = this.delayedModels.filter(({ attributes }) => isSent(attributes)).toArray();
    return changed.length + this.getDeletedRows().filter((row) => row.id && isSent(row)).length;
  }

  /** Whether the record is synced. */
  shouldSyncRaw(row: Fields, { syncKeysAndIdentities }: KeySync): boolean {
    return syncKeysAndIdentities || !this.definition.followsKeySync || vaultKeyOf(row) !== null;
  }

  /** Marks all records that are personal or in one of these vaults to be sent again. */
  markAsUpdateFailed({ vaultKeyIds, syncKeysAndIdentities = true }: ResendScope): void {
    const isIn = (row: StoredRow) => vaultKeyOf(row) === null || vaultKeyIds.has(row.encrypted_with ?? null);
    this.modifySome(
      (row) =>
        row.status === "SYNCHRONIZED" && isIn(row) && this.shouldSyncRaw(row, { syncKeysAndIdentities }),
      () => ({ status: "UPDATE_FAILED", edit: startEdit() }),
    );
  }

  /** Removes a team's records without tombstones, which the next push would turn into deletions for all members. */
  removeSharedData(): void {
    const isShared = (row: StoredRow) => vaultKeyOf(row) !== null;
    this.database.transaction(() => {
      this.hardDestroy(this.models.filter(({ attributes }) => isShared(attributes)));
      this.removeDeletedRows(this.getDeletedRows().filter(isShared));
    });
  }

  /** Drops the tombstones of records that the service never had. */
  removeUnsyncedDeleteFailedData(): void {
    const rows = this.getDeletedRows().filter((row) => !("id" in row));
    this.removeDeletedRows(rows);
  }

  /**
   * Deletes the records that are useless without a target that is gone, such as a forwarding without its host. If the user
   * has moved both to a vault that was closed to them since, the service gives both back as they were: the forwarding then
   * names the host that it had before, and is not deleted for the whole team.
   */
  collectGarbage(collections: Collections): void {
    const needed = this.neededRelations;
    // A target that this device has never seen may still arrive, unless the service has lost the record itself.
    const isGarbage = (row: StoredRow) =>
      needed.some(([relation, into]) =>
        referencesIn(row[relation]).some(
          (target) => (target.local_id || row.edit?.isLost) && !collections[into].findById(target),
        ),
      );
    // If no target has been removed, only locally written records can have a dangling reference.
    const removalCount = needed.reduce((sum, [, into]) => sum + collections[into].removalCount, 0);
    const suspects = removalCount === this.#checkedRemovalCount ? this.delayedModels : this.models;
    for (const model of suspects.filter(({ attributes }) => isGarbage(attributes)).toArray()) {
      const { base, moves, isLost } = model.attributes.edit ?? {};
      const needs = needed.map(([relation]) => [relation, base?.[relation]]);
      const row: StoredRow = { ...model.attributes, ...Object.fromEntries(needs) };
      if (base && moves && !isGarbage(row)) this.write(row, model, model.local_updated_at);
      // The service has lost the record. Whoever has it with its target sends both, so no deletion may go up.
      else if (isLost) this.hardDestroy([model]);
      else this.destroy([model], { wasGarbage: true });
    }
    this.#checkedRemovalCount = removalCount;
  }

  /**
   * Collects all pending changes. A record that cannot be decrypted stays pending, and so do records that need it.
   */
  buildPushData(options: SyncOptions, collections: Collections): CollectionPush | AggregatedCryptoError {
    return logger.withEncryptionLogin("sync", this.dbName, () => {
      const sent = new Map<number, StoredRow>();
      const updatedEntities: PushRecord[] = [];
      const errors: CryptoError[] = [];
      const deletedUnanswered = this.unanswered.deleted.map((row) => new SyncModel(this, row));
      for (const model of [...this.delayedModels, ...deletedUnanswered]) {
        const row = model.attributes;
        if (!mayBePushed(options, row)) continue;
        if (!this.shouldSyncRaw(row, options) || !this.#hasSendableTargets(model, options, collections))
          continue;
        const plain = this.readWhole(row);
        if (CryptoError.is(plain)) {
          this.#reportOnce(plain, row);
          continue;
        }
        const record = toPushRecord(model, plain, options, collections);
        if (CryptoError.is(record)) errors.push(record);
        else updatedEntities.push(record);
        sent.set(row.local_id, row);
      }
      if (errors.length > 0) return new AggregatedCryptoError(errors);
      this.unanswered.add([...sent.values()].filter(({ id }) => !id));

      const deleted = this.getDeletedRows().filter((row) => row.id && this.shouldSyncRaw(row, options));
      for (const row of deleted) sent.set(row.local_id, row);
      return { updatedEntities, deletedEntities: deleted.map(({ id }) => id!), sent };
    });
  }

  decryptDataFromBackend(record: ReceivedRecord, options: OpeningOptions): OpenedRecord | CryptoError {
    return openReceivedRecord(record, this.definition, options);
  }

  /**
   * Lets an unsent edit take the place of a record that no key opens. With that one's time, the service takes the edit for one
   * of its latest state.
   */
  replaceUnreadable({ id, local_id, updated_at }: ReceivedRecord, sent?: SentRows): void {
    // A new record is known by its local id only, which the service tells the device that has made it.
    const made = local_id && sent?.has(local_id) ? this.findByLocalId(local_id) : undefined;
    const model = this.findByRemoteId(id) ?? made;
    if (!model?.isDelayed()) return;
    this.write({ ...model.attributes, id, updated_at: updated_at as string }, model, model.local_updated_at);
  }

  /** Saves what the service has sent, except for records that the user has changed or deleted since. */
  saveSyncData(answer: CollectionAnswer, collections: Collections, syncKeysAndIdentities: boolean): void {
    // Without a key the stored records are unknown, so the response must be fetched again.
    invariant(this.cryptorName);
    this.database.transaction(() => {
      saveAnswer(this, answer, collections, { syncKeysAndIdentities });
      this.unanswered.forget(answer.sent?.keys() ?? []);
    });
  }

  /** New records that this one refers to are sent with it, so they must be sendable too. */
  #hasSendableTargets(
    model: SyncModel,
    options: SyncOptions,
    collections: Collections,
    asked = new Set<SyncModel>(),
  ): boolean {
    asked.add(model);
    return this.syncedRelations.every(([relation, into]) =>
      referencesIn(model.attributes[relation]).every((reference) => {
        const targets = collections[into];
        const target = targets.findById(reference);
        if (!target || target.hasRemoteId() || asked.has(target)) return true;
        if (!targets.shouldSyncRaw(target.attributes, options)) return true;
        return (
          mayBePushed(options, target.attributes) &&
          targets.#canBeRead(target.attributes) &&
          targets.#hasSendableTargets(target, options, collections, asked)
        );
      }),
    );
  }

  #canBeRead(row: StoredRow): boolean {
    const isReadable = this.#isReadable.get(row) ?? !CryptoError.is(this.readWhole(row));
    this.#isReadable.set(row, isReadable);
    return isReadable;
  }

  #reportOnce(failure: CryptoError, { local_id }: StoredRow): void {
    if (this.#reported.has(local_id)) return;
    this.#reported.add(local_id);
    const { errorContext } = failure;
    logger.exception("A record cannot be read and is not synchronised", failure, { extra: { errorContext } });
  }
}
