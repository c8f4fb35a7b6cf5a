import { vaultKeyOf } from "#shared/records/vault.ts";
import type { SyncOptions } from "../../sync/sync-options.ts";
import type { Collections, SyncCollection } from "../collections/sync-collection.ts";
import type { StoredRow } from "../collections/sync-model.ts";
import { mapReferences, type StoredReference } from "../relations/reference.ts";
import {
  type CollectionName,
  collectionNames,
  relationsOf,
  syncedCollectionNames,
} from "../schema/collection-definitions.ts";
import { editTimesOf, withChanges } from "./edit-times.ts";
import { drawMark, type PendingEdit, startEdit } from "./pending-edit.ts";
import { VAULT } from "./row-changes.ts";
import { roleIn } from "./vault-rights.ts";

// A device cannot always know what the service has of its records. An answer was lost; the service was put back to an older
// state; the account is another one, maybe on another service; or this device's own folder was restored from a backup. In
// each case it sends what may be missing once more, and two things keep that from doing harm. By the marks, the service knows
// what it has already. And where its state differs, the latest change of each field counts, not the device that is the last
// to send (`merge-pending-edit.ts`).

/**
 * For each start of the program, whose folder may be a copy or a restored backup: with new marks, the service does not take
 * the unsent edits for those of the original, and undo what that has changed since. A new record is still known by its first
 * mark, since it would exist twice if only the answer was lost.
 */
export function renewMarks(collection: SyncCollection): void {
  for (const model of [...collection.delayedModels]) {
    const { id, edit } = model.attributes;
    if (!edit) continue;
    const made = id ? {} : { made_as: edit.made_as ?? edit.mark };
    const renewed = { ...edit, ...made, mark: drawMark() };
    collection.write({ ...model.attributes, edit: renewed }, model, model.local_updated_at);
  }
}

/**
 * After the service was put back to an older state: all that this device has counts as unsent, and is merged next with what
 * the answer holds, whose ids are `named`.
 */
export function markAsLost(
  collection: SyncCollection,
  named: ReadonlySet<number>,
  options: SyncOptions,
): void {
  const isLost = (row: StoredRow) => {
    if (!collection.shouldSyncRaw(row, options)) return false;
    const role = roleIn(options, row);
    // A new record is unsent anyway, and lost only if its vault is.
    if (!row.id) return role === undefined;
    // Of what the user may only view, others send the latest state.
    return role !== "Member" || !named.has(row.id);
  };
  const editedOf = (row: StoredRow) => {
    const edited = editTimesOf(row);
    // The record's vault is lost, too. If the service has the record in another one, it stays there: our move counts as
    // older than any other.
    return roleIn(options, row) ? edited : withChanges(edited, edited.time, { [VAULT]: 0 });
  };
  collection.modifySome(isLost, (row) => ({
    status: row.id ? "UPDATE_FAILED" : row.status,
    edit: { ...(row.edit ?? startEdit()), isLost: true },
    edited: editedOf(row),
  }));
}

/**
 * Turns the records into new ones, for an account that has none of them: they lose the ids that a former account has
 * given them, and are sent with the next sync. If this device was signed in to the account before, that has them already, and
 * gets only what has changed since.
 */
export function startAnew(collections: Collections, formerUserId: number, userId: number): void {
  for (const name of syncedCollectionNames) {
    const collection = collections[name];
    collection.unanswered.clear();
    collection.removeDeletedRows(collection.getDeletedRows());
  }
  // First all references, since some name their target only by the id that it is about to lose.
  for (const name of collectionNames) {
    const relations = Object.entries(relationsOf[name]);
    collections[name].modifySome(
      () => relations.length > 0,
      (row) =>
        Object.fromEntries(
          relations.map(([relation, into]) => [
            relation,
            mapReferences(row[relation], (reference) => toLocal(collections, into, reference)),
          ]),
        ),
    );
  }
  for (const name of syncedCollectionNames)
    collections[name].modifySome(
      () => true,
      (row) => {
        const edited = editTimesOf(row);
        const changes = { updated_at: null, edited, known: noteKnown(row, formerUserId) };
        const known = row.known?.[userId];
        // If that account has the record in another vault, such as a team's, sending it would take it out of there. So it
        // becomes a new record.
        if (!known || known.vault !== vaultKeyOf(row)) {
          const edit = toFirstEdit(row, formerUserId);
          return { ...changes, id: undefined, status: "CREATE_FAILED", edit };
        }
        const isChanged = edited.time > known.until;
        return {
          ...changes,
          id: known.id,
          status: isChanged ? "UPDATE_FAILED" : "SYNCHRONIZED",
          edit: isChanged ? { ...startEdit(), isLost: true } : undefined,
        };
      },
    );
}

/**
 * The user's other devices make the same record anew, so that the account is to get it once. The time of its
 * last change tells which of them has its latest state.
 */
function toFirstEdit({ id, edit = startEdit() }: StoredRow, formerUserId: number): PendingEdit {
  return { ...edit, ...(id && { made_as: `${formerUserId}-${id}` }), wasPersonal: true };
}

function noteKnown({ id, status, known, ...row }: StoredRow, userId: number): StoredRow["known"] {
  const until = status === "SYNCHRONIZED" ? Date.now() : 0;
  return { ...known, [userId]: id ? { id, until, vault: vaultKeyOf(row) } : undefined };
}

function toLocal(
  collections: Collections,
  into: CollectionName,
  reference: StoredReference,
): StoredReference | null {
  const target = collections[into].findById(reference);
  return target ? { local_id: target.attributes.local_id, id: null } : null;
}
