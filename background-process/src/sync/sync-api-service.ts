import type { PushBody, SyncAnswer } from "#shared/cloud/records.ts";
import { logger } from "#shared/logger/logger.ts";
import { SyncSetName } from "#shared/records/set-names.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import { attempt } from "#shared/result.ts";
import { AggregatedCryptoError, CryptoError } from "../encryption/crypto-error.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import type { ResendScope, SentRows, SyncCollection } from "../storage/collections/sync-collection.ts";
import type { SyncModel } from "../storage/collections/sync-model.ts";
import { followMoves } from "../storage/merging/follow-moves.ts";
import type { KeySync } from "../storage/merging/key-sync.ts";
import { markAsLost } from "../storage/merging/send-again.ts";
import { hasWorkingKey, isOlderThanRun, type RunRights } from "../storage/merging/vault-rights.ts";
import {
  type SyncedCollectionName,
  syncedCollectionNames,
} from "../storage/schema/collection-definitions.ts";
import type { Store } from "../storage/store.ts";
import { getForChangePassword } from "../storage/wire/password-change-record.ts";
import type { PushRecord } from "../storage/wire/push-record.ts";
import type { OpenedRecord, OpeningOptions, ReceivedRecord } from "../storage/wire/received-record.ts";
import { fixAfterPermissionDowngrade, wouldDropRecords } from "./permission-downgrade.ts";
import type { SyncOptions } from "./sync-options.ts";

/** The records that went into a push. They are only passed along with that push's complete response. */
export type SentRecords = ReadonlyMap<SyncedCollectionName, SentRows>;

interface PendingPush {
  body: Omit<PushBody, "last_synced" | "last_answer" | "names_lost">;
  /** Whether the service seems to have lost some of these records. */
  names_lost: boolean;
  sent: SentRecords;
}

/** Turns the stored records into pushes, and answers of the cloud service into stored records. */
export class SyncApiService {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  get #syncable(): SyncCollection[] {
    return syncedCollectionNames.map((name) => this.#store.collections[name]);
  }

  /** Returns undefined if nothing is pending. Throws the failures of all records that cannot be encrypted. */
  buildPushData(options: SyncOptions): PendingPush | undefined {
    // New records are marked as sent, all in one transaction.
    return this.#store.database.transaction(() => this.#buildPushData(options));
  }

