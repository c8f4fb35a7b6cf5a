import type { SessionLogData } from "#shared/connecting/session-log-data.ts";
import { type EntitySyncStatus, isRecordingStatus, type SessionLogStatus } from "#shared/records/statuses.ts";
import type { StoredReference } from "../storage/relations/reference.ts";

/** The connection's details: the part of a history row that is encrypted, on disk and for the server. */
export interface HistoryCommandDetails {
  connection_type: string | null;
  charset: string;
  error_message: string;
  /** The address. */
  host: string;
  port: number;
  startup_command?: string;
  title: string;
  use_mosh: boolean;
  user_name: string;
  color_scheme: string;
  env_variables: string;
  mosh_server_command?: string;
  version_code: number;
  host_os_name: string;
  tags: string[];
  /** Server ids, where the records have any. */
  host_id?: number;
  key_id?: number;
  visible_identity_id?: number;
  session_log_data?: SessionLogData;
}

type Unsealed = "command" | "session_log_data";

/** One connection, made on this device or received from the server. */
export interface HistoryRow {
  local_id?: number;
  /** Missing until the server has given one. */
  id?: number;
  status?: EntitySyncStatus;
  /** Milliseconds. */
  connected_at: number | null;
  /** `connected_at` in the server's time format. It identifies a row that has no server id yet. */
  timestamp: string;
  disconnected_at?: number | null;
  updated_at?: string | null;
  created_at?: string | null;
  encrypted_with: number | null;
  active: boolean | null;
  /** The window that the session runs in. It says nothing any more once the session has ended. */
  window_id?: number;
  log_status?: SessionLogStatus;
  host: StoredReference | null;
  ssh_key?: StoredReference | null;
  identity?: StoredReference | null;
  actor_id?: number | null;
  device?: unknown;
  command: HistoryCommandDetails;
  session_log_data?: SessionLogData;
}

/** A row as it is stored on disk. */
export type StoredHistoryRow = Omit<HistoryRow, Unsealed> & { command: string; session_log_data?: string };

/** Whether a session of this device has made the entry. No service ever sends these fields. */
export const isMadeHere = ({ window_id, session_log_data }: StoredHistoryRow): boolean =>
  window_id !== undefined || session_log_data !== undefined;

/** The entry as one that no service has yet. A recording that is still here is sent anew. */
export function toUnsent({ id: _, ...row }: StoredHistoryRow): StoredHistoryRow {
  const { log_status } = row;
  return {
    ...row,
    status: "CREATE_FAILED",
    log_status: isRecordingStatus(log_status) && log_status !== "WRITING" ? "UPLOAD_FAILED" : log_status,
  };
}

/** Whether a service has had the entry before. Then the user's other devices may send it anew, too. */
export const isSentAnew = ({ id, device }: Pick<HistoryRow, "id" | "device">): boolean =>
  !id && Boolean(device);

/** The connection's session log, from whichever of the two fields holds it. */
export function sessionLogOf({ session_log_data, command }: HistoryRow): SessionLogData | undefined {
  return session_log_data ?? command.session_log_data;
}
