import { analytics } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { Connection } from "#shared/connecting/connection.ts";
import { NO_SESSION_LOGS } from "#shared/connecting/session-log-data.ts";
import type { HistoryFields } from "#shared/records/history.ts";
import { isRecordingStatus } from "#shared/records/statuses.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";
import { windowId } from "../base/window/window-identity.ts";
import { openTerminalConnection } from "../sessions/connection-actions.ts";

/** Without an account, no session is recorded. */
const offerAccount = () =>
  showDialogImpl.request({
    dialog: "CreateAccountDialog",
    target: windowId(),
    options: { closeOnBackdropClick: false },
  });

/** The actions that open the replay of an entry in a tab, or else say what it takes to have one. */
export function openSessionLog(log: HistoryFields, hasAccount: boolean): Action[] {
  const { session_log_data, log_status, local_id: localId, label, address, connected_at } = log;
  if (!session_log_data || !isRecordingStatus(log_status)) {
    return [hasAccount ? failureNotice(NO_SESSION_LOGS.title, NO_SESSION_LOGS.message) : offerAccount()];
  }
  const connection = new Connection({
    protocol: "session-log",
    // None of the host's settings: a replay must not run its start-up snippet, for example.
    host: { label, address },
    colorSchemeName: (log.host?.ssh_config ?? log.host?.telnet_config)?.color_scheme,
    connectedAt: connected_at,
    sessionLogData: { ...session_log_data, localId },
  });
  return [
    openTerminalConnection({ connection }),
    analytics("sessionLogOpened", { sessionLogSource: "Logs Screen" }),
  ];
}
