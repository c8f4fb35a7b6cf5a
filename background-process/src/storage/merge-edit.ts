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
  /** Whether our edit wins where both have changed a field. */
  isOursLater: boolean;
}

/** The fields of our edit that are to be laid over their record. */
export function fieldsToKeep(
  collection: SyncCollection,
  collections: Collections,
  { ours, base, theirs, isOursLater }: Versions,
): Partial<StoredRow> {
  const isKept = (areEqual: (a: StoredRow, b: StoredRow) => boolean) =>
    !areEqual(ours, base) && !areEqual(ours, theirs) && (isOursLater || areEqual(theirs, base));

  const hasOurVault = isKept((a, b) => sameVault(a, b));
  const { is_shared, encrypted_with } = hasOurVault ? ours : theirs;
  const vault = { is_shared, encrypted_with };
  const hasMoved = !sameVault(vault, ours);
  const kept: Record<string, unknown> = hasOurVault ? vault : {};
  for (const field of ownFields(collection.definition)) {
    // A mode that was chosen for one vault says nothing about another.
    if (hasMoved && field === "credentials_mode") continue;
    if (isKept((a, b) => haveSameValue(collection, field, a, b))) kept[field] = ours[field] ?? null;
  }
  for (const [relation, into] of collection.syncedRelations) {
    if (!isKept((a, b) => haveSameTargets(a[relation], b[relation]))) continue;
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
