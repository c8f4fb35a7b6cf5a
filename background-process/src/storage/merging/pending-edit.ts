import { randomUUID } from "node:crypto";
import { sameVault, vaultKeyOf } from "#shared/records/vault.ts";
import type { RowToWrite } from "../collections/record-collection.ts";
import type { SyncCollection } from "../collections/sync-collection.ts";
import type { StoredRow, SyncModel } from "../collections/sync-model.ts";
import { editTimesOf, withChanges } from "./edit-times.ts";
import { findChanges } from "./row-changes.ts";

/** What a device keeps of the user's changes to a record until the service has them. It is stored with the record. */
export interface PendingEdit {
  /** Goes up with the edit, so that the service and this device know it again after a lost answer. */
  readonly mark: string;
  /**
   * For a new record that this device may have sent before under another mark, or that the user's other devices send, too:
   * the mark that it has for all of them, so that the service makes it only once.
   */
  readonly made_as?: string;
  /**
   * The record as the service last had it, or was last sent it. What differs from that, the user has changed. Missing if the
   * record was never sent, or if it is only sent again as it is.
   */
  readonly base?: StoredRow;
  /** The service may have lost the record or its latest state, so that the base says nothing of what others have changed. */
  readonly isLost?: boolean;
  /** The marks of the user's moves of the record to other vaults, which tell them from the moves of others. */
  readonly moves?: readonly string[];
  /** For a new record that was personal before it went to a team's vault: it is personal again if that refuses it. */
  readonly wasPersonal?: boolean;
}

/** These 62 random bits are enough, and the service sends them with every record. */
export const drawMark = () => randomUUID().slice(-17);

/** Without a base, the edit sends the record again as it is. */
export const startEdit = (): PendingEdit => ({ mark: drawMark() });

/** All of the record that the user can change, and when that was done. */
export function toBase({ edit: _, content: __, ...row }: StoredRow): StoredRow {
  return row as StoredRow;
}

/** Adds to a row that the user has changed what the next sync must know of the change. */
export function withEdit(
  collection: SyncCollection,
  row: RowToWrite,
  former: StoredRow | undefined,
): RowToWrite {
  // What never leaves the device needs no edit.
  if (row.status === "SYNCHRONIZED") return row;
  const time = Date.now();
  if (!former) return { ...row, edit: startEdit(), edited: { time } };
  const edit = former.edit ?? startEdit();
  const wasPersonal = edit.wasPersonal || (!former.id && vaultKeyOf(former) === null);
  // The service may have a new record in the form in which it was last sent.
  const base = edit.base ?? (former.id ? former : collection.unanswered.get(former.local_id));
  if (!base) return { ...row, edit: { ...edit, wasPersonal }, edited: { time } };
  const isMove = !sameVault(former, row as StoredRow);
  // A record that moves can get a copy of its login. That must not count as a later choice than one made on another device.
  const changes = findChanges(collection, former, row as StoredRow).filter(
    (field) => !isMove || field !== "identity",
  );
  const times = Object.fromEntries(changes.map((field) => [field, time]));
  const edited = withChanges(editTimesOf(former), time, times);
  const next = { ...edit, wasPersonal, base: toBase(base) };
  if (!isMove) return { ...row, edit: next, edited };
  const move = drawMark();
  return { ...row, edit: { ...next, moves: [...(edit.moves ?? []), move] }, edited: { ...edited, move } };
}

/** For a copy that goes to another vault in the place of the original: if it is refused, it becomes what that was. */
export function noteOriginal(copy: SyncModel, original: StoredRow): void {
  const { collection, attributes, local_updated_at } = copy;
  const wasPersonal = vaultKeyOf(original) === null || original.edit?.wasPersonal;
  if (!attributes.edit || !wasPersonal) return;
  collection.write({ ...attributes, edit: { ...attributes.edit, wasPersonal } }, copy, local_updated_at);
}
