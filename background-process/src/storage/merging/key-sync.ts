import { vaultKeyOf } from "#shared/records/vault.ts";
import type { SyncOptions } from "../../sync/sync-options.ts";
import type { SyncCollection } from "../collections/sync-collection.ts";
import type { StoredRow } from "../collections/sync-model.ts";
import { isUnseen, referencesIn } from "../relations/reference.ts";
import type { OpenedRecord } from "../wire/received-record.ts";
import {
  type EditTimes,
  editTimesOf,
  openEditTimes,
  SAME_CHANGE_MS,
  timeOfChange,
  withChanges,
} from "./edit-times.ts";
import type { SavingContext } from "./save-answer.ts";

// Key sync is the user's choice whether their personal keys and logins go to the service. While it is off, the records with
// `followsKeySync` are neither sent nor taken over, unless they lie in a team's vault. A proxy still travels, but without its
// login, and each device keeps the one that it has. When key sync comes on again, `sync/key-sync-catch-up.ts` evens things out.

export type KeySync = Pick<SyncOptions, "syncKeysAndIdentities">;

/**
 * Whether a proxy is sent without its login. `isGone` means that this device has lost the login: it may have given way to
 * another one, which only other devices have.
 */
export function leavesLoginOut(
  proxy: StoredRow,
  isGone: boolean,
  { syncKeysAndIdentities }: KeySync,
): boolean {
  const isPersonal = vaultKeyOf(proxy) === null;
  return syncKeysAndIdentities ? isPersonal && isGone : isPersonal || isGone;
}

/** Whether a record has come that is a proxy without the login which this device has for it. */
const lacksLogin = (record: object, row: StoredRow | undefined, { name }: SyncCollection): row is StoredRow =>
  name === "proxies" && !("identity" in record) && Boolean(row?.identity);

/** Such a proxy does not tell either when its login was chosen. */
export const withLoginTime = (
  edited: EditTimes,
  record: object,
  row: StoredRow | undefined,
  collection: SyncCollection,
): EditTimes =>
  lacksLogin(record, row, collection)
    ? withChanges(edited, edited.time, { identity: timeOfChange(editTimesOf(row), "identity") })
    : edited;

/** Whether this device is to send the login of such a proxy, so that the service has it for new devices. */
export function bringsLoginBack(
  record: OpenedRecord,
  row: StoredRow | undefined,
  editedAt: number,
  { collection, collections, syncKeysAndIdentities }: SavingContext,
): boolean {
  if (!syncKeysAndIdentities || vaultKeyOf(record) !== null || !lacksLogin(record, row, collection))
    return false;
  // Whoever has sent the proxy may have taken its login off since, or chosen another one.
  const chosenAt = openEditTimes(record, editedAt).times?.identity ?? 0;
  if (chosenAt >= timeOfChange(editTimesOf(row), "identity") + SAME_CHANGE_MS) return false;
  // A login that was deleted has given way to another, which this device does not know yet and must not take away.
  return referencesIn(row.identity).some((login) => collections.identities.findById(login));
}

/** Whether others have chosen a key or login that never arrives here, in the place of one that only this device has. */
export const isOutOfReach = (
  received: unknown,
  former: unknown,
  targets: SyncCollection,
  isSynced: boolean,
): boolean =>
  !isSynced &&
  referencesIn(received).some(isUnseen) &&
  referencesIn(former).some((reference) => targets.findById(reference)?.hasRemoteId() === false);
