import { useRef } from "react";
import { protocolToType } from "#shared/analytics/connection-properties.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { ConnectionAborted } from "#shared/errors.ts";
import type { ConnectContext } from "../connect-context.ts";
import type { ConnectionAttempt } from "./connection-attempt.ts";
import { ConnectionFlow, type ConnectionFlowProps } from "./connection-flow.tsx";
import { ConnectionFlowContainer } from "./connection-flow-container.tsx";

/** So long the user can still change his mind, and a session that breaks at once shows that it has. */
const SUCCESS_DELAY_MS = 1000;

type PassedThrough = Pick<
  ConnectionFlowProps,
  | "onShowConnectionFlow"
  | "onHideConnectionFlow"
  | "onEditSftpHost"
  | "autoFocusRef"
  | "className"
  | "contentClassName"
>;

interface ConnectorConnectionFlowProps<Session> extends PassedThrough {
  connection: Connection | null;
  connectContext: ConnectContext;
  /** Opens what the connection is for. The session must end when its connection is aborted. */
  mapConnectionToConnector: (connection: Connection) => Promise<Session>;
  onSucceeded: (session: Session, connection: Connection) => void;
  onCancel: () => void;
}

/** Connects for whoever brings the last step, such as a file session or a port forwarding. */
export function ConnectorConnectionFlow<Session>({
  connection: initial,
  connectContext,
  mapConnectionToConnector,
  onSucceeded,
  onCancel,
  ...flowProps
}: ConnectorConnectionFlowProps<Session>) {
  /** The attempt that counts; what an earlier one still opens is closed again. */
  const running = useRef<Connection>(undefined);
  if (!initial) return null;

  const giveUp = () => {
    running.current?.abort();
    running.current = undefined;
  };
  const connect = async (given: Connection, attempt: ConnectionAttempt) => {
    if (!connectContext.props) throw new Error("ConnectionFlowIsNotYetConfigured");
    giveUp();
    const connection = given.clone({ abortController: new AbortController() });
    running.current = connection;
    let session: Session;
    try {
      session = await mapConnectionToConnector(connection);
    } catch (error) {
      if (running.current !== connection) return;
      running.current = undefined;
      if (error instanceof ConnectionAborted) return;
      throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, SUCCESS_DELAY_MS));
    if (running.current !== connection) return connection.abort();
    running.current = undefined;
    if (attempt.getState().flow.isConnectionError) return connection.abort();
    const { protocol, id, analyticsHelper } = connection;
    analyticsHelper?.connectionEstablished({ type: protocolToType(protocol), connectionID: id });
    connectContext.props.onShellIntegrationStatus({ type: "skipped" });
    onSucceeded(session, connection);
  };
  const close = () => {
    initial.analyticsHelper?.connectionFailed({ failureReason: "Canceled" });
    giveUp();
    onCancel();
  };
  return (
    <ConnectionFlowContainer connection={initial} disableLocalSteps>
      {(attempt, state) => (
        <ConnectionFlow
          {...flowProps}
          attempt={attempt}
          state={state}
          onInitConnectionFlow={connectContext.setProps}
          onTryToConnect={(connection) => connect(connection, attempt)}
          onCancelConnect={giveUp}
          onClose={close}
        />
      )}
    </ConnectionFlowContainer>
  );
}
