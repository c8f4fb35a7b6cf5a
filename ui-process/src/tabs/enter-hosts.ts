import { put, select, takeEvery } from "typed-redux-saga";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { createAction } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { hostForAllProcesses } from "#shared/connecting/without-credentials.ts";
import { logger } from "#shared/logger/logger.ts";
import { setUpConnection } from "../services/set-up-connection.ts";
import type { WindowSingletons } from "../sessions/window-singletons.ts";
import { openWorkspaceConnection } from "../workspaces/workspace-actions.ts";
import { openConnection } from "./open-connections.ts";

export interface HostEntry {
  connection: Connection;
  connectionOrigin: string;
}

export interface EnterHostsOptions {
  newWindow?: boolean;
  /** The connections become panes of the workspace in this tab. */
  workspaceTabId?: string;
  /** The position of the new-tab screen whose place the connections take. */
  targetTabPosition?: number;
}

/** Opens connections in the given order: in tabs of this window, unless the options name another place. */
export const enterHosts = createAction(
  "ENTER_HOSTS",
  (entries: readonly HostEntry[], options: EnterHostsOptions = {}) => ({
    payload: { entries, ...options },
    meta: { scope: "local" as const },
  }),
);

export function* watchEnterHosts({ dispatch }: Pick<WindowSingletons, "dispatch">): Workflow {
  yield* takeEvery(enterHosts, function* ({ payload }): Workflow {
    const { entries, newWindow, workspaceTabId, targetTabPosition } = payload;
    if (newWindow) return openInNewWindow(entries);
    for (const { connection: given, connectionOrigin } of entries) {
      if (workspaceTabId === undefined) {
        yield* openConnection(dispatch, given, { connectionOrigin, targetTabPosition });
        continue;
      }
      const connection = setUpConnection(given, yield* select(), dispatch);
      connection.analyticsHelper?.connectionInitiated({ connectionOrigin });
      yield* put(openWorkspaceConnection({ workspaceTabId, connection }));
    }
  });
}

function openInNewWindow(entries: readonly HostEntry[]): void {
  if (entries.length === 0) return;
  // They pass through the main process and all windows, so the new window asks again for what was typed in this one.
  const connections = entries.map(({ connection, connectionOrigin }) => ({
    connection: connection.clone({ host: hostForAllProcesses(connection.host) }).toTransferableObject(),
    connectionOrigin,
  }));
  loadFromBridge(WINDOWS_MODULE)
    .openConnectionsInNewWindow(connections)
    .catch((error) => logger.exception("Connections could not be opened in a new window", error));
}
