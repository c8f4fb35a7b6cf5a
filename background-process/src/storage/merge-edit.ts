import { deepEqual } from "#shared/deep-equal.ts";
import { sameVault } from "#shared/records/vault.ts";
import { CryptoError } from "../encryption/crypto-error.ts";
import { ownFields } from "./collections.ts";
import { type Reference, referencesIn } from "./reference.ts";
import type { Collections, SyncCollection } from "./sync-collection.ts";
import type { StoredRow } from "./sync-model.ts";

/** Settings and proxies that exist for one owner only. */
const parts = new Set(["ssh_config", "telnet_config", "proxycommand"]);

interface Versions {
  /** The record as the user has changed it. */
  ours: StoredRow;
  /** What the user has changed. */
  base: StoredRow;
  /** The record as others have changed it since. */
  theirs: StoredRow;
  /** Whether our edit of a field wins where both have changed it. */
  isOursLater(field: string): boolean;
}

/** Stands for the record's place among the fields. */
const VAULT = "is_shared";

/** The fields and relations in which the two differ. */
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

/** The fields of our edit that are to be laid over their record. */
export function fieldsToKeep(
  collection: SyncCollection,
  collections: Collections,
  { ours, base, theirs, isOursLater }: Versions,
): Partial<StoredRow> {
  const isKept = (field: string, areEqual: (a: StoredRow, b: StoredRow) => boolean) =>
    !areEqual(ours, base) && !areEqual(ours, theirs) && (isOursLater(field) || areEqual(theirs, base));

  const hasOurVault = isKept(VAULT, (a, b) => sameVault(a, b));
  const { is_shared, encrypted_with } = hasOurVault ? ours : theirs;
  const vault = { is_shared, encrypted_with };
  const hasMoved = !sameVault(vault, ours);
  const kept: Record<string, unknown> = hasOurVault ? vault : {};
  for (const field of ownFields(collection.definition)) {
    // A mode that was chosen for one vault says nothing about another.
    if (hasMoved && field === "credentials_mode") continue;
    if (isKept(field, (a, b) => haveSameValue(collection, field, a, b))) kept[field] = ours[field] ?? null;
  }
  for (const [relation, into] of collection.syncedRelations) {
    if (!isKept(relation, (a, b) => haveSameTargets(a[relation], b[relation]))) continue;
    const targets = referencesIn(ours[relation]).flatMap((each) => collections[into].findById(each) ?? []);
    if (hasMoved && parts.has(relation)) {
      for (const target of targets) collections[into].save(target, vault);
    }
    // What the user has chosen in the former vault is out of reach for others in the new one.
    if (!hasMoved || targets.every(({ attributes }) => sameVault(attributes, vault))) {
      kept[relation] = ours[relation] ?? null;
    }
  }
  return kept;
}

function haveSameValue(collection: SyncCollection, field: string, a: StoredRow, b: StoredRow): boolean {
  if (a[field] === b[field]) return true;
  const [first, second] = [a, b].map((row) => collection.openValue(field, row[field]));
  if (CryptoError.is(first) || CryptoError.is(second)) return false;
  return deepEqual(first === "" ? null : (first ?? null), second === "" ? null : (second ?? null));
}

function haveSameTargets(a: unknown, b: unknown): boolean {
  const [first, second] = [referencesIn(a), referencesIn(b)];
  return first.length === second.length && first.every((each, index) => isSame(each, second[index]!));
}

const isSame = (a: Reference, b: Reference): boolean =>
  a.id && b.id ? a.id === b.id : Boolean(a.local_id) && a.local_id === b.local_id;
