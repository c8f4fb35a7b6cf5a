import type { SessionLogStatus } from "#shared/records/statuses.ts";
import type { StoredHistoryRow } from "./history-row.ts";

/** The status of a log that is no longer being written: if there is a recording, it waits for its upload. */
export function closedLogStatus({
  log_status,
  session_log_data,
}: StoredHistoryRow): SessionLogStatus | undefined {
  if (log_status !== "WRITING" && log_status !== "UPLOADING") return log_status;
  return session_log_data ? "UPLOAD_FAILED" : "UNKNOWN";
}

/** The server knows a log as soon as its upload begins, so a partly uploaded log keeps its status. */
export function syncedLogStatus({ log_status }: StoredHistoryRow): SessionLogStatus {
  return log_status === "WRITING" || log_status === "UPLOADING" || log_status === "UPLOAD_FAILED"
    ? log_status
    : "LOG_SYNCHRONIZED";
}
