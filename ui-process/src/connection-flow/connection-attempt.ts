import type { Store } from "@reduxjs/toolkit";
import type { Connection } from "#shared/connecting/connection.ts";
import {
  type CurrentStep,
  continueFlow,
  type FlowRecord,
  finishFlow,
  finishHop,
  initialFlow,
  showRequest,
  startHop,
} from "#shared/connecting/connection-flow-steps.ts";
import { LOG_SEVERITY_MARKS } from "#shared/connecting/connection-logger.ts";
import { HOST_CHAIN_DELAY_MS, STEP_DELAY_MS } from "#shared/connecting/constants.ts";
import { getNecessaryConnectionStep } from "#shared/connecting/necessary-step.ts";
import type { ShellIntegrationStatus } from "#shared/connecting/service-provider.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import type { PasskeyRecord } from "#shared/records/passkey-types.ts";
import type { ConnectionProcess } from "#shared/state/terminal-record.ts";
import { processAfterRequest } from "#shared/state/terminals.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import type { FlowHandlers, SetConnectionOptions } from "./connection-flow-delegate.ts";
import {
  type ConnectionFlowRequest,
  ConnectionFlowRequests,
  delegateThatAsks,
  getConnectionDetailsProperty,
  hopsOf,
  makeFlowRequest,
  toPlainRequest,
} from "./connection-flow-requests.ts";
import { resolveCurrentStep } from "./current-step.ts";
import { initConnectionSteps } from "./flow-steps-state.ts";
import { prepareAttempt } from "./prepare-attempt.ts";
import { settleHostKey } from "./settle-host-key.ts";
import { takeAnswers } from "./take-answers.ts";

/** Opens what the connection is for, once no details are missing. */
export type Connector = (connection: Connection) => unknown;

export interface StartOverOptions {
  /** The host to connect to from now on. */
  updatedHost?: HostFields;
  forceSshProtocol?: boolean;
  /** Keeps the user's choice of passkeys. */
  shouldPreserveKeyloomContext?: boolean;
  /** The abandoned attempt is not reported as a failure. */
  skipConnectionFailed?: boolean;
  /** Whoever asks for the reconnect reports it. */
  isReconnect?: boolean;
}

export interface AttemptState {
  /** The connection that the user asked for; each hop has its own. */
  connection: Connection;
  flow: FlowRecord;
  logs: readonly string[];
  hops: readonly Connection[];
  isShowLogs: boolean;
}

interface AttemptInit {
  connection: Connection;
  store: Pick<Store<UiState>, "getState" | "dispatch">;
  /** The connector asks for missing fields itself. */
  disableLocalSteps?: boolean;
  /** Replaces `prepareAttempt`, for a connection that needs more, such as shell integration. */
  prepare?: typeof prepareAttempt;
  onConnectionUpdate?: (connection: Connection) => void;
  onProcessUpdate?: (process: ConnectionProcess) => void;
}

/** Drives one connection from its first question to its end, and holds the state that a view shows. */
export class ConnectionAttempt {
  readonly requests = new ConnectionFlowRequests();
  readonly #init: AttemptInit;
  /** The connection without the user's answers. */
  #unanswered: Connection;
  #state: AttemptState;
  #listeners = new Set<() => void>();
  /** Counts the attempts, so that pending work of an earlier one is ignored. */
  #round = 0;
  #answeredAt = 0;
  #resolved: { from: CurrentStep | null; step: CurrentStep | null } | undefined;

