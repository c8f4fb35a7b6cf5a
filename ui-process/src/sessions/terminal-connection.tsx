import { useEffect, useRef, useState } from "react";
import { useStore } from "react-redux";
import type { Connection } from "#shared/connecting/connection.ts";
import { reconnectTerminal, updateTerminal } from "#shared/state/terminals.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import type {
  AttemptState,
  ConnectionAttempt,
  Connector,
  StartOverOptions,
} from "../connection-flow/connection-attempt.ts";
import { ConnectionFlowContainer } from "../connection-flow/connection-flow-container.tsx";
import { ConnectionFlowScreen } from "../connection-flow/connection-flow-screen.tsx";
import { showsConnectionFlow } from "../connection-flow/shows-connection-flow.ts";
import { listenToActions } from "../kit/hooks/listen-to-actions.ts";
import { isKeyboardHeld } from "../terminal/keyboard-holder.ts";
import { preCreateHistory } from "./connection-actions.ts";
import {
  attemptFailed,
  connectionChanged,
  prepareSessionAttempt,
  sessionStarted,
  takeStartupSnippet,
} from "./session-steps.ts";
import { snippetExecuted } from "./snippet-analytics.ts";
import { createStartConnection } from "./start-connection.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";
import { useWindowSingletons } from "./window-singletons.ts";

interface TerminalConnectionProps {
  mediator: TerminalMediator;
  connection: Connection;
  /** The tab is the one that the window shows. */
  onScreen: boolean;
  onCloseRequest: () => void;
  /** Whether the session gets an entry in the history. */
  trackActivity: boolean;
}

/** Connects the terminal of a tab, and asks what it needs for that. */
export function TerminalConnection({ connection, ...props }: TerminalConnectionProps) {
  const store = useStore<UiState>();
  const { connectionMap } = useWindowSingletons();
  const update = (terminalId: string, updated: Connection) => {
    const former = connectionMap.get(terminalId) ?? connection;
    connectionMap.set(terminalId, updated);
    const change = { former, connection: updated };
    for (const action of connectionChanged(store.getState(), terminalId, change)) store.dispatch(action);
  };
  return (
    <ConnectionFlowContainer
      connection={connection}
      prepare={prepareSessionAttempt}
      terminalId={props.mediator.id}
      onConnectionUpdate={update}
    >
      {(attempt, state) => <ConnectionFlowSession {...props} attempt={attempt} state={state} />}
    </ConnectionFlowContainer>
  );
}

interface ConnectionFlowSessionProps extends Omit<TerminalConnectionProps, "connection"> {
  attempt: ConnectionAttempt;
  state: AttemptState;
}

function ConnectionFlowSession({
  attempt,
  state,
  onScreen,
  onCloseRequest,
  ...session
}: ConnectionFlowSessionProps) {
  const { connect, startOver } = useSession(attempt, { ...session, onCloseRequest });
  const { connection, flow } = state;
  // A local shell opens at once, so it only needs the screen to show a failure.
  if (!showsConnectionFlow(connection) && !flow.isConnectionError) return null;
  return (
    <ConnectionFlowScreen
      attempt={attempt}
      state={state}
      isTabActive={onScreen}
      onTryToConnect={connect}
      onStartOver={startOver}
      onClose={onCloseRequest}
    />
  );
}

type SessionOptions = Pick<TerminalConnectionProps, "mediator" | "onCloseRequest" | "trackActivity">;

/** Starts the connection on mount and reacts to its events. */
function useSession(attempt: ConnectionAttempt, { mediator, onCloseRequest, trackActivity }: SessionOptions) {
  const store = useStore<UiState>();
  const runner = useWorkflows();
  const { connectionMap, controllerMap } = useWindowSingletons();
  const { id } = mediator;
  const [connector] = useState<Connector>(() => createStartConnection(mediator, attempt, store));
  /** While true, the outcome of the current attempt has yet to be passed on to the history. */
  const tracking = useRef(trackActivity);

  /** Describes the attempt at its end. Only its first outcome goes to the history. */
  const endAttempt = () => {
    const recordsHistory = tracking.current;
    tracking.current = false;
    return { terminalId: id, connection: attempt.getState().connection, recordsHistory };
  };

  useEffect(() => {
    const { connection } = attempt.getState();
    void attempt.tryToConnect(connectionMap.get(connection.id) ?? connection, connector);

    const listeners = new DisposableStore()
      .add(
        mediator.onDisconnect((reason) => {
          // Keep the tab open, so that the user can read why it failed.
          if (attempt.getState().flow.isConnectionError) return;
          if (reason) {
            const { recordsHistory, ...session } = endAttempt();
            if (recordsHistory) store.dispatch(preCreateHistory({ ...session, errorMessage: reason }));
          }
          onCloseRequest();
        }),
      )
      .add(
        mediator.onError((error) => {
          if (error.isCancelError()) return;
          const { logs, flow, connection } = attempt.getState();
          const session = flow.isConnected
            ? { terminalId: id, connection, recordsHistory: false }
            : endAttempt();
          for (const action of attemptFailed(session, error, logs)) store.dispatch(action);
        }),
      )
      .add(
        mediator.onShellIntegrationStatus.subscribe((status) =>
          attempt.handlers.onShellIntegrationStatus(status),
        ),
      )
      .add(
        mediator.onShellReady.subscribe(() => {
          const { connection } = attempt.getState();
          // Keep the answers for the next connection, even if the terminal has moved to a workspace by then.
          connectionMap.set(id, connection);
          controllerMap.get(id)?.adopt(connection);
          for (const action of sessionStarted(store.getState(), endAttempt())) store.dispatch(action);
          const startupSnippet = takeStartupSnippet(mediator, connection);
          if (startupSnippet) {
            mediator.execSnippet(startupSnippet.script, { skipAutoFocus: isKeyboardHeld() });
            store.dispatch(snippetExecuted(startupSnippet, { source: "Startup", connection }));
          }
          store.dispatch(updateTerminal({ id, changes: { connectionProcess: "succeeded" } }));
        }),
      )
      .add(
        listenToActions<{ terminalId: string }>(runner, reconnectTerminal.type, ({ payload }) => {
          if (payload?.terminalId !== id || attempt.getState().flow.isConnected) return;
          if (mediator.currentConnection) return;
          tracking.current = true;
          void attempt.startOver(connector, { isReconnect: true });
        }),
      );
    return () => listeners.dispose();
  }, [attempt, mediator]);

  return {
    connect: (connection: Connection) => void attempt.tryToConnect(connection, connector),
    startOver: (options?: StartOverOptions) => {
      tracking.current = true;
      // An attempt that still waits for an answer would otherwise end later and close the tab.
      mediator.disconnect().catch(() => {});
      void attempt.startOver(connector, options);
    },
  };
}
