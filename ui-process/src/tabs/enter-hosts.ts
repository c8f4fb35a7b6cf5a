import { put, select, takeEvery } from "typed-redux-saga";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import { hostForAllProcesses } from "#shared/connecting/without-credentials.ts";
import { logger } from "#shared/logger/logger.ts";
import { setUpConnection } from "../services/set-up-connection.ts";
import { enterHosts, type HostEntry } from "../sessions/connection-actions.ts";
import type { WindowSingletons } from "../sessions/window-singletons.ts";
import { openWorkspaceConnection } from "../workspaces/workspace-actions.ts";
import { openConnection } from "./open-connections.ts";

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
  // The connections pass through the main process and all windows, so the new one asks again for what was typed here.
  const connections = entries.map(({ connection, connectionOrigin }) => ({
    connection: connection.clone({ host: hostForAllProcesses(connection.host) }).toTransferableObject(),
    connectionOrigin,
  }));
  loadFromBridge(WINDOWS_MODULE)
    .openConnectionsInNewWindow(connections)
    .catch((error) => logger.exception("Connections could not be opened in a new window", error));
}
