import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import { sameVault, vaultKeyOf } from "#shared/records/vault.ts";
import type {
  CollectionAnswer,
  Collections,
  SentRows,
  SyncCollection,
} from "../collections/sync-collection.ts";
import type { StoredRow, SyncModel } from "../collections/sync-model.ts";
import {
  isUnseen,
  mapReferences,
  type Reference,
  referencesIn,
  toStoredReference,
} from "../relations/reference.ts";
import { relationsInto } from "../schema/collection-definitions.ts";
import type { OpenedRecord } from "../wire/received-record.ts";
import { openEditTimes } from "./edit-times.ts";
import { remakeLinks } from "./follow-moves.ts";
import { bringsLoginBack, isOutOfReach, type KeySync, withLoginTime } from "./key-sync.ts";
import { mergePendingEdit } from "./merge-pending-edit.ts";
import { startEdit } from "./pending-edit.ts";

/** What saving one record of a response depends on. */
export interface SavingContext extends KeySync {
  collection: SyncCollection;
  collections: Collections;
  sent: SentRows;
  newerIds: ReadonlySet<number>;
  clockLead: number | undefined;
  isPutBack: boolean;
}

/** Saves one set of a sync response to its collection. Call it inside a transaction. */
export function saveAnswer(
  collection: SyncCollection,
  { data, deletedIds = [], sent = new Map(), newerIds = [], clockLead, isPutBack = false }: CollectionAnswer,
  collections: Collections,
  options: KeySync,
): void {
  const context = {
    ...options,
    collection,
    collections,
    sent,
    newerIds: new Set(newerIds),
    clockLead,
    isPutBack,
  };
  const deletedRows = new Map(collection.getDeletedRows().map((row) => [row.id, row]));
  const deleted = new Set(deletedIds);
  const gone = new Set<SyncModel>();
  for (const record of data) {
    const sentRow = record.local_id ? sent.get(record.local_id) : undefined;
    const deletedRow = deletedRows.get(record.id);
    if (!sentRow || sentRow.id) saveKnown(record, deletedRow, context);
    else if (!deleted.has(record.id)) saveCreated(record, sentRow, deletedRow, context);
    else {
      // Somebody has deleted the record before this device learned that the service had it.
      const model = collection.findByLocalId(sentRow.local_id);
      if (model) gone.add(model);
    }
  }
  for (const id of deleted) {
    const model = collection.findByRemoteId(id);
    if (model) gone.add(model);
  }
  for (const model of gone) releaseFromOtherVaults(collections, model);
  collection.hardDestroy(gone);
  remakeLinks(collections, gone);
  collection.removeDeletedRows(deletedIds.flatMap((id) => deletedRows.get(id) ?? []));
}

/** Saves a record that this push created on the service. Only its local id identifies it. */
function saveCreated(
  record: OpenedRecord,
  sentRow: StoredRow,
  deletedRow: StoredRow | undefined,
  context: SavingContext,
): void {
  const { collection, collections, newerIds } = context;
  const model = collection.findByLocalId(sentRow.local_id);
  // An earlier pull may have stored the same record a second time, since it did not carry the local id.
  const found = collection.findByRemoteId(record.id);
  const twin = found === model ? undefined : found;
  if (twin) collection.hardDestroy([twin]);
  if (deletedRow) collection.removeDeletedRows([deletedRow]);

  if (!model) {
    // The user has deleted it since. Now that its id is known, the next push can say so.
    collection.markAsDeleted({ ...sentRow, id: record.id, updated_at: record.updated_at as string | null });
    return;
  }
  if (twin?.isDelayed()) {
    collection.write({ ...twin.attributes, local_id: sentRow.local_id }, model, twin.local_updated_at);
  } else if (model.isDelayed() && (model.attributes !== sentRow || newerIds.has(record.id))) {
    keepEdit(record, model, context);
  } else {
    store(record, model.attributes, context, model);
  }
  if (twin) repoint(collections, twin.attributes, model);
}

