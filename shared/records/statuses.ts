/** The state of a stored record relative to the server's copy. */
export const EntitySyncStatus = {
  SYNCHRONIZED: "SYNCHRONIZED",
  /** Made on this device and not yet accepted by the server. */
  CREATE_FAILED: "CREATE_FAILED",
  /** Changed on this device and not yet sent. */
  UPDATE_FAILED: "UPDATE_FAILED",
  /** Deleted on this device; kept until the server knows. */
  DELETE_FAILED: "DELETE_FAILED",
} as const;
export type EntitySyncStatus = keyof typeof EntitySyncStatus;

/** The state of a connection's session log. */
export const SessionLogStatus = {
  UNKNOWN: "UNKNOWN",
  WRITING: "WRITING",
  /** The connection failed, so there is no log. */
  LOG_CREATE_FAILED: "LOG_CREATE_FAILED",
  UPLOADING: "UPLOADING",
  UPLOAD_FAILED: "UPLOAD_FAILED",
  UPLOAD_COMPLETE: "UPLOAD_COMPLETE",
  /** The server knows the log. */
  LOG_SYNCHRONIZED: "LOG_SYNCHRONIZED",
  DELETED: "DELETED",
} as const;
export type SessionLogStatus = keyof typeof SessionLogStatus;

/** Whether a log in this state can be replayed. That of another device is unknown until its upload is complete. */
export const isRecordingStatus = (status: SessionLogStatus = "UNKNOWN"): boolean =>
  status !== "UNKNOWN" && status !== "DELETED";
