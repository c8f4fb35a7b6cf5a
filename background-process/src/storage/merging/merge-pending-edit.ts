import { placeRelations } from "#shared/records/relations.ts";
import { sameVault, type VaultConfig, vaultKeyOf } from "#shared/records/vault.ts";
import type { Collections, SyncCollection } from "../collections/sync-collection.ts";
import type { StoredRow } from "../collections/sync-model.ts";
import { type Reference, referencesIn } from "../relations/reference.ts";
import { isInForce } from "../relations/relations-in-force.ts";
import { ownFields } from "../schema/collection-definitions.ts";
import { editTimesOf, SAME_CHANGE_MS, timeOfChange, withChanges } from "./edit-times.ts";
import { takeAlong } from "./follow-moves.ts";
import { startEdit, toBase } from "./pending-edit.ts";
import { isSame, VAULT } from "./row-changes.ts";

interface Merge {
  collection: SyncCollection;
  collections: Collections;
  /** The record as the user has changed it. */
  ours: StoredRow;
  /** The state from which the user's edit began. Without it, the later change of each field counts, whoever has made it. */
  base: StoredRow | undefined;
  /** The record as others have changed it since. */
  theirs: StoredRow;
  /** Whether our edit of a field wins where both have changed it. */
  isOursLater(field: string): boolean;
}

/**
 * Lays the user's unsent edit over the record as the service has it now, for the next push. Where both have changed a field,
 * the later change wins. Gives `theirs` itself if nothing is left to send. `theirMark` is that of the record's last edit.
 */
export function mergePendingEdit(
  collection: SyncCollection,
  collections: Collections,
  ours: StoredRow,
  theirs: StoredRow,
  theirMark: unknown,
): StoredRow {
  const { edit = startEdit() } = ours;
  // An answer that broke off has not told the time: what is not sent yet wins then.
  const [ourTimes, theirTimes] = [editTimesOf(ours), theirs.edited ?? { time: 0 }];
  const isOursLater = (field: string) => {
    const lead = timeOfChange(ourTimes, field) - timeOfChange(theirTimes, field);
    // Both sides have the field from the same change. If it differs, a later change has brought that, such as a move.
    return edit.isLost && Math.abs(lead) < SAME_CHANGE_MS ? ourTimes.time >= theirTimes.time : lead >= 0;
  };
  const findBase = () => {
    // The service has an earlier state of this very edit, whose answer was lost: nobody else has changed anything.
    if (theirMark === edit.mark) return theirs;
    // Another device of the user has made the same new record. The later state wins whole, but goes where others have moved
    // the record since.
    const isLaterState = edit.made_as !== undefined && !edit.base && ourTimes.time >= theirTimes.time;
    const { is_shared, encrypted_with } = ours;
    if (isLaterState) return { ...theirs, is_shared, encrypted_with };
    return edit.isLost ? undefined : (edit.base ?? ours);
  };
  const kept = fieldsToKeep({ collection, collections, ours, base: findBase(), theirs, isOursLater });
  if (Object.keys(kept).length === 0) return theirs;
  const changes = Object.keys(kept).map((field) => [field, timeOfChange(ourTimes, field)]);
  const isOurMove = VAULT in kept;
  const { move } = isOurMove ? ourTimes : theirTimes;
  return {
    ...theirs,
    ...kept,
    status: "UPDATE_FAILED",
    edit: { mark: edit.mark, base: toBase(theirs), moves: isOurMove ? edit.moves : undefined },
    edited: { ...withChanges(theirTimes, ourTimes.time, Object.fromEntries(changes)), move },
  };
}

/** The fields and relations of our edit that are to be laid over their record. */
function fieldsToKeep(merge: Merge): Partial<StoredRow> {
  const { collection, ours, theirs } = merge;
  const hasOurVault = isOurVaultKept(merge);
  const { is_shared, encrypted_with } = hasOurVault ? ours : theirs;
  const vault = { is_shared, encrypted_with };
  const kept: Record<string, unknown> = hasOurVault ? { ...vault } : {};
  for (const field of ownFields(collection.definition)) {
    // A mode that was chosen for one vault says nothing about another.
    const followsVault = field === "credentials_mode" && (hasOurVault || !sameVault(vault, ours));
    if (followsVault ? hasOurVault : isOurChange(merge, field)) kept[field] = ours[field] ?? null;
  }
  return { ...kept, ...relationsToKeep(merge, vault, hasOurVault) };
}

