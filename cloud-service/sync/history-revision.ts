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
