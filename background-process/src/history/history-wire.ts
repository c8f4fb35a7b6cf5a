import type { LogSetRecord } from "./history-tables.ts";

/** A connection as it is sent. */
export type HistoryItem = {
  id?: number;
  success: boolean;
  local_id?: number;
  timestamp: string;
  /** Encrypted. */
  command: string;
  updated_at?: string | null;
  created_at?: string | null;
  device?: number;
  set_name: "historyconnection_set";
  /** Server id. */
  host: number | null;
  encrypted_with: number | null;
  protocol: string | null;
};

/** A connection as received from the server, including any extra fields. */
export interface ReceivedHistoryItem {
  id: number;
  /** Only present for an item that this device has sent. */
  local_id?: number | null;
  timestamp: string;
  command: string;
  encrypted_with?: number | null;
  updated_at?: string | null;
  created_at?: string | null;
  device?: unknown;
  [field: string]: unknown;
}

export interface HistorySyncRequest {
  historyconnection_set: HistoryItem[];
  /** Server ids. */
  delete_historyconnection_set: number[];
  history_last_id: number | null;
  revision: unknown;
}

export interface HistorySyncResponse {
  historyconnection_set: ReceivedHistoryItem[];
  hostinteraction_set: { host: number; last_interacted_at: string }[];
  deleted_historyconnection_set: number[];
  log_set: LogSetRecord[];
  deleted_log_set: number[];
  device_set: { id: number }[];
  revision?: unknown;
  /** After the server was put back to an older state. What the response lacks is lost there. */
  is_whole?: boolean;
}

/** The one call that the history exchange makes. It fails with an `HttpError`. */
export interface HistoryApi {
  syncHistory(request: HistorySyncRequest): Promise<HistorySyncResponse>;
}
