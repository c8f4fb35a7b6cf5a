import type { EntitySyncStatus } from "#shared/records/statuses.ts";
import type { EditTimes } from "../merging/edit-times.ts";
import type { PendingEdit } from "../merging/pending-edit.ts";
import type { RecordCollection } from "./record-collection.ts";

export type Fields = Readonly<Record<string, unknown>>;

/** A record as stored on disk and in memory: secret fields are encrypted, and other records are references. */
export interface StoredRow extends Fields {
  readonly local_id: number;
  /** Missing until the service has given one. */
  readonly id?: number;
  readonly status: EntitySyncStatus;
  readonly updated_at?: string | null;
  readonly is_shared?: boolean;
  readonly encrypted_with?: number | null;
  /** Missing once the service has the record as it is. */
  readonly edit?: PendingEdit;
  readonly edited?: EditTimes;
  /** Whether a deleted record was cleared away because its target was gone, which the user has not asked for. */
  readonly wasGarbage?: boolean;
  /** For other accounts that have the record, by user id: its id and vault there, and until when its changes went there. */
  readonly known?: Readonly<Record<number, { id: number; until: number; vault: number | null } | undefined>>;
}

/** One stored record. Only its collection changes it. */
export class SyncModel {
  readonly collection: RecordCollection;
  /** Replaced as a whole on every change, so that comparing references detects a change. */
  attributes: StoredRow;
  /** When it was last changed here, in this run of the program. */
  local_updated_at: Date | null = null;

  constructor(collection: RecordCollection, attributes: StoredRow) {
    this.collection = collection;
    this.attributes = attributes;
  }

  get entityName(): string {
    return this.collection.definition.entityName;
  }

  get cryptoFields(): readonly string[] {
    return this.collection.definition.cryptoFields;
  }

  get sodiumCryptoFields(): readonly string[] {
    return this.collection.definition.sodiumCryptoFields;
  }

  /** The decrypted value, or a `CryptoError`. */
  get(field: string): unknown {
    return this.collection.openValue(field, this.attributes[field]);
  }

  hasRemoteId(): boolean {
    return Boolean(this.attributes.id);
  }

  /** Whether the record has changes that the service does not have yet. */
  isDelayed(): boolean {
    return this.attributes.status !== "SYNCHRONIZED";
  }
}
