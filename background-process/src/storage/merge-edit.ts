import { deepEqual } from "#shared/deep-equal.ts";
import { placeRelations } from "#shared/records/relations.ts";
import { sameVault, vaultKeyOf } from "#shared/records/vault.ts";
import { CryptoError } from "../encryption/crypto-error.ts";
import { ownFields } from "./collections.ts";
import { type Reference, referencesIn } from "./reference.ts";
import { counts, findTarget } from "./relations-in-force.ts";
import { subjectOf } from "./statements.ts";
import type { Collections, SyncCollection } from "./sync-collection.ts";
import type { StoredRow, SyncModel } from "./sync-model.ts";

/** Settings and proxies that exist for one owner only. */
const parts = new Set(["ssh_config", "telnet_config", "proxycommand"]);

interface Versions {
  /** The record as the user has changed it. */
  ours: StoredRow;
  /** What the user has changed. Without it, the later change of each field counts, whoever has made it. */
  base: StoredRow | undefined;
  /** The record as others have changed it since. */
  theirs: StoredRow;
  /** Whether our edit of a field wins where both have changed it. */
  isOursLater(field: string): boolean;
}

/** Stands for the record's place among the fields. */
export const VAULT = "is_shared";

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
  versions: Versions,
): Partial<StoredRow> {
  const { ours, base, theirs, isOursLater } = versions;
  const isKept = (field: string, areEqual: (a: StoredRow, b: StoredRow) => boolean) =>
    !areEqual(ours, theirs) &&
    (base ? !areEqual(ours, base) && (isOursLater(field) || areEqual(theirs, base)) : isOursLater(field));

  const hasOurVault = staysInOurVault(versions);
  const { is_shared, encrypted_with } = hasOurVault ? ours : theirs;
  const vault = { is_shared, encrypted_with };
  const hasMoved = !sameVault(vault, ours);
  const kept: Record<string, unknown> = hasOurVault ? { ...vault } : {};
  for (const field of ownFields(collection.definition)) {
    // A mode that was chosen for one vault says nothing about another.
    if (field === "credentials_mode" && hasOurVault) kept[field] = ours[field] ?? null;
    else if (field === "credentials_mode" && hasMoved) continue;
    else if (isKept(field, (a, b) => haveSameValue(collection, field, a, b)))
      kept[field] = ours[field] ?? null;
  }
  // What is only said of settings takes nothing to where these do not lie.
  const subject = subjectOf(collections, { collection, attributes: ours });
  const isPart = (relation: string, target: SyncModel) =>
    subject
      ? isSharedLogin(target) && sameVault(subject.attributes, vault)
      : parts.has(relation) || isSharedLogin(target);
  for (const [relation, into] of collection.syncedRelations) {
    const isOurs =
      isKept(relation, (a, b) => haveSameTargets(a[relation], b[relation])) ||
      // Every vault has its own tags, and a link has gone back to the one that it had here.
      (hasOurVault && into === "tags") ||
      (hasOurVault && into === "identities" && staysBehind(collections, theirs, vault));
    const chosen = isOurs ? ours : theirs;
    const targets = referencesIn(chosen[relation]).flatMap((each) => collections[into].findById(each) ?? []);
    const isInForce = (target: SyncModel) =>
      counts(collections, { collection, attributes: chosen }, relation, target);
    if (
      hasOurVault &&
      !isOurs &&
      !haveSameTargets(ours[relation], theirs[relation]) &&
      !targets.every(isInForce)
    ) {
      // What others have named in vain must not come to count by our move.
      kept[relation] = null;
      continue;
    }
    if (hasOurVault || (hasMoved && isOurs)) {
      const left = targets.filter((target) => isInForce(target) && !sameVault(target.attributes, vault));
      for (const target of left.filter((each) => isPart(relation, each))) {
        if (into === "proxies") moveLogin(collections, target, vault);
        collections[into].save(target, vault);
      }
    }
    // A record that others have moved with its group stays there: what it has inherited does not go along without it.
    if (hasMoved && relation === placeRelations[collection.nameOfSetInSync] && !ours[relation]) continue;
    // What the user has chosen in the former vault is out of reach for others in the new one.
    if (isOurs && (!hasMoved || targets.every(({ attributes }) => sameVault(attributes, vault)))) {
      kept[relation] = ours[relation] ?? null;
    }
  }
  return kept;
}

/** Whether others have chosen a Keychain identity that does not follow into this vault: what we use there counts on. */
function staysBehind(collections: Collections, theirs: StoredRow, vault: Partial<StoredRow>): boolean {
  const identity = collections.identities.findById(theirs.identity as Reference | null)?.attributes;
  return Boolean(identity?.is_visible) && vaultKeyOf(identity!) !== null && !sameVault(identity!, vault);
}

/** A login that was typed in for one owner, with whom it is shared. */
const isSharedLogin = ({ collection: { name }, attributes }: SyncModel) =>
  name === "identities" && !attributes.is_visible && vaultKeyOf(attributes) !== null;

/** A login that a proxy has for itself, and that was shared with it, goes along. */
function moveLogin(collections: Collections, proxy: SyncModel, vault: Partial<StoredRow>): void {
  const login = findTarget(collections, proxy, "identity");
  if (login && isSharedLogin(login) && sameVault(login.attributes, proxy.attributes))
    collections.identities.save(login, vault);
}

/**
 * A record can have left a vault and come back, while the answer that told of it was lost. So it is the last move that
 * tells whether anybody else has moved the record, unless an older version of the program has made it.
 */
function staysInOurVault({ ours, base, theirs, isOursLater }: Versions): boolean {
  // One that has left its vault and come back is sent, too: others may still have it from where it was meanwhile.
  if (!base)
    return (!sameVault(ours, theirs) || ours.edited?.move !== theirs.edited?.move) && isOursLater(VAULT);
  const wins = isOursLater(VAULT) || sameVault(theirs, base);
  const { moves } = ours.edit!;
  if (!moves) return !sameVault(ours, base) && !sameVault(ours, theirs) && wins;
  const [ourMove, formerMove, theirMove] = [ours, base, theirs].map(({ edited }) => edited?.move);
  if (theirMove === ourMove) return false;
  if (!theirMove) return wins;
  return moves.includes(theirMove) || theirMove === formerMove || isOursLater(VAULT);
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
