import type { CollectionName } from "./collections.ts";
import { collectionNames, relationsOf, syncedCollectionNames } from "./collections.ts";
import { editTimesOf } from "./edit-times.ts";
import { type PendingEdit, startEdit } from "./pending-edit.ts";
import { mapReferences, type StoredReference } from "./reference.ts";
import type { Collections } from "./sync-collection.ts";
import type { StoredRow } from "./sync-model.ts";

/**
 * Turns the records into new ones, for an account that has none of them: they lose the ids that a former account has
 * given them, and are sent with the next sync.
 */
export function startAnew(collections: Collections, formerUserId: number): void {
  for (const name of syncedCollectionNames) {
    const collection = collections[name];
    collection.forgetUnanswered();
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
      (row) => ({
        id: undefined,
        updated_at: null,
        status: "CREATE_FAILED",
        edit: toFirstEdit(row, formerUserId),
        edited: editTimesOf(row),
      }),
    );
}

/**
 * The user's other devices make the same record anew, so that the account is to get it once. The time of its
 * last change tells which of them has its latest state.
 */
function toFirstEdit({ id, edit = startEdit() }: StoredRow, formerUserId: number): PendingEdit {
  return { ...edit, ...(id && { made_as: `${formerUserId}-${id}` }), wasPersonal: true };
}

function toLocal(
  collections: Collections,
  into: CollectionName,
  reference: StoredReference,
): StoredReference | null {
  const target = collections[into].findById(reference);
  return target ? { local_id: target.attributes.local_id, id: null } : null;
}
