import { type ConnectOptions, useConnectContext } from "./connect-context.ts";
import { ConnectorConnectionFlow, type ConnectorConnectionFlowProps } from "./connector-connection-flow.tsx";

type HostConnectionFlowProps<Session> = ConnectOptions &
  Omit<ConnectorConnectionFlowProps<Session>, "connection" | "connectContext">;

/** Connects to a saved host for something other than a terminal, from the moment it mounts. */
export function HostConnectionFlow<Session>({
  host,
  createErrorHandler,
  analytics,
  ...flowProps
}: HostConnectionFlowProps<Session>) {
  const { connection, connectContext } = useConnectContext({ host, createErrorHandler, analytics });
  return <ConnectorConnectionFlow {...flowProps} connection={connection} connectContext={connectContext} />;
}