function saveKnown(record: OpenedRecord, deletedRow: StoredRow | undefined, context: SavingContext): void {
  const { collection, sent, newerIds, isPutBack } = context;
  if (deletedRow) {
    // The deletion was sent and the record is still there: the service has refused it.
    const isRefused = sent.get(deletedRow.local_id)?.status === "DELETE_FAILED";
    const { wasGarbage, ...row } = deletedRow;
    if (isRefused || (wasGarbage && hasNewTarget(record, row, context))) store(record, row, context);
    return;
  }
  const model = collection.findByRemoteId(record.id);
  const row = model?.attributes;
  const isSynced =
    collection.shouldSyncRaw(record, context) || (row && collection.shouldSyncRaw(row, context));
  if (!isSynced) return;
  // The service has taken or refused what it was sent, unless it says that it has a newer record.
  const isAnswered = row && sent.get(row.local_id) === row && !newerIds.has(record.id);
  if (model?.isDelayed() && !isAnswered) keepEdit(record, model, context);
  // The user may only view the record. Somebody who may edit it has this later state, too, and will send it.
  else if (isPutBack && row && timeOf(record) < (row.edited?.servedTime ?? 0)) return;
  else store(record, row, context, model);
}

/**
 * Whether a link that this device has deleted as garbage leads somewhere again. Without key sync, a device hears that the
 * login of a host was deleted, but not which one the host has got in its place: that stands in the service's copy of the link.
 */
function hasNewTarget(record: OpenedRecord, former: StoredRow, context: SavingContext): boolean {
  const { collection, collections } = context;
  const isGone = (target: Reference, formerTarget?: Reference) =>
    isUnseen(target) && target.id === formerTarget?.id;
  return (
    collection.shouldSyncRaw(record, context) &&
    collection.neededRelations.every(([relation, into]) => {
      const [target] = referencesIn(bind(record[relation], collections[into]));
      return target && !isGone(target, referencesIn(former[relation])[0]);
    })
  );
}

/** Lays the user's unsent edit over the record, for the next push. */
function keepEdit(record: OpenedRecord, model: SyncModel, context: SavingContext): void {
  const { collection, collections } = context;
  const { attributes: ours, local_updated_at } = model;
  const { localRelations } = collection.definition;
  const isLocal = (name: string) => name === "local_id" || name === "known" || name in localRelations;
  const local = Object.fromEntries(Object.entries(ours).filter(([name]) => isLocal(name)));
  const theirs = toStoredRow(record, { ...(ours.edit?.base ?? ours), ...local }, context);
  const merged = mergePendingEdit(collection, collections, ours, theirs, record.edit_mark);
  collection.write(merged, model, merged === theirs ? null : local_updated_at);
}

/** When somebody last changed the record, by the service's clock. */
const timeOf = ({ edited_at, updated_at }: OpenedRecord): number =>
  typeof edited_at === "number" ? edited_at : parseBackendTimeFormat(String(updated_at)).getTime() || 0;

function store(
  record: OpenedRecord,
  row: StoredRow | undefined,
  context: SavingContext,
  model?: SyncModel,
): void {
  const { collection, collections, clockLead = 0 } = context;
  const received = toStoredRow(record, row, context);
  const editedAt = timeOf(record) - clockLead;
  const next = bringsLoginBack(record, row, editedAt, context)
    ? ({ ...received, status: "UPDATE_FAILED", edit: startEdit() } as const)
    : received;
  const stored = collection.write(next, model);
  // Records that refer to this one may have arrived before it.
  if (!row) repoint(collections, { id: record.id }, stored);
}

/** The row for a received record. What the record does not say stays as it is in `row`. */
function toStoredRow(record: OpenedRecord, row: StoredRow | undefined, context: SavingContext): StoredRow {
  const { collection, collections, clockLead } = context;
  const servedTime = timeOf(record);
  const {
    local_id: _,
    edit: __,
    edit_mark: ___,
    edited_at: ____,
    ...received
  } = collection.seal(record, "encrypt/db");
  const isShared = vaultKeyOf(record) !== null;
  const { commonFields, localRelations } = collection.definition;
  for (const field in localRelations) delete received[field];
  for (const [relation, into] of collection.syncedRelations) {
    if (!(relation in received)) continue;
    const targets = collections[into];
    const bound = bind(received[relation], targets);
    if (isOutOfReach(bound, row?.[relation], targets, targets.shouldSyncRaw(record, context)))
      delete received[relation];
    else received[relation] = bound;
  }
  if (commonFields.includes("credentials_mode")) {
    received.credentials_mode = isShared
      ? (received.credentials_mode ?? row?.credentials_mode ?? null)
      : null;
  }
  const edited = clockLead !== undefined && { ...openEditTimes(record, servedTime - clockLead), servedTime };
  const { edit: _____, ...former }: Partial<StoredRow> = row ?? {};
  return {
    ...former,
    ...received,
    id: record.id,
    is_shared: isShared,
    status: "SYNCHRONIZED",
    edited: edited ? withLoginTime(edited, received, row, collection) : undefined,
  } as StoredRow;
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
    const { nameOfSetInSync, localRelations } = collections[name].definition;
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
