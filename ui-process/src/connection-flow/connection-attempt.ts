import type { Store } from "@reduxjs/toolkit";
import { convertErrorTypeToFailureReason } from "#shared/analytics/connection-properties.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate, ConnectionFailure } from "#shared/connecting/connection-delegate.ts";
import { LOG_SEVERITY_MARKS } from "#shared/connecting/connection-logger.ts";
import { HOST_CHAIN_DELAY_MS, STEP_DELAY_MS } from "#shared/connecting/constants.ts";
import { updateHostKeyloomContext } from "#shared/connecting/keyloom-contexts.ts";
import { getNecessaryConnectionStep } from "#shared/connecting/necessary-step.ts";
import { ConnectionAborted } from "#shared/errors.ts";
import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import type { KeyloomConnectionContext } from "#shared/records/keyloom-context.ts";
import { getAllowedConfigName, requiresAddress } from "#shared/records/protocols.ts";
import { sameVault } from "#shared/records/vault.ts";
import { hostByIdSelector, sshKnownHostsSelector } from "#shared/state/entity-selectors.ts";
import {
  canEditVaultDataSelector,
  defaultTeamKeySelector,
  isVaultOpenSelector,
} from "#shared/state/vaults.ts";
import { insidePersonalVault } from "#shared/vaults/vault-record.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import { ViewState } from "../base/events/view-state.ts";
import { doAnswersHold } from "./answers-hold.ts";
import {
  continueFlow,
  type FlowRecord,
  failFlow,
  finishFlow,
  finishHop,
  initialFlow,
  isKeyloomFlow,
  showBlockingConnection,
  showQuestion,
  startHop,
} from "./flow-steps.ts";
import { initConnectionSteps } from "./flow-steps-state.ts";
import { findMovedHosts, rememberLoginPlaces } from "./login-places.ts";
import { PendingSaves } from "./pending-saves.ts";
import { prepareAttempt } from "./prepare-attempt.ts";
import type { NewQuestion, Question } from "./questions.tsx";
import { type HostKeyQuestion, isKeyRecorded, settleHostKey } from "./settle-host-key.ts";
import { takeAnswers } from "./take-answers.ts";

/** Opens what the connection is for. The session must end when its connection is aborted. */
type Connector = (connection: Connection) => unknown;

export interface SetConnectionOptions {
  /** With false, the owner of the attempt is not notified of the change. */
  shouldNotifyUpdate?: boolean;
}

export interface StartOverOptions {
  /** The host to connect to from now on; by default the stored one, as it is now. */
  updatedHost?: HostFields;
  /** Keeps the user's choice of passkeys. */
  shouldPreserveKeyloomContext?: boolean;
  /** The abandoned attempt is not reported as a failure. */
  skipConnectionFailed?: boolean;
}

interface AttemptState {
  /** The connection that the user asked for, with the answers given so far; each hop has its own. */
  connection: Connection;
  flow: FlowRecord;
  logs: readonly string[];
  /** The hops that have been announced; the last one is being connected. */
  hops: readonly Connection[];
  isShowLogs: boolean;
  /** When the open question, or the failure, came up in an attempt that the user had not asked for. */
  surprisedAt?: number;
}

export interface AttemptInit {
  connection: Connection;
  /** Whether the user has just begun it in this window; by default they have. */
  isExpected?: boolean;
  connector: Connector;
  store: Pick<Store<UiState>, "getState" | "dispatch" | "subscribe">;
  /** The connector asks for missing fields itself. */
  disableLocalSteps?: boolean;
  /** Replaces `prepareAttempt`, for a connection that needs more, such as shell integration. */
  prepare?: typeof prepareAttempt;
  onQuestion?: (question: Question, connection: Connection) => void;
  onConnectionUpdate?: (connection: Connection, former: Connection) => void;
  /** The connector was not called, or has failed at once. */
  onRejected?: (failure: Error) => void;
  /** The session was open, and has failed. */
  onLost?: (message: string) => void;
}