  constructor(init: AttemptInit) {
    this.#init = init;
    this.#unanswered = init.connection;
    this.#state = { connection: init.connection, flow: initialFlow, logs: [], hops: [], isShowLogs: false };
    this.requests.onRequest.subscribe((request) => this.#take(request));
    this.requests.onLog.subscribe(() => this.#change({ logs: [...this.requests.logs] }));
  }

  // For views

  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly getState = (): AttemptState => this.#state;

  readonly toggleLogs = () => this.#change({ isShowLogs: !this.#state.isShowLogs });

  // Changes to the connection

  readonly setConnection = (connection: Connection, options: SetConnectionOptions = {}): void => {
    const { shouldNotifyUpdate = true, onSetConnection } = options;
    this.#change({ connection });
    if (shouldNotifyUpdate) this.#init.onConnectionUpdate?.(connection);
    onSetConnection?.();
  };

  readonly setConnectionFromPage = (given: Connection, options?: SetConnectionOptions): void => {
    const { connection, hops } = this.#state;
    this.setConnection(takeAnswers(connection, given, hops.length), options);
  };

  /** The step to answer. Each question keeps the same answer functions across renders. */
  get currentStep(): CurrentStep | null {
    const { flow } = this.#state;
    if (this.#resolved?.from !== flow.currentStep) {
      const request = this.requests.find(flow.currentStep?.requestId);
      this.#resolved = { from: flow.currentStep, step: resolveCurrentStep(flow, request, this.continue) };
    }
    return this.#resolved.step;
  }

  /** Asks for what is missing, or hands the connection to the connector. */
  readonly tryToConnect = async (
    given: Connection,
    connector: Connector,
    { shouldPreserveKeyloomContext = false } = {},
  ): Promise<void> => {
    const { store, disableLocalSteps, onProcessUpdate, prepare = prepareAttempt } = this.#init;
    const connection = prepare(store.getState(), given, { shouldPreserveKeyloomContext });
    this.setConnection(connection, { shouldNotifyUpdate: false });
    const step = getNecessaryConnectionStep(connection, { disableLocalSteps });
    if (step) return void this.requests.pushRequestAndNotify(makeFlowRequest(step));

    this.#answered();
    onProcessUpdate?.("connecting");
    const round = this.#round;
    try {
      await connector(connection);
    } catch (error) {
      if (round === this.#round) this.handlers.onConnectionError((error as Error).message);
    }
  };

  /** Abandons the attempt, with all its questions and answers, and begins the next one. */
  readonly startOver = (connector: Connector, options: StartOverOptions = {}): Promise<void> => {
    const { updatedHost, forceSshProtocol, shouldPreserveKeyloomContext, isReconnect } = options;
    const { skipConnectionFailed = isReconnect } = options;
    const former = this.#state.connection;
    former.abort();
    if (!skipConnectionFailed) former.analyticsHelper?.connectionFailed({ failureReason: "Canceled" });
    this.#reset();
    if (updatedHost) {
      const { hosts } = this.#init.store.getState().entities;
      this.#unanswered = this.#unanswered.clone({ host: withConnectionPath(new Host(updatedHost), hosts) });
    }
    // Drop the answers, since one of them may have been the mistake.
    const connection = this.#unanswered.clone({
      perHostKeyloomContexts: former.perHostKeyloomContexts,
      abortController: new AbortController(),
      ...(forceSshProtocol && { protocol: "ssh" }),
    });
    // The title and the colours are those of the host.
    if (updatedHost) this.setConnection(connection);
    if (!isReconnect) former.analyticsHelper?.connectionInitiated({ connectionOrigin: "Connection Flow" });
    return this.tryToConnect(connection, connector, { shouldPreserveKeyloomContext });
  };

  // Callbacks for the connecting code

  readonly handlers: FlowHandlers = this.#createHandlers();

  #createHandlers(): FlowHandlers {
    const push = (request: ConnectionFlowRequest) => void this.requests.pushRequestAndNotify(request);
    const asks = delegateThatAsks(push);
    const attempt = this;
    return {
      ...asks,
      checkKnownHost: ({ hashedKey: fingerprint, ...question }) =>
        push(makeFlowRequest("fingerprint", { ...question, fingerprint })),
      requestUserNecessaryFields: asks.askUserNecessaryFields,
      requestKeyboardInteractive: (question) => push(makeFlowRequest("keyboardInteractive", { ...question })),
      requestSignature: ({ onResolve, onReject, publicKey, storage, credentialId, data, options }) =>
        void asks.requestSignature(publicKey, storage, credentialId, data, options).then(onResolve, onReject),
      chooseKeyloomRegularPasskeys: (passkeys) =>
        asks.chooseKeyloomRegularPasskeys(passkeys, { message: "", title: "" }),
      onConnectionError: (message) => {
        // An attempt that failed before logging anything should still show its reason.
        if (message && !this.requests.logs.some((line) => line.includes(message))) {
          this.requests.pushLogs(`${LOG_SEVERITY_MARKS.error} ${message}`);
        }
        push(makeFlowRequest("error", { message }));
      },
      onConnectionLog: (line) => this.requests.pushLogs(line),
      onShellIntegrationStatus: (status) => this.#takeShellIntegrationStatus(status),
      setConnection: this.setConnection,
      get hostChainCount() {
        return attempt.#state.connection.host.getHostChainCount();
      },
      get connectionSteps() {
        return attempt.#state.flow.steps;
      },
    };
  }

