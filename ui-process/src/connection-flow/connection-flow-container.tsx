import { type ReactNode, useState, useSyncExternalStore } from "react";
import { useStore } from "react-redux";
import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionProcess } from "#shared/state/terminal-record.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import { type AttemptState, ConnectionAttempt } from "./connection-attempt.ts";
import type { prepareAttempt } from "./prepare-attempt.ts";

interface ConnectionFlowContainerProps {
  connection: Connection;
  /** The connector asks for missing fields itself. */
  disableLocalSteps?: boolean;
  prepare?: typeof prepareAttempt;
  /** The terminal whose tab shows the connection's state, if there is one. */
  terminalId?: string;
  onConnectionUpdate?: (terminalId: string, connection: Connection) => void;
  children: (attempt: ConnectionAttempt, state: AttemptState) => ReactNode;
}

/** Holds a connection attempt's questions and answers for as long as it is mounted. */
export function ConnectionFlowContainer({
  connection,
  disableLocalSteps,
  prepare,
  terminalId,
  onConnectionUpdate,
  children,
}: ConnectionFlowContainerProps) {
  const store = useStore<UiState>();
  const [attempt] = useState(() => {
    let reported: ConnectionProcess | undefined;
    return new ConnectionAttempt({
      connection,
      store,
      disableLocalSteps,
      prepare,
      onConnectionUpdate: (updated) => terminalId && onConnectionUpdate?.(terminalId, updated),
      onProcessUpdate: (connectionProcess) => {
        if (!terminalId || connectionProcess === reported) return;
        reported = connectionProcess;
        store.dispatch(updateTerminal({ id: terminalId, changes: { connectionProcess } }));
      },
    });
  });
  const state = useSyncExternalStore(attempt.subscribe, attempt.getState);
  return children(attempt, state);
}
