import { put, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { closeTerminal } from "#shared/actions/terminal.ts";
import { Connection } from "#shared/connecting/connection.ts";
import { createSessionLogData } from "#shared/connecting/session-log-data.ts";
import { Host } from "#shared/records/host.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import { localTerminalPathSelector } from "#shared/state/local-terminal-path.ts";
import { openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { reconnectTerminal } from "#shared/state/terminal-connection.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { selectActiveTabId, windowTerminalsSelector } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../base/window/window-identity.ts";
import { setUpConnection } from "../services/set-up-connection.ts";
import { addConnectionController } from "./connection-actions.ts";
import type { WindowSingletons } from "./window-singletons.ts";

/** Only the lost page knew which recording such a terminal replays, or whose terminal it has joined. */
const isLost = ({ connectionProtocol }: TerminalRecord) =>
  connectionProtocol === "session-log" || connectionProtocol === "stream";

/** Reconnects the terminals that the window had before its page was reloaded, for example after a crash. */
export function* restoreTerminals({ dispatch }: WindowSingletons): Workflow {
  const state: RootState = yield* select();
  const terminals = Object.values(windowTerminalsSelector(state, windowId()));
  const shellPath = localTerminalPathSelector(state);
  for (const terminal of terminals) {
    if (isLost(terminal)) continue;
    const { id, connectionId, connectionProtocol: protocol } = terminal;
    const host = hostByIdSelector(state, terminal.host.local_id) ?? new Host(terminal.host);
    const fields = { id: connectionId, protocol, host, shellPath };
    const connection = setUpConnection(new Connection(fields), state, dispatch);
    // The log that the old page has written bears the connection's id. The new one has another key and history entry, and so
    // must not go on in the same file.
    connection.sessionLogData &&= createSessionLogData({ id: `${connectionId}.${Date.now()}` });
    if (terminal.disconnectTimestamp !== null) {
      yield* put(reconnectTerminal({ terminalId: id, connectionOrigin: "Restored Window" }));
    }
    yield* put(addConnectionController({ id, connection, isExpected: false }));
  }
  const activeTabId = selectActiveTabId(state, windowId());
  if (activeTabId) yield* put(openTab(activeTabId));
  // Only now, so that the window goes on to the neighbour of a tab that closes while it is shown.
  for (const { id } of terminals.filter(isLost)) yield* put(closeTerminal(id));
}
