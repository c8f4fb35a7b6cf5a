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
  /**
   * The service was put back to an older state, and has not told yet whether and how it has the record. Nobody knows then what
   * others have changed in it, but only when each field was changed last.
   */
  readonly isLost?: boolean;
  /** The user's moves of the record to other vaults. */
  readonly moves?: readonly string[];
  /** Whether a new record was made in the personal vault, and has only then gone to another. */
  readonly wasPersonal?: boolean;
}

/** These 62 random bits are enough, and the service sends them with every record. */
export const drawMark = () => randomUUID().slice(-17);

/** Without a base, it sends the record again as it is. */
export const startEdit = (): PendingEdit => ({ mark: drawMark() });

/** All of the record that the user can change, and when that was done. */
export function toBase({ edit: _, content: __, ...row }: StoredRow): StoredRow {
  return row as StoredRow;
}
