import { saveHostOS } from "#shared/actions/entities.ts";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import { closeTerminal, terminalError } from "#shared/actions/terminal.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { extendDelegate } from "#shared/connecting/connection-delegates.ts";
import { type ConnectionError, SESSION_ENDED } from "#shared/connecting/connection-error.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import { createSessionLogData, setupSessionLog } from "#shared/connecting/session-log-data.ts";
import { showsConnectionFlow } from "#shared/connecting/shows-connection-flow.ts";
import { StartupContextSnippet } from "#shared/connecting/startup-context-snippet.ts";
import { hostForAllProcesses, withoutCredentials } from "#shared/connecting/without-credentials.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import type { Host } from "#shared/records/host.ts";
import { PERSONAL_VAULT_ID, sameVault, vaultKeyOf } from "#shared/records/vault.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import { removeTerminalFromReconnectQueue } from "#shared/state/reconnect.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTerminalTab } from "#shared/state/tab-record.ts";
import { updateTitleOfTab } from "#shared/state/tab-titles.ts";
import { updateTerminalTab } from "#shared/state/tabs.ts";
import {
  establishTerminalConnection,
  reconnectTerminal,
  terminalDisconnect,
} from "#shared/state/terminal-connection.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import {
  AUTOCOMPLETE_ACTIVATION_STATE,
  autoreconnectSelector,
  selectAutocompleteDisabledUntilTimestamp,
  terminalEmulationTypeSelector,
} from "#shared/state/terminal-settings.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import {
  colorSchemeSelector,
  getTerminal,
  selectTabByTerminalId,
} from "#shared/state/terminals-selectors.ts";
import {
  defaultTeamKeySelector,
  logSettingsSelector,
  sessionLogRulesSelector,
} from "#shared/state/vaults.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";
import { type AttemptInit, ConnectionAttempt } from "../connection-flow/connection-attempt.ts";
import { processOf } from "../connection-flow/flow-steps.ts";
import { prepareAttempt } from "../connection-flow/prepare-attempt.ts";
import { lookOfQuestion, reportQuestion } from "../connection-flow/questions.tsx";
import { sessionLogSignals } from "../services/session-log-signals.ts";
import { interruptedKeys, onRepeatedEnter } from "../terminal/interrupted-typing.ts";
import { finishSessionLogWriting, preCreateHistory } from "./connection-actions.ts";
import { isReconnectKey, noteKeyWithoutSession } from "./reconnect/reconnect-key.ts";
import { BY_ITSELF } from "./reconnect/reconnect-queue.ts";
import { recordingNotice } from "./recording-notice.ts";
import { runStartupSnippet } from "./startup-snippet.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";

interface ControllerInit {
  mediator: TerminalMediator;
  connection: Connection;
  /** What has opened the terminal, unless that has been reported already. */
  connectionOrigin?: string;
  isExpected?: boolean;
  store: AttemptInit["store"];
  runner: WorkflowRunner;
}

/** Nobody has read anything of a session that has ended so soon. */
const SHORTEST_SESSION_MS = 1000;

/** The connection of one terminal, from its first attempt to its end. Tabs and panes only show it. */
export class ConnectionController {
  readonly mediator: TerminalMediator;
  readonly attempt: ConnectionAttempt;
  readonly connectionOrigin: string | undefined;
  /** When the latest session has opened, on the clock of `performance`. */
  #openedAt: number | undefined;
  #isReconnectedByItself = false;
  /** The user has just asked for the connection in this window. */
  readonly #isExpected: boolean;
  /** The attempt has needed the user since the last reconnect. */
  #hasAsked = false;
  readonly #store: ControllerInit["store"];
  readonly #runner: WorkflowRunner;
  /** What the state says of the connection. */
  #reported: Partial<TerminalRecord> = {};
  readonly #listeners = new DisposableStore();
  /** The host as it was at the latest session, to whose vault the log belongs. */
  #loggedHost: Host;
  #isRecorded = false;
  /** The parts of the state by which it was last decided that the recording goes on. */
  #judgedBy: readonly unknown[] = [];

