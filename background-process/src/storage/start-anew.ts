import { vaultKeyOf } from "#shared/records/vault.ts";
import type { CollectionName } from "./collections.ts";
import { collectionNames, relationsOf, syncedCollectionNames } from "./collections.ts";
import { editTimesOf } from "./edit-times.ts";
import { type PendingEdit, startEdit } from "./pending-edit.ts";
import { mapReferences, type StoredReference } from "./reference.ts";
import type { Collections } from "./sync-collection.ts";
import type { StoredRow } from "./sync-model.ts";

/**
 * Turns the records into new ones, for an account that has none of them: they lose the ids that a former account has
 * given them, and are sent with the next sync. An account on another service may have had them before, and gets only what
 * has changed since.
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
        // What a team had has become personal elsewhere, and must not come back to teammates as a move.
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
