import { deepEqual } from "#shared/deep-equal.ts";
import { sameVault } from "#shared/records/vault.ts";
import { CryptoError } from "../encryption/crypto-error.ts";
import { ownFields } from "./collections.ts";
import { type Reference, referencesIn } from "./reference.ts";
import type { SyncCollection } from "./sync-collection.ts";
import type { StoredRow } from "./sync-model.ts";

/** Stands for the record's vault among the fields. */
export const VAULT = "is_shared";

/** The fields and relations in which two states of a record differ. */
export function findChanges(collection: SyncCollection, former: StoredRow, row: StoredRow): string[] {
  const fields = ownFields(collection.definition).filter(
    (name) => !haveSameValue(collection, name, former, row),
  );
  const relations = collection.syncedRelations.map(([relation]) => relation);
  return [
    ...fields,
    ...relations.filter((relation) => !haveSameTargets(former[relation], row[relation])),
    ...(sameVault(former, row) ? [] : [VAULT]),
  ];
}

export function haveSameValue(
  collection: SyncCollection,
  field: string,
  a: StoredRow,
  b: StoredRow,
): boolean {
  if (a[field] === b[field]) return true;
  const [first, second] = [a, b].map((row) => collection.openValue(field, row[field]));
  if (CryptoError.is(first) || CryptoError.is(second)) return false;
  return deepEqual(first === "" ? null : (first ?? null), second === "" ? null : (second ?? null));
}

export function haveSameTargets(a: unknown, b: unknown): boolean {
  const [first, second] = [referencesIn(a), referencesIn(b)];
  return first.length === second.length && first.every((each, index) => isSame(each, second[index]!));
}

const isSame = (a: Reference, b: Reference): boolean =>
  a.id && b.id ? a.id === b.id : Boolean(a.local_id) && a.local_id === b.local_id;
