import { randomUUID } from "node:crypto";
import type { CloudDatabase } from "../database.ts";
import { Refused } from "../web/refused.ts";

const MEMORY_MS = 24 * 60 * 60 * 1000;

export const hostIdsTable = `
  CREATE TABLE IF NOT EXISTS signalling_hosts (
    id TEXT PRIMARY KEY,
    device_id INTEGER NOT NULL REFERENCES devices ON DELETE CASCADE,
    seen_at INTEGER NOT NULL
  ) STRICT;
`;

/** The peer ids of hosts. They are stored, so that a session's link outlives a restart of the service. */
export class HostIds {
  readonly #database: CloudDatabase;

  constructor(database: CloudDatabase) {
    this.#database = database;
  }

  /** A new id, or the wanted one if this device has had it within the last day. */
  claim(deviceId: number, wanted: string | undefined): string {
    this.#database.run("DELETE FROM signalling_hosts WHERE seen_at < ?", Date.now() - MEMORY_MS);
    const isOwn = (id: string) =>
      this.#database.get("SELECT 1 FROM signalling_hosts WHERE id = ? AND device_id = ?", id, deviceId);
    if (wanted && !isOwn(wanted)) throw new Refused(404, "Not found.");
    const id = wanted ?? randomUUID();
    this.#database.run("INSERT OR REPLACE INTO signalling_hosts VALUES (?, ?, ?)", id, deviceId, Date.now());
    return id;
  }

  markAsSeen(id: string): void {
    this.#database.run("UPDATE signalling_hosts SET seen_at = ? WHERE id = ?", Date.now(), id);
  }
}
