import { protocolToType } from "#shared/analytics/connection-properties.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { logger } from "#shared/logger/logger.ts";
import type { KnownHostFields } from "#shared/records/known-host.ts";
import { HIDE_CURSOR } from "#shared/terminal/control-sequences.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import {
  ConnectionFlowRequests,
  getConnectionDetailsProperty,
  makeFlowRequest,
} from "../connection-flow/connection-flow-requests.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";

interface ControllerInit {
  mediator: TerminalMediator;
  connection: Connection;
  /** The terminal type that is reported to the remote side. */
  terminalEmulationType: string;
  isTerminalConnection?: boolean;
  connectionOrigin?: string;
  /** The window's connections, by terminal. */
  connectionMap: Map<string, Connection>;
  /** Called when the recording of a session is complete. */
  onSessionLogFinishedWriting?: (failure?: string) => void;
}

/** Starts, retries and ends the connection of one terminal, and collects its questions. */
export class ConnectionController {
  readonly mediator: TerminalMediator;
  readonly requests = new ConnectionFlowRequests();
  readonly terminalEmulationType: string;
  readonly isTerminalConnection: boolean;
  readonly connectionOrigin: string | undefined;
  readonly connectionMap: Map<string, Connection>;
  connection: Connection;
  wasEstablished = false;
  /** The connection without the answers that the user has given since it was last established. */
  #unanswered: Connection;
  #listeners = new DisposableStore();

  constructor({ mediator, connection, isTerminalConnection = true, ...init }: ControllerInit) {
    this.mediator = mediator;
    this.terminalEmulationType = init.terminalEmulationType;
    this.isTerminalConnection = isTerminalConnection;
    this.connectionOrigin = init.connectionOrigin;
    this.connectionMap = init.connectionMap;
    const delegate = this.requests.getDelegates();
    if (init.onSessionLogFinishedWriting) {
      delegate.onSessionLogFinishedWriting = init.onSessionLogFinishedWriting;
    }
    this.connection = connection.clone({ delegate });
    this.#unanswered = this.connection;

    this.#listeners
      .add(
        mediator.onError(({ message, name }) => {
          void this.requests.pushRequestAndNotify(makeFlowRequest("error", { message, title: name }));
        }),
      )
      .add(
        this.requests.onRequest.subscribe((request) => {
          const details = getConnectionDetailsProperty(request);
          if (details) this.connection.analyticsHelper?.connectionDetailsRequested(details);
        }),
      )
      .add(
        mediator.onShellReady.subscribe(() => {
          this.wasEstablished = true;
          this.#unanswered = this.connection;
        }),
      );
  }

  connect({
    connectionOrigin,
    skipAutoFocus = false,
  }: {
    connectionOrigin?: string;
    skipAutoFocus?: boolean;
  } = {}) {
    this.connection = this.mediator.startConnection(this.connection, {
      termString: this.terminalEmulationType,
      toSessionLogAfterDisconnect: this.connectionOrigin === "Run Snippet",
      skipAutoFocus,
    });
    const origin = this.connectionOrigin ?? connectionOrigin;
    if (origin) this.connection.analyticsHelper?.connectionInitiated({ connectionOrigin: origin });
  }

  async reconnect({
    skipConnectionFailed = false,
    connectionOrigin = "Connection Flow",
  } = {}): Promise<void> {
    try {
      await this.mediator.disconnect();
    } catch (error) {
      // The old session is gone either way, and the user is waiting for the new one.
      logger.info("A session has ended with an error while it was being replaced", { error: String(error) });
    }
    void this.mediator.terminalApi.write(HIDE_CURSOR);
    this.connection.abort();
    if (!skipConnectionFailed) {
      this.connection.analyticsHelper?.connectionFailed({
        failureReason: "Canceled",
        type: protocolToType(this.connection.protocol),
      });
    }
    this.requests.clear();
    this.connection = this.connection.clone({ abortController: new AbortController() });
    this.connect({ connectionOrigin });
  }

  /** Ends the session and detaches this controller from its terminal. */
  disconnect(): void {
    this.mediator.disconnect().catch(() => {});
    this.#listeners.dispose();
  }

  updateConnection(connection: Connection, terminalId: string, knownHosts: readonly KnownHostFields[]): void {
    this.connection = connection.clone({ sshKnownHosts: knownHosts });
    this.updateSingletonConnection(terminalId);
  }

  /** Takes over a connection that the tab's components have established in this terminal. */
  adopt(connection: Connection): void {
    this.connection = connection.clone({ delegate: this.connection.delegate });
    this.#unanswered = this.connection;
  }

  /** Drops the user's answers, since one of them may have been the mistake. */
  forgetAnswers(terminalId: string): void {
    const { perHostKeyloomContexts, sshKnownHosts } = this.connection;
    this.updateConnection(this.#unanswered.clone({ perHostKeyloomContexts }), terminalId, sshKnownHosts);
  }

  updateMediatorConnection(): void {
    this.mediator.setCurrentConnection(this.connection);
  }

  updateSingletonConnection(terminalId: string): void {
    this.connectionMap.set(terminalId, this.connection);
  }
}
