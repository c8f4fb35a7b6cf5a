import type { Database, SchemaVersion } from "../storage/database/database.ts";
import type { Table } from "../storage/database/table.ts";
import type { StoredHistoryRow } from "./history-row.ts";

export const historyVersions: readonly SchemaVersion[] = [
  { version: 2, tables: { activities: "++local_id, &local_id, &id, status, connected_at" } },
  {
    version: 3,
    tables: {
      hostInteractions: "host_id, last_interacted_at",
      syncState: "id",
      connectionProps: "connectionID",
    },
  },
  {
    version: 4,
    tables: {
      activities: "++local_id, &local_id, &id, status, log_status, connected_at",
      logSet: "id, history_connection",
      deviceSet: "id",
    },
  },
  { version: 5, tables: { bookmarks: "++local_id, &local_id, log_id, history_local_id, status" } },
  { version: 6, tables: { connectionProps: null } },
];

export interface HostInteraction {
  /** Server id of the host. */
  host_id: number;
  last_interacted_at: Date;
}

/** A session log as the server describes it. */
export interface LogSetRecord {
  id: number;
  /** Server id of the history row. */
  history_connection: number;
  bookmark_comment?: string | null;
  [field: string]: unknown;
}

/** The user's comment on a session log. */
export interface Bookmark {
  local_id?: number;
  /** Server id of the log; null until it is known. */
  log_id: number | null;
  history_local_id?: number | null;
  bookmark_comment: string;
  status: "SYNCHRONIZED" | "UPDATE_FAILED" | "DELETE_FAILED";
}

interface SyncState {
  id: string;
  lastSyncVersion: number;
  /** The server's revision marker, sent back unchanged. */
  revision?: unknown;
}

export interface HistoryTables {
  activities: Table<StoredHistoryRow>;
  hostInteractions: Table<HostInteraction>;
  syncState: Table<SyncState>;
  logSet: Table<LogSetRecord>;
  deviceSet: Table<{ id: number }>;
  bookmarks: Table<Bookmark>;
}

export function openHistoryTables(database: Database): HistoryTables {
  return database.openTables("activities", historyVersions) as object as HistoryTables;
}
