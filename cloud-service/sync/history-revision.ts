import type { CloudDatabase } from "../database.ts";

/**
 * One counter for the whole service orders all changes to history items, their logs and their comments. It follows the
 * time, so a service that was put back to an older state gives no revision that a device has had from it before.
 */
export const countRevision =
  "UPDATE history_revision SET last = max(last + 1, CAST(unixepoch('subsec') * 1000000 AS INTEGER))";

export const currentRevision = (database: CloudDatabase): number =>
  database.get("SELECT last FROM history_revision")!.last;

export const nextRevision = (database: CloudDatabase): number =>
  database.get(`${countRevision} RETURNING last`)!.last;

/** Call it at each start. In the gap lie the revisions that only a later state has given, if this one was put back. */
export function noteRevisionGap(database: CloudDatabase): void {
  database.transaction(() => {
    const after = currentRevision(database);
    database.run("INSERT INTO history_revision_gaps VALUES (?, ?)", after, nextRevision(database));
  });
}

export const isLostRevision = (database: CloudDatabase, revision: number): boolean =>
  Boolean(database.get("SELECT 1 FROM history_revision_gaps WHERE after < ?1 AND before > ?1", revision));
