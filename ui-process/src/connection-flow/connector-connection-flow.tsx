import { useEffect, useRef, useState } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectContext } from "./connect-context.ts";
import { ConnectionFlow, type ConnectionFlowProps } from "./connection-flow.tsx";
import { ConnectionFlowContainer } from "./connection-flow-container.tsx";
import { ConnectorRuns } from "./connector-runs.ts";

type PassedThrough = Pick<
  ConnectionFlowProps,
  | "onShowConnectionFlow"
  | "onHideConnectionFlow"
  | "onEditSftpHost"
  | "isTabActive"
  | "shouldStayAfterConnect"
  | "finishStepIcon"
  | "disableHostEditing"
  | "autoFocusRef"
  | "className"
  | "contentClassName"
>;

export interface ConnectorConnectionFlowProps<Session> extends PassedThrough {
  connection: Connection | null;
  connectContext: ConnectContext;
  /** Opens what the connection is for. The session must end when its connection is aborted. */
  mapConnectionToConnector: (connection: Connection) => Promise<Session>;
  onSucceeded: (session: Session, connection: Connection) => void;
  onCancel: () => void;
}

/** Runs the connection flow for a caller that supplies the last step, such as a file session or a port forwarding. */
export function ConnectorConnectionFlow<Session>({
  connection,
  connectContext,
  mapConnectionToConnector,
  onSucceeded,
  onCancel,
  ...flowProps
}: ConnectorConnectionFlowProps<Session>) {
  const callbacks = useRef({ mapConnectionToConnector, onSucceeded });
  callbacks.current = { mapConnectionToConnector, onSucceeded };
  const [runs] = useState(
    () =>
      new ConnectorRuns<Session>({
        getHandlers: () => connectContext.props,
        openSession: (attempt) => callbacks.current.mapConnectionToConnector(attempt),
        onSucceeded: (session, attempt) => callbacks.current.onSucceeded(session, attempt),
      }),
  );
  // A session that succeeded belongs to the caller; any other run is aborted when the view unmounts.
  useEffect(() => () => runs.giveUp(), [runs]);
  if (!connection) return null;
  const close = () => {
    connection.analyticsHelper?.connectionFailed({ failureReason: "Canceled" });
    runs.giveUp();
    onCancel();
  };
  return (
    <ConnectionFlowContainer connection={connection} disableLocalSteps>
      {(attempt, state) => (
        <ConnectionFlow
          {...flowProps}
          attempt={attempt}
          state={state}
          onInitConnectionFlow={connectContext.setProps}
          onTryToConnect={(given) => runs.run(given, () => attempt.getState().flow.isConnectionError)}
          onCancelConnect={() => runs.giveUp()}
          onClose={close}
        />
      )}
    </ConnectionFlowContainer>
  );
}
