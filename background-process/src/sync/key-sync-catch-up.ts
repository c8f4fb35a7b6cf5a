import type { SyncAnswer } from "#shared/cloud/records.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import type { StoredRow } from "../storage/collections/sync-model.ts";
import { editTimesOf, SAME_CHANGE_MS, timeOfChange, withChanges } from "../storage/merging/edit-times.ts";
import { startEdit, toBase } from "../storage/merging/pending-edit.ts";
import { type Reference, toStoredReference } from "../storage/relations/reference.ts";
import { collectionDefinitions, syncedCollectionNames } from "../storage/schema/collection-definitions.ts";
import type { Store } from "../storage/store.ts";
import { canOpen, type OpeningOptions, type ReceivedRecord } from "../storage/wire/received-record.ts";

// While key sync is off, the service's copies of keys and identities age, and so do this device's. When it comes on
// again, the service's copy counts wherever it is of use: sending everything would undo what other devices have edited.

const keyCollections = syncedCollectionNames.filter(
  (name) =>
    collectionDefinitions[name].followsKeySync || ["telnet_configs", "ssh_configs", "proxies"].includes(name),
);

/** Whether a complete answer holds keys or identities of the user's own. */
export const hasPersonalKeys = (answer: SyncAnswer): boolean =>
  syncedCollectionNames.some((name) => {
    const { followsKeySync, nameOfSetInSync } = collectionDefinitions[name];
    return (
      followsKeySync &&
      answer[nameOfSetInSync!]?.some((record: ReceivedRecord) => vaultKeyOf(record) === null)
    );
  });

/** Leaves out the personal keys and identities that don't open, such as those sealed under a former password. */
export function withoutUnreadableKeys(answer: SyncAnswer, options: OpeningOptions): SyncAnswer {
  const readable = { ...answer };
  for (const name of keyCollections) {
    const definition = collectionDefinitions[name];
    const set = definition.nameOfSetInSync!;
    const isKept = (record: ReceivedRecord) =>
      vaultKeyOf(record) !== null || canOpen(record, definition, options);
    readable[set] = answer[set]?.filter(isKept);
  }
  return readable;
}

/**
 * Proxies travel without their login while key sync is off. One that was typed in here meanwhile is nowhere else, and must not
 * give way to the former one, which another device may have sent by now.
 */
export function markNewProxyLoginsAsUnsent(
  { collections: { proxies, identities } }: Store,
  { personalEncryptionSchema }: OpeningOptions,
): void {
  const loginOf = (row: StoredRow) => identities.findById(row.identity as Reference | null)?.attributes;
  const hasNewLogin = (row: StoredRow) => {
    const login = loginOf(row);
    // Logins of a former account have no id either, but other devices may have them.
    return login !== undefined && !login.id && !login.edit?.made_as;
  };
  // The proxy went up without the login. It may have been edited since, but not in that.
  const seemsSent = ({ status, edit, identity }: StoredRow) =>
    status === "SYNCHRONIZED" || deepEqual(edit?.base?.identity, identity);
  // If another device has removed the proxy's login, the later choice is to count: so the base must differ from "no login".
  // The older encryption does not tell when that was. There, the login that was typed in here wins.
  const noLogin = personalEncryptionSchema === "v5" ? toStoredReference({}) : null;
  proxies.modifySome(
    (row) => seemsSent(row) && vaultKeyOf(row) === null && hasNewLogin(row),
    (row) => {
      const former = editTimesOf(row);
      // Another device may have chosen a login since, which then counts.
      const chosen = Math.max(timeOfChange(former, "identity"), editTimesOf(loginOf(row)!).time);
      // The proxy went up without it, and may come back with a time that is somewhat later for the same change.
      const time = chosen + SAME_CHANGE_MS;
      return {
        status: "UPDATE_FAILED",
        edit: {
          ...(row.edit ?? startEdit()),
          base: toBase({ ...(row.edit?.base ?? row), identity: noLogin }),
        },
        edited: withChanges(former, time, { identity: time }),
      };
    },
  );
}

/** Has those personal records sent again of which a complete answer, saved already, holds no good copy. */
export function markSyncKeyCollectionsAsUpdateFailed(
  { collections, database }: Store,
  answer: SyncAnswer,
  { personalEncryptionSchema }: OpeningOptions,
): void {
  database.transaction(() => {
    for (const name of keyCollections) {
      const collection = collections[name];
      const copies = new Map(answer[collection.nameOfSetInSync]?.map((copy) => [copy.id, copy]));
      const hasGoodCopy = (row: StoredRow) => {
        const copy = copies.get(row.id!);
        if (!copy || (personalEncryptionSchema === "v5" && !copy.content)) return false;
        // While key sync is off, a proxy travels without its identity.
        return !(name === "proxies" && row.identity && !copy.identity);
      };
      collection.modifySome(
        (row) => row.status === "SYNCHRONIZED" && vaultKeyOf(row) === null && !hasGoodCopy(row),
        // The service takes no edit of an older copy than its own.
        ({ id, updated_at }) => ({
          status: "UPDATE_FAILED",
          edit: startEdit(),
          updated_at: copies.get(id!)?.updated_at ?? updated_at,
        }),
      );
    }
  });
}
