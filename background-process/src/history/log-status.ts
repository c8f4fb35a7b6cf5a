import type { SessionLogStatus } from "#shared/records/statuses.ts";
import type { StoredHistoryRow } from "./history-row.ts";

/** What becomes of a log that nobody writes any more: the recording waits to be uploaded, if there is one. */
export function closedLogStatus({
  log_status,
  session_log_data,
}: StoredHistoryRow): SessionLogStatus | undefined {
  if (log_status !== "WRITING" && log_status !== "UPLOADING") return log_status;
  return session_log_data ? "UPLOAD_FAILED" : "UNKNOWN";
}

/** The server knows a log from the moment its upload begins: one that is still here in part stays as it is. */
export function syncedLogStatus({ log_status }: StoredHistoryRow): SessionLogStatus {
  return log_status === "WRITING" || log_status === "UPLOADING" || log_status === "UPLOAD_FAILED"
    ? log_status
    : "LOG_SYNCHRONIZED";
}
