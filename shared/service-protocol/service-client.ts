/*
 * Turns the calls of a ServiceProvider into messages over a link, and the host's messages back
 * into settled promises, callbacks and delegate calls. A request opens a session under a fresh id,
 * registers its callbacks under that id and only then sends its message, so that an answer finds
 * them. The session stays in the map until connection.done arrives or the link closes; both go
 * through #close, which tells the caller if the host has not. Questions to the delegate travel the
 * other way, and its answers return as callback.call.
 */
import { Connection, type ConnectionInit } from "../connecting/connection.ts";
import type { ConnectionDelegate } from "../connecting/connection-delegate.ts";
import { ConnectionError, FORCED_TO_CLOSE_BY_USER } from "../connecting/connection-error.ts";
import { onAbortSignal } from "../connecting/on-abort-signal.ts";
import type {
  ExecResult,
  FileSystemCallbacks,
  PortForwarding,
  PortForwardingCallbacks,
  PortForwardingHandle,
  PtyOptions,
  ServiceProvider,
  Shell,
  ShellCallbacks,
  ShellType,
} from "../connecting/service-provider.ts";
import type { Dispose } from "../dispose.ts";
import { ConnectionAborted } from "../errors.ts";
import { FilesClient } from "../files/files-client.ts";
import type { Link } from "../link/link.ts";
import { CallbackRegistry } from "./callback-registry.ts";
import type { ListedEntry } from "./listed-entry.ts";
import {
  ABORT_EVENT,
  type ClientPayloads,
  type DelegateMessage,
  delegateMessages,
  type HostMessage,
  type HostPayloads,
  MESSAGE_EVENT,
  type SessionLogDecision,
} from "./messages.ts";
import { reviveRecords } from "./revive-records.ts";

/** Tells, for each connection, whether its recording is kept. */
export interface SessionLogDecisions {
  /**
   * Both methods take the connection's own id, not the id of a session.
   */
  wait(connectionId: string): Promise<SessionLogDecision>;
  forget(connectionId: string): void;
}

/** A request that runs in the host; its id names its connection and its shell, command, forward or files. */
interface Session {
  /**
   * Made anew for each request and sent as connectionId too, so the connectionId in a payload is
   * this id and not connection.id.
   */
  id: string;
  connection: Connection;
  /** Resolves when the host has sent its last message about the connection. */
  done: PromiseWithResolvers<void>;
  /** The delegate has been told how the session ended. */
  hasEnded: boolean;
  /** A log is being written, and the delegate has not been told of its end yet. */
  isRecorded: boolean;
  /** Tells the caller that the session is over, unless it already knows. */
  finish: () => void;
  forgetAbort: Dispose;
}

const LOST_HOST = "The process that ran this connection has ended.";

/**
 * Operations that tell the delegate how a session ended. After the first of them, further ones are
 * dropped and #lose adds no report of its own.
 */
const endings: readonly string[] = [
  "onDisconnect",
  "onError",
  "chooseKeyloomRegularPasskeys",
  "chooseKeyloomSecurityPasskeys",
] satisfies (keyof ConnectionDelegate)[];

/** Runs sessions in the service host at the other end of a link. */
export class OutOfProcessServiceClient implements ServiceProvider {
  readonly files: FilesClient;
  #link: Link;
  #decisions: SessionLogDecisions | undefined;
  /**
   * Stays true once set. #open and withPromise look at it, so that a request made after the loss
   * fails instead of waiting for ever.
   */
  #isLost = false;
  #sessions = new Map<string, Session>();
  /**
   * This registry and the next three are keyed by session id. #resolvers gives out ids of its own,
   * for questions that belong to no session's end.
   */
  #execs = new CallbackRegistry<PromiseWithResolvers<ExecResult>>();
  #shells = new CallbackRegistry<ShellCallbacks>();
  #portForwardings = new CallbackRegistry<PortForwardingCallbacks>();
  #fileSystems = new CallbackRegistry<FileSystemCallbacks>();
  #resolvers = new CallbackRegistry<PromiseWithResolvers<unknown>>();

