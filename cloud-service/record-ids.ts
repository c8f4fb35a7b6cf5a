import type { CloudDatabase } from "./database.ts";

// Ids are unique in the whole service. They follow the time, so a service that was put back to an older state gives
// none that a device has had from it before.

/** No id from this one on has been given. */
export function nextId(database: CloudDatabase): number {
  return Math.max(database.get("SELECT last FROM record_ids")!.last + 1, Date.now() * 1000);
}

export function reserveIdsBelow(database: CloudDatabase, next: number): void {
  database.run("UPDATE record_ids SET last = ?", next - 1);
}

export function drawId(database: CloudDatabase): number {
  const id = nextId(database);
  reserveIdsBelow(database, id + 1);
  return id;
}