/** Makes one connection: asks the user what it needs, and holds what a view shows of that, wherever it is shown. */
export class ConnectionAttempt {
  readonly saves = new PendingSaves();
  readonly #init: AttemptInit;
  /** The connection without the answers that the user has given since it was last established. */
  #unanswered: Connection;
  /** The saved host to which those answers belong. */
  #savedHost: Host;
  /** The connection as it was dialled: a password that is typed later could look like one that the vault holds. */
  #dialled: Connection;
  readonly state: ViewState<AttemptState>;
  /** Counts the attempts, so that pending work of an earlier one is ignored. */
  #round = 0;
  #lastTurn: Promise<void> = Promise.resolve();
  #answeredAt = 0;
  /** The user has begun this attempt, or has answered in it. */
  #isExpected: boolean;
  /** The log has come up by itself, and makes way for the next question. */
  #isLogUnasked = false;
  /** The host as it was before the user gave the credentials that the server has yet to judge. */
  #hostBeforeAnswers: Host | undefined;

  constructor(init: AttemptInit) {
    this.#init = init;
    const { connection, isExpected = true } = init;
    this.#unanswered = connection;
    this.#dialled = connection;
    this.#savedHost = connection.host;
    this.#isExpected = isExpected;
    this.state = new ViewState({ connection, flow: initialFlow, logs: [], hops: [], isShowLogs: false });
  }

  /** The hop that asks now; without a chain, the connection itself. */
  get activeConnection(): Connection {
    return this.state.get().hops.at(-1) ?? this.state.get().connection;
  }

  readonly toggleLogs = (): void => {
    this.#isLogUnasked = false;
    this.state.change({ isShowLogs: !this.state.get().isShowLogs });
  };

  /** Takes over what a page has filled in. */
  readonly setConnection = (
    given: Connection,
    { shouldNotifyUpdate = true }: SetConnectionOptions = {},
  ): void => {
    const { connection: former, hops } = this.state.get();
    const connection = takeAnswers(former, given, hops.length);
    this.state.change({ connection });
    if (shouldNotifyUpdate) this.#init.onConnectionUpdate?.(connection, former);
  };

  /** Asks for what is missing, or hands the connection to the connector. */
  readonly connect = async (
    given = this.state.get().connection,
    { shouldPreserveKeyloomContext = false } = {},
  ): Promise<void> => {
    const { store, connector, disableLocalSteps, prepare = prepareAttempt } = this.#init;
    const prepared = prepare(store.getState(), given, { shouldPreserveKeyloomContext });
    const missing = getNecessaryConnectionStep(prepared, { disableLocalSteps });
    const movedHosts = findMovedHosts(prepared);
    if (missing || movedHosts.length > 0) {
      this.state.change({ connection: prepared });
      if (missing) return this.#ask({ name: missing, data: {} });
      // Whoever has opened or reconnected the terminal types for the shell by now.
      this.#isExpected = false;
      return this.#ask({ name: "movedHosts", data: { movedHosts } });
    }
    const connection = prepared.clone({
      abortController: new AbortController(),
      delegate: this.#createDelegate(),
    });
    this.#dialled = connection;
    this.state.change({ connection });
    if (this.state.get().flow.question) this.#continue();
    const round = this.#round;
    try {
      this.#checkAccess(connection);
      this.#checkJumpHosts(connection);
      await connector(connection);
    } catch (error) {
      if (round !== this.#round || error instanceof ConnectionAborted) return;
      const failure = failureOf(error);
      this.#fail(failure.message);
      this.#init.onRejected?.(failure);
    }
  };

  /**
   * Refuses a jump host of another shared vault. Somebody who has lost every right to this host could still change that
   * one, and have the connection led through a machine of their own.
   */
  #checkJumpHosts({ protocol, host }: Connection): void {
    if (getAllowedConfigName(protocol) !== "ssh_config" || insidePersonalVault(host)) return;
    const state = this.#init.store.getState();
    const stranger = withConnectionPath(host, state.entities.hosts).connectionPath.find(
      (hop) => !insidePersonalVault(hop) && !sameVault(hop, host, defaultTeamKeySelector(state)),
    );
    if (stranger)
      throw new Error(`The jump host "${stranger.displayLabel}" lies in another vault than this host`);
  }

