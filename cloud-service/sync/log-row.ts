import type { LogRecord } from "#shared/cloud/logs.ts";

export interface LogRow {
  id: number;
  history_id: number;
  /** Only a complete log is listed and can be downloaded; a deleted one is named to the devices as such. */
  state: "started" | "complete" | "deleted";
  size: number;
  checksum: string;
  disconnected_at: string;
  /** Encrypted. Null without a bookmark. */
  comment: string | null;
}

export const describeLog = (log: LogRow): LogRecord => ({
  id: log.id,
  history_connection: log.history_id,
  size_in_bytes: log.size,
  checksum: log.checksum,
  disconnected_at: log.disconnected_at,
  bookmark_comment: log.comment,
});
