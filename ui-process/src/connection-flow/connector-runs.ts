import { protocolToType } from "#shared/analytics/connection-properties.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { ConnectionAborted } from "#shared/errors.ts";
import type { FlowHandlers } from "./connection-flow-delegate.ts";

/**
 * Success is reported after this delay, so that the user can still cancel and a session that breaks at once counts
 * as failed.
 */
const SUCCESS_DELAY_MS = 1000;

interface ConnectorInit<Session> {
  /** The handlers of the view that shows the flow, once it has mounted. */
  getHandlers: () => FlowHandlers | null;
  /** Opens what the connection is for. The session must end when its connection is aborted. */
  openSession: (connection: Connection) => Promise<Session>;
  onSucceeded: (session: Session, connection: Connection) => void;
}

/** Opens a session for a flow and reports it once it has stayed open. Of several runs only the last one counts. */
export class ConnectorRuns<Session> {
  readonly #init: ConnectorInit<Session>;
  #running: Connection | undefined;

  constructor(init: ConnectorInit<Session>) {
    this.#init = init;
  }

  /** Aborts the run, and whatever it has opened or is still opening. */
  giveUp(): void {
    this.#running?.abort();
    this.#running = undefined;
  }

  async run(given: Connection, hasFailed: () => boolean): Promise<void> {
    const handlers = this.#init.getHandlers();
    if (!handlers) throw new Error("ConnectionFlowIsNotYetConfigured");
    this.giveUp();
    const connection = given.clone({ abortController: new AbortController() });
    this.#running = connection;
    let session: Session;
    try {
      session = await this.#init.openSession(connection);
    } catch (error) {
      if (this.#running !== connection) return;
      this.#running = undefined;
      if (error instanceof ConnectionAborted) return;
      throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, SUCCESS_DELAY_MS));
    if (this.#running !== connection || hasFailed()) return connection.abort();
    this.#running = undefined;
    const { protocol, id, analyticsHelper } = connection;
    analyticsHelper?.connectionEstablished({ type: protocolToType(protocol), connectionID: id });
    handlers.onShellIntegrationStatus({ type: "skipped" });
    this.#init.onSucceeded(session, connection);
  }
}
