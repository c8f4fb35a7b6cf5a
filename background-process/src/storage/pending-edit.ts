import { randomUUID } from "node:crypto";
import type { StoredRow } from "./sync-model.ts";

/** What the user has changed in a record since the service last had it. It is stored with the record until then. */
export interface PendingEdit {
  /** Tells this edit from all others, so that the service knows it when it is sent again. */
  readonly mark: string;
  /** The mark by which the service knows a new record that the user's other devices make, too. */
  readonly made_as?: string;
  /** The record as the service last had it, unless that is what it is now. */
  readonly base?: StoredRow;
  /** Whether a new record was made in the personal vault, and has only then gone to another. */
  readonly wasPersonal?: boolean;
}

/** Without a base, it sends the record again as it is. */
export const startEdit = (): PendingEdit => ({
  // These 62 random bits are enough, and the service sends them with every record.
  mark: randomUUID().slice(-17),
});

/** All of the record that the user can change. */
export function toBase({ edit: _, edited: __, content: ___, ...row }: StoredRow): StoredRow {
  return row as StoredRow;
}
