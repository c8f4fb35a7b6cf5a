import { deepEqual } from "#shared/deep-equal.ts";
import { sameVault } from "#shared/records/vault.ts";
import { CryptoError } from "../../encryption/crypto-error.ts";
import type { SyncCollection } from "../collections/sync-collection.ts";
import type { StoredRow } from "../collections/sync-model.ts";
import { type Reference, referencesIn } from "../relations/reference.ts";
import { ownFields, relationsOf } from "../schema/collection-definitions.ts";

/** Stands for the record's vault among the fields. */
export const VAULT = "is_shared";

/** The fields and relations in which two states of a record differ. */
export function findChanges(collection: SyncCollection, former: StoredRow, row: StoredRow): string[] {
  const names = [
    ...ownFields(collection.definition),
    ...collection.syncedRelations.map(([relation]) => relation),
  ];
  return [
    ...names.filter((name) => !isSame(collection, name, former, row)),
    ...(sameVault(former, row) ? [] : [VAULT]),
  ];
}

/** Whether a field or relation is the same in two states of a record. */
export function isSame(collection: SyncCollection, name: string, a: StoredRow, b: StoredRow): boolean {
  if (name in relationsOf[collection.name]) {
    const [first, second] = [referencesIn(a[name]), referencesIn(b[name])];
    return first.length === second.length && first.every((each, index) => leadToSame(each, second[index]!));
  }
  if (a[name] === b[name]) return true;
  const [first, second] = [a, b].map((row) => collection.openValue(name, row[name]));
  if (CryptoError.is(first) || CryptoError.is(second)) return false;
  return deepEqual(first === "" ? null : (first ?? null), second === "" ? null : (second ?? null));
}

const leadToSame = (a: Reference, b: Reference): boolean =>
  a.id && b.id ? a.id === b.id : Boolean(a.local_id) && a.local_id === b.local_id;