/**
 * The relations of our edit that stay when it is merged into their record. Records that exist only for this one, such as its
 * login, move along into its vault.
 */
function relationsToKeep(
  merge: Merge,
  vault: Partial<VaultConfig>,
  hasOurVault: boolean,
): Partial<StoredRow> {
  const { collection, collections, ours, theirs } = merge;
  const isMovedByOthers = !sameVault(vault, ours);
  const kept: Record<string, unknown> = {};
  for (const [relation, into] of collection.syncedRelations) {
    const isOurs =
      isOurChange(merge, relation) ||
      // Each vault has tags of its own.
      (hasOurVault && into === "tags") ||
      (hasOurVault && into === "identities" && isLeftInTheirVault(collections, theirs, vault));
    const chosen = isOurs ? ours : theirs;
    const targets = referencesIn(chosen[relation]).flatMap((each) => collections[into].findById(each) ?? []);
    const used = targets.filter((target) =>
      isInForce(collections, { collection, attributes: chosen }, relation, target),
    );
    const isNewToUs = !isOurs && !isSame(collection, relation, ours, theirs);
    if (hasOurVault && isNewToUs && used.length < targets.length) {
      // Others can name a record of a vault that is not theirs, such as a login, which has no effect. If we have moved their
      // record to that vault, it would use the login from now on.
      kept[relation] = null;
      continue;
    }
    if (hasOurVault || (isMovedByOthers && isOurs))
      takeAlong(collections, { collection, attributes: ours }, used, vault);
    // Others have moved the record with its group, out of which we have taken it. It stays there, or it would lose the
    // settings that it has from the group.
    const isPlace = relation === placeRelations[collection.nameOfSetInSync];
    if (isMovedByOthers && isPlace && !ours[relation]) continue;
    // In the vault to which others have moved the record, nobody else can read what we have chosen in its former one.
    const isReadable = !isMovedByOthers || targets.every(({ attributes }) => sameVault(attributes, vault));
    if (isOurs && isReadable) kept[relation] = ours[relation] ?? null;
  }
  return kept;
}

/** Whether we have changed a field or relation, and others have not, or earlier. */
function isOurChange({ collection, ours, base, theirs, isOursLater }: Merge, name: string): boolean {
  if (isSame(collection, name, ours, theirs)) return false;
  if (!base) return isOursLater(name);
  return (
    !isSame(collection, name, ours, base) && (isSame(collection, name, theirs, base) || isOursLater(name))
  );
}

/**
 * Whether others have given the record a Keychain identity of a team's vault, out of which we have moved the record. That
 * identity stays where it is, so the record goes on with the login that we know.
 */
function isLeftInTheirVault(
  collections: Collections,
  theirs: StoredRow,
  vault: Partial<VaultConfig>,
): boolean {
  const identity = collections.identities.findById(theirs.identity as Reference | null)?.attributes;
  return Boolean(identity?.is_visible) && vaultKeyOf(identity!) !== null && !sameVault(identity!, vault);
}

/**
 * Whether the record goes to the vault in which we have it. Comparing vaults does not tell whether others have moved the
 * record, since it can have left a vault and come back. The mark of its last move does.
 */
function isOurVaultKept({ ours, base, theirs, isOursLater }: Merge): boolean {
  const [ourMove, formerMove, theirMove] = [ours, base, theirs].map((row) => row?.edited?.move);
  // Our later move is sent even if it has led back to the same vault: other devices may not have heard of it.
  if (!base) return (!sameVault(ours, theirs) || ourMove !== theirMove) && isOursLater(VAULT);
  const isLater = isOursLater(VAULT) || sameVault(theirs, base);
  const moves = ours.edit?.moves;
  // The user has moved the record before this edit began, and a service that was put back is to get that move again.
  if (!moves) return !sameVault(ours, base) && !sameVault(ours, theirs) && isLater;
  if (theirMove === ourMove) return false;
  // The older encryption carries no marks of moves.
  if (!theirMove) return isLater;
  // The last move is an earlier one of ours, or older than this edit: nobody else has moved the record meanwhile.
  return moves.includes(theirMove) || theirMove === formerMove || isOursLater(VAULT);
}