  constructor({ mediator, connection, connectionOrigin, isExpected, store, runner }: ControllerInit) {
    this.mediator = mediator;
    this.connectionOrigin = connectionOrigin;
    this.#loggedHost = connection.host;
    this.#store = store;
    this.#runner = runner;
    this.attempt = new ConnectionAttempt({
      connection,
      store,
      isExpected,
      connector: this.#openShell,
      prepare: (state, given, options) =>
        prepareAttempt(state, this.#withLogOfItsVault(state, given), {
          ...options,
          enableShellIntegration: wantsShellIntegration(state, given),
        }),
      onQuestion: (question, asking) => {
        this.#hasAsked ||= lookOfQuestion(question.name)?.text !== undefined;
        // The terminal waits for the user now, and must not make others wait longer.
        if (this.wasEstablished && this.#hasAsked)
          store.dispatch(removeTerminalFromReconnectQueue({ id: mediator.id }));
        reportQuestion(question, asking);
      },
      onConnectionUpdate: this.#tellChange,
      onRejected: (reason) => this.#takeRejection(reason),
    });
    this.#isExpected = isExpected !== false;
    this.#holdTyping();
    this.#listeners
      .add(this.attempt.state.subscribe(this.#holdTyping))
      .add(this.attempt.state.subscribe(this.#tellProgress))
      .add(store.subscribe(this.#followVault))
      .add(mediator.onShellReady.subscribe(() => this.#takeShell()))
      .add(mediator.onError.subscribe((error) => this.#takeError(error)))
      .add(mediator.onDisconnect.subscribe((reason) => this.#takeEnd(reason)))
      .add(mediator.terminalApi.onKeyboardEvent.subscribe((event) => this.#takeKey(event)))
      .add(
        onRepeatedEnter.subscribe((event) => {
          if (event.target === mediator.terminalApi.textareaElement) this.#takeKey(event);
        }),
      );
  }

  get wasEstablished(): boolean {
    return this.#openedAt !== undefined;
  }

  /** The connection with all that the user has answered. */
  get connection(): Connection {
    return this.attempt.state.get().connection;
  }

  /**
   * Whether the questions and the progress of the connection cover the terminal. Once there has been a session, its
   * text stays readable, unless the user has to answer.
   */
  get isCovered(): boolean {
    const { connection, flow } = this.attempt.state.get();
    if (flow.isConnected) return false;
    return this.wasEstablished ? this.#hasAsked : showsConnectionFlow(connection) || flow.isConnectionError;
  }

  connect(): void {
    const { connectionOrigin } = this;
    if (connectionOrigin) this.connection.analyticsHelper?.connectionInitiated({ connectionOrigin });
    void this.attempt.connect();
  }

  /** Connects again after the session has ended or an attempt has failed. */
  reconnect(connectionOrigin: string): void {
    const { flow } = this.attempt.state.get();
    if (this.mediator.currentConnection || !(flow.isConnected || flow.isConnectionError)) return;
    this.#hasAsked = false;
    this.connection.analyticsHelper?.connectionInitiated({ connectionOrigin });
    this.#isReconnectedByItself = connectionOrigin === BY_ITSELF;
    void this.attempt.reconnect({ isExpected: !this.#isReconnectedByItself });
  }

  /** Ends the attempt that may still be going on. A session ends with its mediator. */
  dispose(): void {
    this.#listeners.dispose();
    if (!this.attempt.state.get().flow.isConnected) this.attempt.abandon();
  }

  /**
   * Ends the recording of a running session whose host leaves a shared vault: whoever may view that must not be shown
   * what happens on the host from now on. Where a vault's logs are turned off, this one goes, too.
   */
  readonly #followVault = (): void => {
    const { dispatch, getState } = this.#store;
    const state = getState();
    const settings = logSettingsSelector(state);
    const judgedBy = [state.entities.hosts, settings];
    if (
      !this.#isRecorded ||
      !this.mediator.isShellReady ||
      judgedBy.every((part, index) => part === this.#judgedBy[index])
    )
      return;
    this.#judgedBy = judgedBy;
    // A replay only shows a log.
    if (this.mediator.currentConnection?.protocol === "session-log") return;
    const { id, host } = this.connection;
    const defaultTeamKey = defaultTeamKeySelector(state);
    const vaultKey = vaultKeyOf(this.#loggedHost, defaultTeamKey);
    const isTurnedOff = settings.some(
      ({ vault_id, encryptionKeyId, enabled }) =>
        !enabled &&
        encryptionKeyId === vaultKey &&
        // A team's vault whose key is unknown must not be taken for the personal one.
        (vault_id === PERSONAL_VAULT_ID) === (vaultKey === null),
    );
    if (isTurnedOff) {
      this.#isRecorded = false;
      sessionLogSignals.settle(id, "erase");
      return;
    }
    const saved = hostByIdSelector(state, host.local_id);
    if (!saved || vaultKey === null || sameVault(saved, this.#loggedHost, defaultTeamKey)) return;
    this.#isRecorded = false;
    sessionLogSignals.settle(id, "discard");
    dispatch(recordingNotice(state, this.mediator.id, "Its host has moved to another vault."));
  };

  /** The next session is recorded for the vault in which its host is by then. */
  #withLogOfItsVault(state: RootState, connection: Connection): Connection {
    const { id, host, protocol, sessionLogData } = connection;
    // Whoever loses the vault loses the log's entry, which comes back as one that nothing can be added to.
    const hasEntry = state.entities.histories.some(
      ({ active, session_log_data }) => active && session_log_data?.name === sessionLogData?.name,
    );
    const canGoOn = (this.#isRecorded && hasEntry) || !this.wasEstablished || protocol === "session-log";
    if (canGoOn && sameVault(host, this.#loggedHost, defaultTeamKeySelector(state))) return connection;
    const moved = connection.clone({ sessionLogData: null });
    setupSessionLog(moved, sessionLogRulesSelector(state));
    // The former log has the connection's own name.
    moved.sessionLogData &&= createSessionLogData({ id: `${id}.${Date.now()}` });
    return moved;
  }

  readonly #openShell = (connection: Connection): void => {
    const { mediator } = this;
    const { id } = mediator;
    const { dispatch, getState } = this.#store;
    // An abandoned attempt must not end later, and close the terminal.
    onAbortSignal(connection.signal, () => {
      if (mediator.currentConnection?.signal === connection.signal) mediator.disconnect().catch(() => {});
    });
    const delegate = extendDelegate(connection.delegate, {
      onUserAwaited: (hasNotes) => {
        // The connection's log may hold the link that the user has to open.
        this.#hasAsked ||= hasNotes;
        connection.delegate.onUserAwaited(hasNotes);
      },
      onSessionLogFinishedWriting: (failure) =>
        void dispatch(finishSessionLogWriting({ terminalId: id, failure })),
      onHostOSDetected(os) {
        const { currentConnection } = mediator;
        if (!os || !currentConnection) return;
        currentConnection.host.os_name = os;
        dispatch(saveHostOS({ host: withoutCredentials(currentConnection.host), os, terminalId: id }));
      },
    });
    mediator.startConnection(connection.clone({ delegate }), {
      termString: terminalEmulationTypeSelector(getState()),
      toSessionLogAfterDisconnect: this.connectionOrigin === "Run Snippet",
    });
  };

  #takeShell(): void {
    const { id } = this.mediator;
    const { dispatch } = this.#store;
    this.#openedAt = performance.now();
    this.#loggedHost = this.connection.host;
    this.#isRecorded = this.connection.sessionLogData !== null;
    dispatch(preCreateHistory({ terminalId: id, connection: this.connection }));
    dispatch(establishTerminalConnection(id));
    this.attempt.succeed();
    const startupSnippet = this.#runner.run(runStartupSnippet, this).toPromise();
    // The folder and the command of a saved workspace can take long.
    const isRestored = this.connection.startupSnippet instanceof StartupContextSnippet;
    void this.mediator.heldTyping.typeBehind(isRestored ? undefined : startupSnippet);
  }

  /** An attempt has failed, or a running session has lost its connection. */
  #takeError(error: ConnectionError): void {
    if (error.isCancelError()) return;
    const { id } = this.mediator;
    const { dispatch, getState } = this.#store;
    const { connection, flow } = this.attempt.state.get();
    if (flow.isConnected) {
      this.#interruptTyping();
      dispatch(terminalDisconnect(id));
      // A server that turns its users away must not be called again and again.
      const isTurnedAway =
        error.type === SESSION_ENDED ||
        (this.#isReconnectedByItself && performance.now() - this.#openedAt! < SHORTEST_SESSION_MS);
      if (!isTurnedAway) dispatch(terminalError({ id }));
      if (isTurnedAway || !autoreconnectSelector(getState()))
        void this.mediator.printNotice(`${error.message}. Press Enter to reconnect.`);
      return;
    }
    dispatch(preCreateHistory({ terminalId: id, connection, errorMessage: error.message }));
    // A refused login must not be retried automatically along with the sessions that dropped, nor one that has asked for
    // an answer: with nobody there, each attempt would only send the user another code.
    const canRetry = error.possibleToReconnect() && !this.#hasAsked;
    dispatch(canRetry ? terminalError({ id }) : removeTerminalFromReconnectQueue({ id }));
    if (this.isCovered || (canRetry && autoreconnectSelector(getState()))) return;
    this.#tellNotReconnected(error);
    // Whoever was away when the notice came still reads why the terminal stands still.
    if (!canRetry) void this.mediator.printNotice(`${error.message}. Press Enter to reconnect.`);
  }

  /** An attempt has not even begun, and the next one would not do so either. */
  #takeRejection(reason: Error): void {
    this.#store.dispatch(removeTerminalFromReconnectQueue({ id: this.mediator.id }));
    if (!this.isCovered) this.#tellNotReconnected(reason);
  }

  #tellNotReconnected({ message }: Error): void {
    const { dispatch, getState } = this.#store;
    const title = getTerminal(getState(), this.mediator.id)?.title ?? "";
    dispatch(failureNotice(`Not reconnected: ${title}`, message));
  }

  /** The session or the attempt has ended on purpose. After a failure the terminal stays, so that it can be read. */
  #takeEnd(reason: string | undefined): void {
    const { id } = this.mediator;
    const { dispatch } = this.#store;
    const { connection, flow } = this.attempt.state.get();
    if (flow.isConnectionError) return;
    if (flow.isConnected) this.#interruptTyping();
    if (reason && !flow.isConnected) {
      dispatch(preCreateHistory({ terminalId: id, connection, errorMessage: reason }));
    }
    dispatch(closeTerminal(id));
  }

  /** The session has ended, perhaps in the middle of what the user types into it. */
  #interruptTyping(): void {
    if (document.activeElement === this.mediator.terminalApi.textareaElement) interruptedKeys.begin();
  }

  /** Takes the keys that reach no session. One of them reconnects a terminal whose session has dropped. */
  #takeKey(event: KeyboardEvent): void {
    const { id, isShellReady, heldTyping } = this.mediator;
    const { dispatch, getState } = this.#store;
    if (isShellReady || heldTyping.isHolding || event.type !== "keydown") return;
    noteKeyWithoutSession(event);
    const hasFailed = getTerminal(getState(), id)?.connectionProcess === "error";
    if (!this.wasEstablished || this.isCovered || !hasFailed || !isReconnectKey(event)) return;
    event.preventDefault();
    dispatch(reconnectTerminal({ terminalId: id, connectionOrigin: "Reconnect Hotkey" }));
    dispatch(removeTerminalFromReconnectQueue({ id }));
  }

  /**
   * Until the first session, the terminal holds what is typed while the connection only shows its progress. Over Telnet
   * and serial lines, a session begins with a question.
   */
  readonly #holdTyping = (): void => {
    if (this.wasEstablished || !this.#isExpected) return;
    const { heldTyping } = this.mediator;
    const { connection, flow, isShowLogs } = this.attempt.state.get();
    const hasOwnLogin = ["local", "ssh", "mosh"].includes(connection.protocol ?? "");
    if (hasOwnLogin && processOf(flow) === "connecting" && !isShowLogs) heldTyping.begin();
    else heldTyping.drop();
  };

  readonly #tellProgress = (): void => {
    const { flow } = this.attempt.state.get();
    const question = flow.isCurrentStepActive ? undefined : flow.question?.name;
    const changes = {
      connectionProcess: processOf(flow),
      connectionFlow: this.isCovered ? { question: question ?? null } : null,
    };
    if (deepEqual(changes, this.#reported)) return;
    this.#reported = changes;
    this.#store.dispatch(updateTerminal({ id: this.mediator.id, changes }));
  };

  /** The connection has got another host or protocol, or its host was edited. */
  readonly #tellChange = (connection: Connection, former: Connection): void => {
    const { id } = this.mediator;
    const { dispatch, getState } = this.#store;
    const state = getState();
    const record = getTerminal(state, id);
    if (!record) return;
    const title = updateTitleOfTab(record.title, former, connection);
    const changes = {
      host: hostForAllProcesses(connection.host),
      // The user may have chosen another one for this terminal alone.
      ...(connection.colorScheme !== former.colorScheme && {
        colorScheme: colorSchemeSelector(state, connection.colorScheme),
      }),
      title,
      connectionProtocol: connection.protocol,
    };
    dispatch(updateTerminal({ id, changes }));
    const tab = selectTabByTerminalId(state, id);
    if (isTerminalTab(tab)) dispatch(updateTerminalTab({ id: tab.id, changes: { title } }));
  };
}

/** A local shell always gets shell integration; a remote one only while autocomplete is on. */
function wantsShellIntegration(state: RootState, { protocol }: Connection): boolean {
  const disabledUntil = selectAutocompleteDisabledUntilTimestamp(state);
  const isAutocompleteOn =
    disabledUntil !== AUTOCOMPLETE_ACTIVATION_STATE.DISABLED && disabledUntil <= Date.now();
  return protocol === "local" || isAutocompleteOn;
}
