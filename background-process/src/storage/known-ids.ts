import { vaultKeyOf } from "#shared/records/vault.ts";
import type { OpenedRecord } from "./received-record.ts";
import type { StoredRow } from "./sync-model.ts";

// Devices can go to another service and back one after the other. One of them tells the others in a record's encrypted
// content, beside the mark of its edit, under which id another account has it: they would else make it there once more.

type Known = NonNullable<StoredRow["known"]>;

/** The ids of a personal record in the user's other accounts, by account. */
export function knownIdsOf({ known = {}, ...row }: StoredRow): Record<string, number> | undefined {
  if (vaultKeyOf(row) !== null) return undefined;
  const ids = Object.entries(known).flatMap(([userId, each]) =>
    each?.vault === null ? [[userId, each.id] as const] : [],
  );
  return ids.length > 0 ? Object.fromEntries(ids) : undefined;
}

/** What this device knows, and what the device that has sent the record knows beyond that. */
export function learnIds(known: Known | undefined, record: OpenedRecord): Known | undefined {
  const { mark, known: told } = Object(Object(record.content).edit);
  // Teammates must not choose which of the user's records this one would replace.
  if (vaultKeyOf(record) !== null || !mark || mark !== record.edit_mark) return known;
  const learned = Object.entries(Object(told)).filter(
    ([userId, id]) => Number.isSafeInteger(id) && !known?.[Number(userId)],
  );
  if (learned.length === 0) return known;
  const entries = learned.map(([userId, id]) => [userId, { id, until: 0, vault: null }]);
  return { ...known, ...Object.fromEntries(entries) };
}
