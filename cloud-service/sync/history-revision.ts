import type { CloudDatabase } from "../database.ts";

// One counter for the whole service orders all changes to history items, their logs and their comments.

export const currentRevision = (database: CloudDatabase): number =>
  database.get("SELECT last FROM history_revision")!.last;

export const nextRevision = (database: CloudDatabase): number =>
  database.get("UPDATE history_revision SET last = last + 1 RETURNING last")!.last;
