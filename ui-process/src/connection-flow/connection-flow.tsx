import { type Ref, useEffect, useRef } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import type { FlowRecord } from "#shared/connecting/connection-flow-steps.ts";
import type { AttemptState, ConnectionAttempt, Connector, StartOverOptions } from "./connection-attempt.ts";
import type { FlowHandlers } from "./connection-flow-delegate.ts";
import { ConnectionFlowScreen } from "./connection-flow-screen.tsx";

export interface ConnectionFlowProps {
  /** Receives the handlers that the connection's delegate calls. */
  onInitConnectionFlow: (handlers: FlowHandlers) => void;
  /** Opens what the connection is for. */
  onTryToConnect: Connector;
  onClose: () => void;
  isTabActive?: boolean;
  /** Called when the flow needs the user, to answer a question or to see a failure. */
  onShowConnectionFlow?: () => void;
  onHideConnectionFlow?: () => void;
  /** Called when the attempt is abandoned for a new one. */
  onCancelConnect?: () => void;
  onEditSftpHost?: () => void;
  shouldStayAfterConnect?: boolean;
  finishStepIcon?: string;
  disableHostEditing?: boolean;
  autoFocusRef?: Ref<HTMLElement>;
  className?: string;
  contentClassName?: string;
}

/** The flow of a connection that has no terminal. It starts connecting when it mounts. */
export function ConnectionFlow({
  attempt,
  state,
  onInitConnectionFlow,
  onTryToConnect,
  onShowConnectionFlow,
  onHideConnectionFlow,
  onCancelConnect,
  isTabActive = true,
  ...screenProps
}: ConnectionFlowProps & { attempt: ConnectionAttempt; state: AttemptState }) {
  const callbacks = useRef({ onTryToConnect, onHideConnectionFlow });
  callbacks.current = { onTryToConnect, onHideConnectionFlow };
  const connect: Connector = (connection) => callbacks.current.onTryToConnect(connection);

  // An attempt is started once.
  useEffect(() => {
    onInitConnectionFlow(attempt.handlers);
    void attempt.tryToConnect(attempt.getState().connection, connect);
    return () => callbacks.current.onHideConnectionFlow?.();
  }, [attempt]);

  const isNeeded = needsUser(state.flow);
  // Notify once each time the flow starts to need the user.
  useEffect(() => {
    if (isNeeded) onShowConnectionFlow?.();
  }, [isNeeded, state.flow.isConnectionError]);

  const startOver = (options?: StartOverOptions) => {
    onCancelConnect?.();
    void attempt.startOver(connect, { forceSshProtocol: true, ...options });
  };
  return (
    <ConnectionFlowScreen
      {...screenProps}
      isForceEditingOnHostsScreen
      attempt={attempt}
      state={state}
      isTabActive={isTabActive}
      onTryToConnect={(connection: Connection) => void attempt.tryToConnect(connection, connect)}
      onStartOver={startOver}
    />
  );
}

/** Pages that only show progress. */
const notices = new Set(["connection", "connectingWithKeyloom", "setupShellIntegration"]);

const needsUser = ({ currentStep, isConnectionError }: FlowRecord): boolean =>
  isConnectionError || (currentStep !== null && !notices.has(currentStep.name));