  /** A terminal or a file panel remembers its host, whose vault may have been closed to the user meanwhile. */
  #checkAccess({ protocol, host }: Connection): void {
    const state = this.#init.store.getState();
    if (!requiresAddress(protocol) || hostByIdSelector(state, host.local_id)) return;
    if (!isVaultOpenSelector(state, host))
      throw new Error("You no longer have access to the vault of this host");
  }

  /** The session is open, so the user's answers were right: the next attempt uses them, too. */
  readonly succeed = (): void => {
    rememberLoginPlaces(this.#dialled);
    this.#unanswered = this.state.get().connection;
    this.state.change({ flow: finishFlow(this.state.get().flow) });
  };

  /** Abandons the attempt, with all its questions and answers, and begins the next one. */
  readonly startOver = (options: StartOverOptions = {}): Promise<void> => {
    const { updatedHost, shouldPreserveKeyloomContext, skipConnectionFailed } = options;
    const { connection: former } = this.state.get();
    const { analyticsHelper, perHostKeyloomContexts } = former;
    if (!skipConnectionFailed) analyticsHelper?.connectionFailed({ failureReason: "Canceled" });
    this.abandon();
    const host = this.#findHost(updatedHost);
    if (host) {
      this.#savedHost = host;
      this.#unanswered = this.#unanswered.clone({ host });
    }
    const connection = this.#unanswered.clone({ perHostKeyloomContexts });
    this.state.change({ connection });
    // The title and the colours are those of the host.
    if (host) this.#init.onConnectionUpdate?.(connection, former);
    analyticsHelper?.connectionInitiated({ connectionOrigin: "Connection Flow" });
    return this.connect(connection, { shouldPreserveKeyloomContext });
  };

  /** Connects again after the session has ended, with the answers that have opened it while they hold. */
  readonly reconnect = ({ isExpected = true } = {}): Promise<void> => {
    const { connection: former } = this.state.get();
    this.abandon();
    this.#isExpected = isExpected;
    const saved = this.#findHost();
    const { host: answered, protocol } = this.#unanswered;
    const teamKey = defaultTeamKeySelector(this.#init.store.getState());
    // In another vault, the host is taken as it is there, since the next session is recorded for that vault.
    const areAnswersKept =
      saved &&
      sameVault(saved, answered, teamKey) &&
      doAnswersHold(saved, this.#savedHost, answered, protocol);
    if (saved && !areAnswersKept) {
      this.#savedHost = saved;
      this.#unanswered = this.#unanswered.clone({ host: saved });
      this.#init.onConnectionUpdate?.(this.#unanswered, former);
    }
    return this.connect(this.#unanswered);
  };

  /** A host to connect to, with the way there as it is saved now. */
  #findHost(given?: HostFields): Host | undefined {
    const state = this.#init.store.getState();
    const host = given ?? hostByIdSelector(state, this.state.get().connection.host.local_id);
    return host && withConnectionPath(new Host(host), state.entities.hosts);
  }

  /** Ends the attempt or its session. Whatever that still asks or reports is ignored. */
  readonly abandon = (): void => {
    const { connection } = this.state.get();
    this.#round++;
    this.#answeredAt = 0;
    this.#isExpected = true;
    this.#hostBeforeAnswers = undefined;
    connection.abort();
    this.saves.drop();
    this.#init.store.dispatch(initConnectionSteps(connection.id));
    this.state.change({ flow: initialFlow, logs: [], hops: [], isShowLogs: false });
  };

  /** Changes what is known of the passkeys for the host that is being connected. */
  readonly updateKeyloomContext = (changes: Partial<KeyloomConnectionContext>): void => {
    const { connection } = this.state.get();
    const contexts = updateHostKeyloomContext(
      connection.perHostKeyloomContexts,
      this.activeConnection.host,
      changes,
    );
    this.state.change({ connection: connection.clone({ perHostKeyloomContexts: contexts }) });
  };

  /** What the connecting code of this attempt calls. Once the attempt has been abandoned, nothing is taken from it. */
  #createDelegate(): ConnectionDelegate {
    const round = this.#round;
    const isCurrent = () => round === this.#round;
    const inTurn = (work: () => void | Promise<void>) => this.#inTurn(round, work);
    /** Whose server judges the answers now; the pages follow a little later. */
    let judge = this.state.get().connection;
    const ask = (question: NewQuestion) => inTurn(() => this.#ask(question));
    /** Resumes the connecting code with the user's answer, once. */
    const once = <Answer extends unknown[]>(resume: (...answer: Answer) => void, isShownAsActive = true) => {
      let isAnswered = false;
      return (...answer: Answer): void => {
        if (isAnswered) return;
        isAnswered = true;
        if (isCurrent()) this.#continue(isShownAsActive);
        resume(...answer);
      };
    };
    const reportFailure = (failure: ConnectionFailure) => {
      if (isCurrent() && !this.state.get().flow.isConnected) this.#reportFailure(failure);
    };
    return {
      askUserNecessaryFields: () =>
        new Promise((resolve) => ask({ name: "identity", data: { onContinueConnection: once(resolve) } })),
      hostVerifier: (config, checkResult, fingerprint, pubKey, keyType, callback) =>
        inTurn(() => {
          const question = { config, checkResult, fingerprint, pubKey, keyType, callback };
          const { dispatch, getState } = this.#init.store;
          const connection = this.activeConnection;
          const canEditHost = canEditVaultDataSelector(getState(), connection.host);
          const knownHosts = sshKnownHostsSelector(getState());
          const settled = settleHostKey(question, { connection, knownHosts, canEditHost, dispatch });
          // The reason is already in the log.
          if (settled === "refused") this.#fail();
          else if (!settled) {
            const asked = { ...question, callback: once(callback) };
            this.#ask({ name: "fingerprint", data: asked });
            this.#acceptOnceRecorded(asked, connection.host);
          }
        }),
      requestAuthMethod: (methods, answer, refusal) =>
        ask({ name: "authInteractive", data: { methods, onContinue: once(answer) }, refusal }),
      requestKeyboardInteractive: (
        name,
        instruction,
        interruptibleWithPublickey,
        prompts,
        onContinue,
        _onCancel,
        refusal,
      ) =>
        ask({
          name: "keyboardInteractive",
          data: { name, instruction, interruptibleWithPublickey, prompts, onContinue: once(onContinue) },
          refusal,
        }),
      requestPassphrase: (answer, prompt, refusal) => {
        if (refusal && prompt === undefined && isCurrent()) this.saves.drop("passphrase");
        ask({ name: "requestPassphrase", data: { onHandlePassphrase: once(answer), prompt }, refusal });
      },
      requestPIN: (answer, refusal) =>
        ask({ name: "requestPIN", data: { onHandlePIN: once(answer) }, refusal }),
      requestSecurityKey: (refusal, answer) =>
        ask({ name: "requestSecurityKey", data: { onContinue: once(answer) }, refusal }),
      requestChooseKey: (answer, refusal) =>
        ask({ name: "chooseKey", data: { onSelectKey: once(answer) }, refusal }),
      requestDiscoverableSKKeys: (skKeys, answer) =>
        ask({ name: "discoverableKeys", data: { skKeys, onSelectKey: once(answer) } }),
      requestSKPresence: (isTouchRequired) =>
        ask({ name: "requestSKPresence", data: { isTouchRequired, name: null, isBlocked: false } }),
      updateSKPresence: (name) =>
        inTurn(() => this.state.change({ flow: showBlockingConnection(this.state.get().flow, name) })),
      requestSignature: (publicKey, storage, credentialId, data, options) =>
        new Promise((resolve, reject) => {
          const settle = once((outcome: () => void) => outcome(), !isKeyloomFlow(options));
          ask({
            name: "requestSignature",
            data: {
              ...{ publicKey, storage, credentialId, data, options },
              onResolve: (signature) => settle(() => resolve(signature)),
              onReject: (error) => settle(() => reject(error)),
            },
          });
        }),
      onAnswersJudged: (verdict) => {
        if (!isCurrent()) return;
        this.saves.judge(judge.id, verdict);
        // Otherwise every reconnect and every duplicate would try the refused credentials again.
        const host = this.#hostBeforeAnswers;
        if (verdict === "refused" && host)
          this.state.change({ connection: this.state.get().connection.clone({ host }) });
        this.#hostBeforeAnswers = undefined;
      },
      connectingWithKeyloom: () => ask({ name: "connectingWithKeyloom", data: {} }),
      chooseKeyloomRegularPasskeys: (passkeys, failure) => {
        reportFailure(failure);
        ask({ name: "chooseKeyloomRegularPasskeys", data: { passkeys } });
      },
      chooseKeyloomSecurityPasskeys: (passkeys, error, updatedBiometricPasskeys) => {
        if (error) reportFailure(error);
        ask({ name: "chooseKeyloomSecurityPasskeys", data: { passkeys, error, updatedBiometricPasskeys } });
      },
      connectedWithKeyloomPasskey: (passkey) =>
        this.state.get().connection.analyticsHelper?.setLastUsedPasskey(passkey),
      handleHostChainConnection: (hop) => {
        judge = hop;
        if (this.state.get().connection.host.getHostChainCount() > 0) inTurn(() => this.#moveOn(hop));
      },
      onLogMessage: (line) => {
        if (isCurrent()) this.state.change({ logs: [...this.state.get().logs, line] });
      },
      onUserAwaited: () => {
        if (!isCurrent() || this.state.get().isShowLogs) return;
        this.#isLogUnasked = true;
        this.state.change({ isShowLogs: true, surprisedAt: this.#timeOfSurprise() });
      },
      onError: (failure) => {
        reportFailure(failure);
        if (isCurrent()) this.#fail(failure.message);
      },
      // Whoever needs these callbacks overrides them.
      onDisconnect() {},
      onClosed() {},
      onHostOSDetected() {},
      onSessionLogFinishedWriting() {},
    };
  }

  /** Whoever opens several connections to a new server is asked once whether to record its key. */
  #acceptOnceRecorded(question: HostKeyQuestion, host: Host): void {
    const { store } = this.#init;
    const asked = this.state.get().flow.question?.id;
    const stop = store.subscribe(() => {
      if (this.state.get().flow.question?.id !== asked) return stop();
      if (isKeyRecorded(question, host, sshKnownHostsSelector(store.getState()))) question.callback(true);
    });
  }

  #ask(question: NewQuestion): void {
    const asked = { id: crypto.randomUUID(), ...question };
    if (asksForCredentials(question)) this.#hostBeforeAnswers ??= this.state.get().connection.host;
    this.#init.onQuestion?.(asked, this.state.get().connection);
    const isShowLogs = this.state.get().isShowLogs && !this.#isLogUnasked;
    this.#isLogUnasked = false;
    this.state.change({
      isShowLogs,
      flow: showQuestion(this.state.get().flow, asked),
      surprisedAt: this.#timeOfSurprise(),
    });
  }

  #timeOfSurprise(): number | undefined {
    return this.#isExpected ? undefined : performance.now();
  }

  #continue(isShownAsActive = true): void {
    if (isShownAsActive) this.#answeredAt = performance.now();
    this.#isExpected = true;
    this.state.change({ flow: continueFlow(this.state.get().flow, isShownAsActive) });
  }

  #fail(message?: string): void {
    const { flow, logs } = this.state.get();
    if (flow.isConnected) return void this.#init.onLost?.(message ?? "");
    // An attempt that failed before logging anything should still show its reason.
    const isTold = !message || logs.some((line) => line.includes(message));
    this.state.change({
      flow: failFlow(flow),
      surprisedAt: this.#timeOfSurprise(),
      ...(!isTold && { logs: [...logs, `${LOG_SEVERITY_MARKS.error} ${message}`] }),
    });
  }

  #reportFailure(failure: ConnectionFailure): void {
    const [, server, comment] = /^SSH-[^-]+-(\S+)(?: (.*))?$/.exec(failure.softwareVersion ?? "") ?? [];
    this.state.get().connection.analyticsHelper?.connectionFailed({
      failureReason: convertErrorTypeToFailureReason(failure.errorType),
      errorCode: failure.errorCode,
      sshServer: server,
      sshServerComment: comment,
      numberOfFailedKeyloomKeys: failure.numberOfFailedKeyloomKeys,
    });
  }

  /** A hop that has just connected stays visible for a moment before the next one is shown. */
  async #moveOn(hop: Connection): Promise<void> {
    const round = this.#round;
    if (this.state.get().hops.length > 0) {
      this.state.change({ flow: finishHop(this.state.get().flow) });
      await delay(HOST_CHAIN_DELAY_MS);
      if (round !== this.#round) return;
    }
    this.state.change({ hops: [...this.state.get().hops, hop], flow: startHop(this.state.get().flow) });
  }

  /** Takes questions one after the other. An answer stays visible for a moment before the next page replaces it. */
  #inTurn(round: number, work: () => void | Promise<void>): void {
    this.#lastTurn = this.#lastTurn
      .then(async () => {
        await delay(this.#answeredAt + STEP_DELAY_MS - performance.now());
        const { isConnected, isConnectionError } = this.state.get().flow;
        if (round === this.#round && !isConnected && !isConnectionError) await work();
      })
      .catch((error) => logger.exception("A question of a connection could not be shown", error));
  }
}

/** The server judges the answers to these, whatever else is asked in between. */
const asksForCredentials = ({ name }: NewQuestion): boolean =>
  name === "authInteractive" || name === "keyboardInteractive" || name === "chooseKey";

const delay = async (ms: number): Promise<void> => {
  if (ms > 0) await new Promise((resolve) => setTimeout(resolve, ms));
};
