import { sameVault, vaultKeyOf } from "#shared/records/vault.ts";
import { relationsInto } from "./collections.ts";
import type { OpenedRecord } from "./received-record.ts";
import { mapReferences, type Reference, toStoredReference } from "./reference.ts";
import type { CollectionAnswer, Collections, KeySync, SyncCollection } from "./sync-collection.ts";
import type { StoredRow, SyncModel } from "./sync-model.ts";

/** Saves one set of a sync response to its collection. Call it inside a transaction. */
export function saveAnswer(
  collection: SyncCollection,
  { data, deletedIds = [], sent = new Map() }: CollectionAnswer,
  collections: Collections,
  options: KeySync,
): void {
  const deletedRows = new Map(collection.getDeletedRows().map((row) => [row.id, row]));
  for (const record of data) {
    const sentRow = record.local_id ? sent.get(record.local_id) : undefined;
    const deletedRow = deletedRows.get(record.id);
    if (sentRow && !sentRow.id) saveCreated(collection, record, sentRow, deletedRow, collections);
    else saveKnown(collection, record, sent, deletedRow, collections, options);
  }
  const gone = deletedIds.flatMap((id) => collection.findByRemoteId(id) ?? []);
  for (const model of gone) releaseFromOtherVaults(collections, model);
  collection.hardDestroy(gone);
  collection.removeDeletedRows(deletedIds.flatMap((id) => deletedRows.get(id) ?? []));
}

/** Saves a record that this push created on the server. Only its local id identifies it. */
function saveCreated(
  collection: SyncCollection,
  record: OpenedRecord,
  sentRow: StoredRow,
  deletedRow: StoredRow | undefined,
  collections: Collections,
): void {
  const model = collection.findByLocalId(sentRow.local_id);
  // An earlier pull may have stored the same record a second time, since it did not carry the local id.
  const found = collection.findByRemoteId(record.id);
  const twin = found === model ? undefined : found;
  if (twin) collection.hardDestroy([twin]);
  if (deletedRow) collection.removeDeletedRows([deletedRow]);

  if (!model) {
    collection.markAsDeleted({ ...sentRow, ...newestMark(record) });
    return;
  }
  if (twin?.isDelayed()) {
    collection.write({ ...twin.attributes, local_id: sentRow.local_id }, model, twin.local_updated_at);
  } else if (model.isDelayed() && model.attributes !== sentRow) {
    keepOwn(record, model);
  } else {
    store(collection, record, model.attributes, collections, model);
  }
  if (twin) repoint(collections, twin.attributes, model);
}

function saveKnown(
  collection: SyncCollection,
  record: OpenedRecord,
  sent: ReadonlyMap<number, StoredRow>,
  deletedRow: StoredRow | undefined,
  collections: Collections,
  options: KeySync,
): void {
  if (deletedRow) {
    // The deletion was sent and the record is still there: the server has refused it.
    const isRefused = sent.get(deletedRow.local_id)?.status === "DELETE_FAILED";
    if (isRefused) store(collection, record, deletedRow, collections);
    return;
  }
  const model = collection.findByRemoteId(record.id);
  const row = model?.attributes;
  const isSynced =
    collection.shouldSyncRaw(record, options) || (row && collection.shouldSyncRaw(row, options));
  if (!isSynced) return;
  if (model?.isDelayed() && sent.get(model.attributes.local_id) !== row) keepOwn(record, model);
  else store(collection, record, row, collections, model);
}

function newestMark({ id, updated_at }: OpenedRecord) {
  return { id, updated_at: updated_at as string | null };
}

/** The user has changed the record since, so keep that change for the next push. */
function keepOwn(record: OpenedRecord, model: SyncModel): void {
  const row = { ...model.attributes, ...newestMark(record), status: "UPDATE_FAILED" } as const;
  model.collection.write(row, model, model.local_updated_at);
}

function store(
  collection: SyncCollection,
  record: OpenedRecord,
  row: StoredRow | undefined,
  collections: Collections,
  model?: SyncModel,
): void {
  const { local_id: _, ...received } = collection.seal(record, "encrypt/db");
  const isShared = vaultKeyOf(record) !== null;
  const { commonFields, localRelations } = collection.definition;
  for (const field in localRelations) delete received[field];
  for (const [relation, into] of collection.syncedRelations) {
    if (relation in received) received[relation] = bind(received[relation], collections[into]);
  }
  if (commonFields?.includes("credentials_mode")) {
    received.credentials_mode = isShared
      ? (received.credentials_mode ?? row?.credentials_mode ?? null)
      : null;
  }
  const stored = collection.write(
    { ...row, ...received, id: record.id, is_shared: isShared, status: "SYNCHRONIZED" },
    model,
  );
  // Records that refer to this one may have arrived before it.
  if (!row) repoint(collections, { id: record.id }, stored);
}

/** Received references only have server ids; this adds the local ones. */
function bind(value: unknown, targets: SyncCollection) {
  return mapReferences(value, (received) => {
    const id = typeof received === "number" ? received : received.id;
    return toStoredReference(targets.findByRemoteId(id)?.attributes ?? { id });
  });
}

/** Redirects all references to `former` to the record. */
function repoint(
  collections: Collections,
  former: Reference,
  { collection, attributes: target }: SyncModel,
): void {
  const isFormer = ({ local_id, id }: Reference) =>
    local_id ? local_id === former.local_id : id === former.id;
  for (const { name, relation } of relationsInto[collection.name]) {
    for (const referrer of collections[name].findReferring(relation, former)) {
      const references = mapReferences(referrer.attributes[relation], (reference) =>
        isFormer(reference) ? toStoredReference(target) : reference,
      );
      const row = { ...referrer.attributes, [relation]: references };
      referrer.collection.write(row, referrer, referrer.local_updated_at);
    }
  }
}

/**
 * For a shared record that leaves this device. It may only be out of the user's reach, so records of other vaults go on
 * naming it by its server id: they are not collected as garbage, and find it again should it come back.
 */
export function releaseFromOtherVaults(
  collections: Collections,
  { collection, attributes: gone }: SyncModel,
): void {
  if (vaultKeyOf(gone) === null || !gone.id) return;
  for (const { name, relation } of relationsInto[collection.name]) {
    const { nameOfSetInSync, localRelations = {} } = collections[name].definition;
    if (!nameOfSetInSync || relation in localRelations) continue;
    for (const referrer of collections[name].findReferring(relation, gone)) {
      if (sameVault(referrer.attributes, gone)) continue;
      const references = mapReferences(referrer.attributes[relation], (reference) =>
        reference.local_id === gone.local_id ? toStoredReference({ id: gone.id }) : reference,
      );
      referrer.collection.write(
        { ...referrer.attributes, [relation]: references },
        referrer,
        referrer.local_updated_at,
      );
    }
  }
}
