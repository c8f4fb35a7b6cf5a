import { type Ref, useEffect, useRef } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import type { FlowRecord } from "#shared/connecting/connection-flow-steps.ts";
import type { AttemptState, ConnectionAttempt, Connector, StartOverOptions } from "./connection-attempt.ts";
import type { FlowHandlers } from "./connection-flow-delegate.ts";
import { ConnectionFlowScreen } from "./connection-flow-screen.tsx";

export interface ConnectionFlowProps {
  /** Gets what the connection's delegate calls when it asks. */
  onInitConnectionFlow: (handlers: FlowHandlers) => void;
  /** Does what the connection is for. */
  onTryToConnect: Connector;
  onClose: () => void;
  isTabActive?: boolean;
  /** The user is needed: his answer, or his eyes for a failure. */
  onShowConnectionFlow?: () => void;
  onHideConnectionFlow?: () => void;
  /** The attempt is given up for another one. */
  onCancelConnect?: () => void;
  onEditSftpHost?: () => void;
  shouldStayAfterConnect?: boolean;
  finishStepIcon?: string;
  disableHostEditing?: boolean;
  autoFocusRef?: Ref<HTMLElement>;
  className?: string;
  contentClassName?: string;
}

/** What a connection shows that no terminal stands behind; it starts when it is first drawn. */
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
  // Told once each time it comes to that.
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
      attempt={attempt}
      state={state}
      isTabActive={isTabActive}
      onTryToConnect={(connection: Connection) => void attempt.tryToConnect(connection, connect)}
      onStartOver={startOver}
    />
  );
}

/** Pages that only say what is being done. */
const notices = new Set(["connection", "connectingWithKeyloom", "setupShellIntegration"]);

const needsUser = ({ currentStep, isConnectionError }: FlowRecord): boolean =>
  isConnectionError || (currentStep !== null && !notices.has(currentStep.name));
