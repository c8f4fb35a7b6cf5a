import { protocolToType } from "#shared/analytics/connection-properties.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { type AttemptInit, ConnectionAttempt } from "./connection-attempt.ts";

/**
 * Success is reported after this delay, so that the user can still cancel and a session that breaks at once counts
 * as failed.
 */
const SUCCESS_DELAY_MS = 1000;

interface SessionInit<Session> extends Omit<AttemptInit, "connector" | "disableLocalSteps"> {
  /** Opens what the connection is for. The session must end when its connection is aborted. */
  openSession: (connection: Connection) => Promise<Session>;
  onSucceeded: (session: Session, connection: Connection) => void;
}

/** An attempt to open something other than a shell, such as a file session or a port forwarding. */
export function createSessionAttempt<Session>({
  openSession,
  onSucceeded,
  ...init
}: SessionInit<Session>): ConnectionAttempt {
  const connector = async (connection: Connection) => {
    const session = await openSession(connection);
    await new Promise((resolve) => setTimeout(resolve, SUCCESS_DELAY_MS));
    if (connection.signal.aborted) return;
    if (attempt.state.get().flow.isConnectionError) return connection.abort();
    const { protocol, id, analyticsHelper } = connection;
    analyticsHelper?.connectionEstablished({ type: protocolToType(protocol), connectionID: id });
    attempt.succeed();
    onSucceeded(session, connection);
  };
  const attempt = new ConnectionAttempt({ ...init, connector, disableLocalSteps: true });
  return attempt;
}
