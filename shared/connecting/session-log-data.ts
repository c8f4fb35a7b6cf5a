import { supportsSessionLogs } from "../records/protocols.ts";
import { vaultKeyOf } from "../records/vault.ts";
import type { Connection } from "./connection.ts";

/** Marks a session as recorded, and holds what is needed to open its log. */
export interface SessionLogData {
  /** File name of the log. */
  name: string;
  /** The log's own key, in base64. */
  secretKey: string;
  /** The history record of a log that is opened for replay. */
  localId?: number | null;
}

/** Whether the sessions of one vault are recorded. */
interface SessionLogSetting {
  encryptionKeyId: number | null;
  enabled: boolean;
}

const KEY_BYTES = 32;

export const NO_SESSION_LOGS = {
  title: "No Session Logs",
  message: "Connection doesn't contain session logs",
};

export function hasSessionLogData(
  connection: Connection,
): connection is Connection & { sessionLogData: SessionLogData } {
  return connection.sessionLogData !== null;
}

/** Whether a replay shows a file that may have to be downloaded first. */
export const isReplayOfFile = ({ protocol, sessionLogData }: Connection): boolean =>
  protocol === "session-log" && Boolean(sessionLogData?.localId);

export function createSessionLogData({ id }: { id: string }): SessionLogData {
  const key = crypto.getRandomValues(new Uint8Array(KEY_BYTES));
  return { name: `${id}.log`, secretKey: btoa(String.fromCharCode(...key)) };
}

export function areSessionLogsEnabled(
  keyId: number | string | null,
  settings: readonly SessionLogSetting[],
): boolean {
  return settings.some(({ encryptionKeyId, enabled }) => encryptionKeyId === keyId && enabled === true);
}

/** Decides whether the connection is recorded. */
export function setupSessionLog(
  connection: Connection,
  {
    canWriteSessionLogs,
    sessionLogsSettings,
  }: { canWriteSessionLogs: boolean; sessionLogsSettings: readonly SessionLogSetting[] },
): void {
  // The data of a replay names the recording to show.
  if (connection.protocol === "session-log") return;
  const isRecorded =
    supportsSessionLogs(connection.protocol) &&
    canWriteSessionLogs &&
    areSessionLogsEnabled(vaultKeyOf(connection.host), sessionLogsSettings);
  if (!isRecorded) {
    connection.sessionLogData = null;
    return;
  }
  // After starting over, the log continues in the same file, so it must keep its key.
  if (!connection.sessionLogData?.name.startsWith(`${connection.id}.`)) {
    connection.sessionLogData = createSessionLogData(connection);
  }
}