  constructor(link: Link, decisions?: SessionLogDecisions) {
    this.files = new FilesClient(link);
    this.#link = link;
    this.#decisions = decisions;
    link.on<HostMessage>(MESSAGE_EVENT, (message) => this.#receive(message));
    // The host names a session here; an abort for one that is already closed is ignored.
    link.on<string>(ABORT_EVENT, (id) => this.#sessions.get(id)?.connection.abort());
    void link.closed.then(() => this.#lose());
  }

  /**
   * Settled by exec.resolve or exec.reject. If the session closes before either, the function
   * given to #open rejects the promise: with ConnectionAborted if the signal has fired, otherwise
   * with the lost host. After an answer the entry has been taken, so the later close changes
   * nothing.
   */
  exec(connection: Connection, command: string): Promise<ExecResult> {
    const result = Promise.withResolvers<ExecResult>();
    const { id } = this.#open(connection, () => {
      const { aborted } = connection.signal;
      const reason = aborted ? new ConnectionAborted() : new ConnectionError(LOST_HOST, { type: 1 });
      this.#execs.take(id)?.reject(reason);
    });
    this.#execs.set(id, result);
    this.#send("exec", {
      execId: id,
      connectionId: id,
      command,
      connection: connection.toTransferableObject(),
    });
    return result.promise;
  }

  /**
   * The returned promise resolves when the session closes, also when the host is lost. It is not
   * the place to learn of a failure: that goes to the delegate.
   */
  shell(connection: Connection, options: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    // Only a decision made after the start counts: an earlier one was about the last session.
    this.#decisions?.forget(connection.id);
    const session = this.#open(connection, () => this.#shells.take(id)?.onFinished());
    const { id } = session;
    this.#shells.set(id, callbacks);
    this.#send("shell", {
      shellId: id,
      connectionId: id,
      options,
      connection: connection.toTransferableObject(),
    });
    // Not awaited, as it ends by itself: with the session, or with the first decision other than
    // keep.
    if (this.#decisions) void this.#followDecisions(session, this.#decisions);
    return session.done.promise;
  }

  /** A recording that is kept can still be ended before its session. */
  async #followDecisions(session: Session, decisions: SessionLogDecisions): Promise<void> {
    const { id, connection } = session;
    // With keep and then discard, for example, the first round sends keep and waits again, and the
    // second sends discard and ends the loop.
    for (let isOpen = true; isOpen; ) {
      // A decision that never comes would otherwise keep the closed terminal in memory.
      const action = await Promise.race([decisions.wait(connection.id), session.done.promise]);
      // The promise of the session's end gives undefined, so no action means that it won the race.
      // The map is asked too, because the session may have closed just after a decision was made.
      if (!action || !this.#sessions.has(id)) return;
      isOpen = action === "keep";
      // Otherwise the next wait could return the same decision again, and the loop would send it
      // over and over.
      if (isOpen) decisions.forget(connection.id);
      // A later discard or erase leaves this set. Only onSessionLogFinishedWriting clears it, so
      // that #lose can still report the end of the log if the host no longer does.
      session.isRecorded ||= isOpen && connection.sessionLogData !== null;
      this.#send("sessionLogReady", { connectionId: id, action });
    }
  }

  portForwarding(
    connection: Connection,
    rule: PortForwarding,
    callbacks: PortForwardingCallbacks,
  ): Promise<void> {
    // The caller hears onStopped once, from the host's message or from the close, whichever takes
    // the callbacks first.
    const { id, done } = this.#open(connection, () => this.#portForwardings.take(id)?.onStopped());
    this.#portForwardings.set(id, callbacks);
    this.#send("portForwarding", {
      portForwardingId: id,
      connectionId: id,
      options: rule,
      connection: connection.toTransferableObject(),
    });
    return done.promise;
  }

  fs(connection: Connection, callbacks: FileSystemCallbacks): Promise<void> {
    const { id, done } = this.#open(connection, () => this.#fileSystems.take(id)?.onFinished());
    this.#fileSystems.set(id, callbacks);
    this.#send("fs", { fsId: id, connectionId: id, connection: connection.toTransferableObject() });
    return done.promise;
  }

  /**
   * Only asks the host. The sessions here stay open until their connection.done arrives or the
   * link closes.
   */
  closeAllServices(): void {
    this.#send("closeAllServices", undefined);
  }

  /** Paths of this machine's serial ports. */
  listSerialPorts(): Promise<string[]> {
    return this.withPromise((promiseId) => this.#send("serial.list", { promiseId }));
  }

  listLocalFolder(path: string): Promise<ListedEntry[]> {
    return this.withPromise((promiseId) => this.#send("folder.list", { path, promiseId }));
  }

  /** A promise that the host settles by the id that `register` receives. */
  withPromise<Value>(register: (promiseId: string) => void): Promise<Value> {
    const promise = Promise.withResolvers<unknown>();
    const id = this.#resolvers.add(promise);
    // The promise is registered before this sends its id, so an answer cannot come too early.
    register(id);
    // #lose has emptied the registry by now and no answer will come, so a late promise is rejected
    // here.
    if (this.#isLost) this.#resolvers.take(id)?.reject(new ConnectionError(LOST_HOST, { type: 1 }));
    return promise.promise as Promise<Value>;
  }

  /**
   * `finish` runs at most once, from #close, and never before this method has returned. Callers
   * rely on that: their `finish` uses the id that they take from the result.
   */
  #open(connection: Connection, finish: () => void): Session {
    const session: Session = {
      id: crypto.randomUUID(),
      connection,
      done: Promise.withResolvers(),
      hasEnded: false,
      isRecorded: false,
      finish,
      // A placeholder until onAbortSignal has returned the real function.
      forgetAbort: () => {},
    };
    this.#sessions.set(session.id, session);
    // If the signal has already fired, the abort is sent before the request, which then starts aborted.
    session.forgetAbort = onAbortSignal(connection.signal, () => {
      // Only tells the host: the session remains open, so that its last messages still reach the
      // caller and the delegate.
      this.#link.emit(ABORT_EVENT, session.id);
      this.#decisions?.forget(connection.id);
    });
    // Deferred, because the caller has yet to register its callbacks. Run at once, #lose would
    // call `finish` before the caller's `id` is initialised, which throws.
    if (this.#isLost) queueMicrotask(() => this.#lose());
    return session;
  }

  /**
   * A second call for the same id finds no session and does nothing. The session leaves the map
   * first, so code that `finish` sets off already sees it as gone; `done` resolves last, after the
   * caller's final callback.
   */
  #close(id: string): void {
    const session = this.#sessions.get(id);
    this.#sessions.delete(id);
    session?.forgetAbort();
    session?.finish();
    session?.done.resolve();
  }

  /** The host is gone, so its sessions have to be ended from this side. */
  #lose(): void {
    this.#isLost = true;
    // These promises hang on no session, so closing the sessions below would leave them pending.
    for (const promise of this.#resolvers.takeAll()) {
      promise.reject(new ConnectionError(LOST_HOST, { type: 1 }));
    }
    const told = new Set<ConnectionDelegate>();
    // Iterates over a copy, since #close deletes entries and a callback may open a new session.
    // Such a session is not in the copy; #open has queued another #lose for it.
    for (const { id, connection, hasEnded, isRecorded } of [...this.#sessions.values()]) {
      this.#close(id);
      const { delegate, signal, displayLabel } = connection;
      // A command shares the delegate of the shell beside which it ran.
      if (!hasEnded && !told.has(delegate)) {
        told.add(delegate);
        // After an abort the end was asked for, so it is reported as a disconnection and not as an
        // error.
        if (signal.aborted) delegate.onDisconnect(FORCED_TO_CLOSE_BY_USER);
        else delegate.onError({ message: LOST_HOST, title: displayLabel, errorType: 1 });
      }
      // What has reached the disk can be read, so the log is as finished as it will ever be.
      if (isRecorded) delegate.onSessionLogFinishedWriting();
    }
  }

  #send<Type extends keyof ClientPayloads>(type: Type, payload: ClientPayloads[Type]): void {
    this.#link.emit(MESSAGE_EVENT, { type, payload });
  }

  #receive(message: HostMessage): void {
    const { type, payload } = message;
    // What lacks the prefix must be a key of #handlers; another type would throw here.
    if (type.startsWith("callback.")) this.#callDelegate(message as DelegateMessage);
    else (this.#handlers[type as keyof HostPayloads] as (payload: unknown) => unknown)(payload);
  }

  /**
   * Messages that others may follow look their callbacks up with `get`; those that end a request
   * use `take`. So shell.onExit leaves the callbacks in place for shell.onFinished. A message
   * whose callbacks are gone is passed over by the optional calls.
   */
  #handlers: { [Type in keyof HostPayloads]: (payload: HostPayloads[Type]) => unknown } = {
    "exec.resolve": ({ execId, result }) => this.#execs.take(execId)?.resolve(result),
    "exec.reject": ({ execId, error }) => this.#execs.take(execId)?.reject(error),
    "promise.resolve": ({ promiseId, value }) => this.#resolvers.take(promiseId)?.resolve(value),
    "promise.reject": ({ promiseId, error }) => this.#resolvers.take(promiseId)?.reject(error),
    "shell.onReady": ({ shellId, info }) =>
      this.#shells.get(shellId)?.onReady(this.#shellHandle(shellId), info),
    "shell.onShellIntegrationStatus": ({ shellId, status }) =>
      this.#shells.get(shellId)?.onShellIntegrationStatus(status),
    "shell.onOutput": ({ shellId, data }) => this.#takeOutput(shellId, data),
    "shell.onExit": ({ shellId, status }) => this.#shells.get(shellId)?.onExit(status),
    "shell.onFinished": ({ shellId }) => this.#shells.take(shellId)?.onFinished(),
    "portForwarding.onStarted": ({ portForwardingId, ...bound }) =>
      this.#portForwardings
        .get(portForwardingId)
        ?.onStarted(this.#portForwardingHandle(portForwardingId, bound)),
    "portForwarding.onStopped": ({ portForwardingId }) =>
      this.#portForwardings.take(portForwardingId)?.onStopped(),
    "portForwarding.onForbidden": ({ portForwardingId, target }) =>
      this.#portForwardings.get(portForwardingId)?.onForbidden?.(target),
    "fs.onReady": ({ fsId, channelId }) =>
      this.#fileSystems.get(fsId)?.onReady({ id: channelId, end: () => this.#send("fs.end", { fsId }) }),
    "fs.onFinished": ({ fsId }) => this.#fileSystems.take(fsId)?.onFinished(),
    "connection.done": ({ connectionId }) => this.#close(connectionId),
  };

  /**
   * Confirms output when the terminal has consumed it: at once if onOutput returns nothing or the
   * shell is gone, otherwise when its promise settles. A rejection confirms too, or these
   * characters would never be acknowledged. The size counts UTF-16 units, so "😀a" is 3.
   */
  #takeOutput(shellId: string, data: string): void {
    const confirm = () => this.#send("shell.received", { shellId, size: data.length });
    const taken = this.#shells.get(shellId)?.onOutput(data);
    if (taken) taken.then(confirm, confirm);
    else confirm();
  }

  /**
   * Rebuilds the arguments of a delegate method from the delegateMessages table: values first,
   * then reply functions, then options. requestPassphrase has no values, so it is called with its
   * reply, the prompt and the refusal.
   */
  #callDelegate({ type, payload }: DelegateMessage): void {
    const session = this.#sessions.get(payload.connectionId);
    const operation = type.slice("callback.".length) as keyof ConnectionDelegate;
    // Drops calls for closed sessions and any second ending. An onError after onDisconnect is
    // lost, for instance, while onClosed still passes, as it is not among the endings.
    if (!session || (endings.includes(operation) && session.hasEnded)) return;
    session.hasEnded ||= endings.includes(operation);
    // From here on #lose must not report the end of the log again.
    if (operation === "onSessionLogFinishedWriting") session.isRecorded = false;

    const { delegate } = session.connection;
    const { connectionId: _, ...fields } = payload;
    const { values, answers = [], options = [], isAwaited, isSpread } = delegateMessages[operation];
    // A spread operation gets all fields as one object. For the others the table gives the order,
    // and a value absent from the payload becomes undefined, so the arguments after it keep their
    // places.
    const args = isSpread ? [fields] : values.map((name) => reviveRecords(fields[name]));
    if (operation === "handleHostChainConnection") args[0] = rebuildHop(args[0], session.connection);
    // Each reply sends the id that the host chose for it. The inner `args` are the delegate's
    // answer, not the arguments above.
    const replies = answers.map(
      (name) =>
        (...args: unknown[]) =>
          this.#send("callback.call", { callbackId: fields[name] as string, args }),
    );
    const call = delegate[operation].bind(delegate) as (...args: unknown[]) => unknown;
    // Here the first reply takes the result and the second the error. Promise.try makes a
    // synchronous throw reach the second as well, so the host gets an answer either way.
    if (isAwaited) void Promise.try(call, ...args).then(replies[0], replies[1]);
    else call(...args, ...replies, ...options.map((name) => fields[name]));
  }

  /**
   * The handle holds nothing but the id, so it can be made anew for every onReady.
   */
  #shellHandle(shellId: string): Shell {
    return {
      getType: () =>
        this.withPromise<ShellType | null>((promiseId) =>
          this.#send("shell.getType", { shellId, promiseId }),
        ),
      setupShellIntegration: () =>
        this.withPromise<boolean>((promiseId) =>
          this.#send("shell.setupShellIntegration", { shellId, promiseId }),
        ),
      sendData: (data) => this.#send("shell.sendData", { shellId, data }),
      sendBinary: (data) => this.#send("shell.sendBinary", { shellId, data }),
      sendSize: (columns, rows) => this.#send("shell.sendSize", { shellId, columns, rows }),
      close: () => this.#send("shell.close", { shellId }),
    };
  }

  #portForwardingHandle(
    portForwardingId: string,
    { bindAddress, bindPort }: { bindAddress: string; bindPort: number },
  ): PortForwardingHandle {
    return {
      getBindAddress: () => bindAddress,
      getBindPort: () => bindPort,
      // Only a request: the caller learns of the end through onStopped.
      close: () => this.#send("portForwarding.close", { portForwardingId }),
    };
  }
}

/** Rebuilds a hop's connection with the delegate and abort controller of the connection that it leads to. */
function rebuildHop(fields: unknown, { delegate, abortController }: Connection): Connection {
  // These two come after the fields, so they win over anything the message holds under the same
  // names. Aborting through the shared controller concerns the hop and its target together.
  return new Connection({ ...(fields as ConnectionInit), delegate, abortController });
}