  /** Marks the question as answered; the view calls this just before it passes the answer on. */
  readonly continue = ({ markCurrentStepAsActive = true } = {}): void => {
    if (markCurrentStepAsActive) this.#answeredAt = Date.now();
    this.#changeFlow((flow) => continueFlow(flow, markCurrentStepAsActive));
    this.#init.onProcessUpdate?.("connecting");
  };

  #take(request: ConnectionFlowRequest): void {
    const { onProcessUpdate } = this.#init;
    const { analyticsHelper } = this.#state.connection;
    const details = getConnectionDetailsProperty(request);
    if (details) analyticsHelper?.connectionDetailsRequested(details);

    switch (request.name) {
      case "hostOSDetected":
        return;
      case "hostChainConnection":
        this.#moveOn();
        return;
      case "connectedWithKeyloomPasskey":
        analyticsHelper?.setLastUsedPasskey(request.data?.passkey as PasskeyRecord);
        return;
      case "fingerprint":
        if (this.#settleHostKey(request)) return;
    }

    const wasActive = this.#state.flow.isCurrentStepActive;
    this.#changeFlow((flow) => showRequest(flow, toPlainRequest(request)));
    // The shell can be ready before its set-up is announced, and must not count as connecting again.
    if (request.name !== "setupShellIntegration")
      onProcessUpdate?.(processAfterRequest[request.name] ?? "blocked");
    // The answer stays visible for a moment before the next page replaces it.
    const rest = this.#answeredAt + STEP_DELAY_MS - Date.now();
    if (!wasActive || rest <= 0 || request.name === "error") return;
    this.#changeFlow((flow) => ({ ...flow, isCurrentStepActive: true }));
    this.#later(rest, () => this.#changeFlow((flow) => ({ ...flow, isCurrentStepActive: false })));
  }

  #settleHostKey(request: ConnectionFlowRequest): boolean {
    const { dispatch, getState } = this.#init.store;
    const connection = this.activeConnection;
    const canEditHost = canEditVaultDataSelector(getState(), connection.host);
    const { isSettled, isRefused } = settleHostKey(request, { connection, canEditHost, dispatch });
    // The reason is already in the log.
    if (isRefused) void this.requests.pushRequestAndNotify(makeFlowRequest("error"));
    return isSettled;
  }

  /** The hop that asks now; without a chain, the connection itself. */
  get activeConnection(): Connection {
    return this.#state.hops.at(-1) ?? this.#state.connection;
  }

  #moveOn(): void {
    const hops = hopsOf(this.requests.requests);
    const start = () => {
      this.#change({ hops });
      this.#changeFlow(startHop);
    };
    if (hops.length > 1) {
      this.#changeFlow(finishHop);
      this.#later(HOST_CHAIN_DELAY_MS, start);
    } else {
      start();
    }
  }

  #takeShellIntegrationStatus({ type }: ShellIntegrationStatus): void {
    if (type === "started") {
      const request = makeFlowRequest("setupShellIntegration", { status: "progress" });
      return void this.requests.pushRequestAndNotify(request);
    }
    this.#changeFlow(finishFlow);
    this.#init.onProcessUpdate?.("succeeded");
  }

  #answered(): void {
    this.#changeFlow((flow) => (flow.currentStep?.name === "connection" ? flow : continueFlow(flow, true)));
  }

  #reset(): void {
    this.#round++;
    this.requests.clear();
    this.#init.store.dispatch(initConnectionSteps(this.#state.connection.id));
    this.#change({ flow: initialFlow, logs: [], hops: [], isShowLogs: false });
  }

  #later(ms: number, work: () => void): void {
    const round = this.#round;
    setTimeout(() => {
      if (round === this.#round) work();
    }, ms);
  }

  #changeFlow(change: (flow: FlowRecord) => FlowRecord): void {
    this.#change({ flow: change(this.#state.flow) });
  }

  #change(changes: Partial<AttemptState>): void {
    this.#state = { ...this.#state, ...changes };
    for (const listener of [...this.#listeners]) listener();
  }
}