  #buildPushData(options: SyncOptions): PendingPush | undefined {
    const { collections } = this.#store;
    followMoves(collections);
    const sets: Partial<Record<SyncSetName, PushRecord[]>> = {};
    const delete_sets: Partial<Record<SyncSetName, number[]>> = {};
    const sent = new Map<SyncedCollectionName, SentRows>();
    const errors: CryptoError[] = [];
    for (const name of syncedCollectionNames) {
      const collection = collections[name];
      const push = collection.buildPushData(options, collections);
      if (CryptoError.is(push)) {
        errors.push(push);
        continue;
      }
      const { nameOfSetInSync: set } = collection;
      if (push.updatedEntities.length > 0) sets[set] = push.updatedEntities;
      if (push.deletedEntities.length > 0) delete_sets[set] = push.deletedEntities;
      sent.set(name, push.sent);
    }
    if (errors.length > 0) throw reported("sync encrypt failed", errors);
    const isEmpty = Object.keys(sets).length === 0 && Object.keys(delete_sets).length === 0;
    const names_lost = [...sent.values()].some((rows) => rows.values().some(({ edit }) => edit?.isLost));
    return isEmpty ? undefined : { body: { ...sets, delete_sets }, names_lost, sent };
  }

  /**
   * Saves the whole response, or nothing if one of its records cannot be decrypted. False if there is no response.
   */
  gotSyncData(answer: SyncAnswer | undefined, options: SyncOptions, pushed?: SentRecords): boolean {
    if (!answer) return false;
    const isPutBack = answer.is_put_back === true;
    const sent = isPutBack ? undefined : pushed;
    const clockLead = answer.time === undefined ? undefined : answer.time - Date.now();
    const { opened, unreadable } = this.#open(answer, options);
    const deleted = answer.delete_sets ?? answer.deleted_sets ?? {};
    const { collections, database } = this.#store;
    database.transaction(() => {
      for (const collection of isPutBack ? this.#syncable : []) {
        const named = answer[collection.nameOfSetInSync]?.map(({ id }) => id);
        markAsLost(collection, new Set(named), options);
      }
      this.#removeRelationsOf(answer, deleted);
      for (const [name, record] of unreadable) collections[name].replaceUnreadable(record, sent?.get(name));
      for (const name of syncedCollectionNames) {
        const collection = collections[name];
        logger.withEncryptionLogin("sync.save", collection.dbName, () => {
          const set = collection.nameOfSetInSync;
          const setAnswer = {
            data: opened.get(name) ?? [],
            deletedIds: deleted[set],
            newerIds: answer.newer_sets?.[set],
            sent: sent?.get(name),
            clockLead,
            isPutBack,
          };
          collection.saveSyncData(setAnswer, collections, options.syncKeysAndIdentities);
        });
      }
    });
    return true;
  }

  markAllSyncableCollectionsAsUpdateFailed(scope: ResendScope): void {
    this.#store.database.transaction(() => {
      for (const collection of this.#syncable) collection.markAsUpdateFailed(scope);
    });
  }

  hasSyncableEntities(): boolean {
    return this.#syncable.some(({ length }) => length > 0);
  }

  hasUnsyncedEntities(): boolean {
    return this.#syncable.some((collection) => collection.hasUnsyncedEntities());
  }

  countUnsent(options: KeySync): number {
    return this.#syncable.reduce((sum, collection) => sum + collection.countUnsent(options), 0);
  }

  /** Drops the tombstones of records that the service never had. */
  removeUnsyncedDeleteFailedData(): void {
    const outcome = attempt(() => {
      for (const collection of this.#syncable) collection.removeUnsyncedDeleteFailedData();
    });
    if (!outcome.ok) logger.exception("Cannot remove unsynced deleted data", outcome.error);
  }

  wouldDropRecords(run: RunRights): boolean {
    return wouldDropRecords(this.#store, run);
  }

  tryFixCollectionsAfterPermissionDowngrade(run: RunRights): void {
    fixAfterPermissionDowngrade(this.#store, run);
  }

  /** Whether a change of a shared record waits. It may be a personal record's move, which only a sync can undo. */
  hasUnsyncedSharedEntities(): boolean {
    return this.#syncable.some((collection) =>
      [...collection.delayedModels.map(({ attributes }) => attributes), ...collection.getDeletedRows()].some(
        (row) => vaultKeyOf(row) !== null,
      ),
    );
  }

  /**
   * The changes that no push can carry. Saved as sent with a complete answer, they give way to it. What the service has lost
   * together with its vault is only here: it stays unsent, so that a log-out names it.
   */
  findChangesWithoutKey(run: RunRights): SentRecords | undefined {
    const isStuck = (model: SyncModel) =>
      model.hasRemoteId() &&
      !model.attributes.edit?.isLost &&
      !hasWorkingKey(run, model.attributes) &&
      isOlderThanRun(run, model);
    const found = new Map<SyncedCollectionName, SentRows>();
    for (const name of syncedCollectionNames) {
      const stuck = this.#store.collections[name].delayedModels.filter(isStuck);
      const rows = new Map(stuck.map(({ attributes }) => [attributes.local_id, attributes]));
      if (rows.size > 0) found.set(name, rows);
    }
    return found.size > 0 ? found : undefined;
  }

  /** Drops changes that no push can carry. Call this only after a complete answer, which did not replace them, is saved. */
  giveUp(changes: SentRecords): void {
    for (const [name, rows] of changes) {
      this.#store.collections[name].modifySome(
        (row) => rows.get(row.local_id) === row,
        () => ({ status: "SYNCHRONIZED", edit: undefined }),
      );
    }
  }

  /** Every personal record, encrypted with the keys of a new password. */
  getReEncryptedData(cryptor: Cryptor, syncKeysAndIdentities: boolean): PushRecord[] {
    const { collections } = this.#store;
    return this.#syncable
      .filter(({ useInResetPassword }) => useInResetPassword)
      .flatMap((collection) =>
        logger.withEncryptionLogin("change password", collection.dbName, () =>
          collection.models
            .filter(
              ({ attributes }) =>
                vaultKeyOf(attributes) === null &&
                collection.shouldSyncRaw(attributes, { syncKeysAndIdentities }),
            )
            .map((model) => getForChangePassword(model, cryptor, collections, { syncKeysAndIdentities }))
            .toArray(),
        ),
      );
  }

  #open(answer: SyncAnswer, options: OpeningOptions) {
    const errors: CryptoError[] = [];
    const unreadable: [SyncedCollectionName, ReceivedRecord][] = [];
    const passedOver: CryptoError[] = [];
    const opened = new Map<SyncedCollectionName, OpenedRecord[]>();
    for (const name of syncedCollectionNames) {
      const collection = this.#store.collections[name];
      const records: OpenedRecord[] = [];
      opened.set(name, records);
      logger.withEncryptionLogin("sync.decrypt", collection.dbName, () => {
        for (const received of answer[collection.nameOfSetInSync] ?? []) {
          const record = collection.decryptDataFromBackend(received as ReceivedRecord, options);
          // Any editor can write what the vault's key does not decrypt, and must not stop the others' sync by it.
          const key = vaultKeyOf(received as ReceivedRecord);
          if (!CryptoError.is(record)) records.push(record);
          else if (key !== null && options.cryptor.vaults?.has(key)) {
            passedOver.push(record);
            unreadable.push([name, received as ReceivedRecord]);
          } else errors.push(record);
        }
      });
    }
    if (errors.length > 0) throw reported("sync decrypt failed", errors);
    if (passedOver.length > 0) reported("Shared records do not open and are passed over", passedOver);
    return { opened, unreadable };
  }

  /** Local data that refers to these records must be looked up before they are deleted. */
  #removeRelationsOf(answer: SyncAnswer, deleted: NonNullable<SyncAnswer["delete_sets"]>): void {
    const store = this.#store;
    const { hostLatestActivitiesRepository: activities } = store;
    const find = (set: "host_set" | "identity_set" | "group_set", name: SyncedCollectionName) => {
      if (!deleted[set]) return [];
      // This device knows a new record, whose answer it never got, by its local id only.
      const localIds = new Map(answer[set]?.map(({ id, local_id }) => [id, local_id]));
      return deleted[set].flatMap(
        (id) => store.collections[name].findById({ id, local_id: localIds.get(id) })?.attributes ?? [],
      );
    };

    const hosts = find(SyncSetName.HOSTS, "hosts");
    if (hosts.length > 0) {
      activities.deleteAllBasedOn("host", ...hosts);
      store.historyRepository.deleteHostInteractions(hosts.flatMap(({ id }) => id ?? []));
      store.workspaceTemplatesRepository.deleteHostsFromWorkspaceTemplates(
        hosts.map(({ local_id }) => local_id),
      );
    }
    activities.unsetDependencyBasedOn("latest_used_identity", ...find(SyncSetName.IDENTITIES, "identities"));
    for (const group of find(SyncSetName.GROUPS, "groups"))
      store.cloudConfigRepository.cleanAllForGroup(group);
  }
}

function reported(message: string, errors: readonly CryptoError[]): AggregatedCryptoError {
  const error = new AggregatedCryptoError(errors);
  logger.exception(message, error, { extra: { errorContext: error.errorContext } });
  return error;
}
