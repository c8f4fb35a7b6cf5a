import { setTimeout as delay } from "node:timers/promises";
import type { Sftp } from "#native/libvellmar/sftp.ts";
import { Connection, type TransferableConnection } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import { delegateOperations } from "#shared/connecting/connection-delegates.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import type { PortForwardingHandle, Shell, ShellCallbacks } from "#shared/connecting/service-provider.ts";
import { ConnectionAborted } from "#shared/errors.ts";
import type { Link } from "#shared/link/link.ts";
import { CallbackRegistry } from "#shared/service-protocol/callback-registry.ts";
import {
  ABORT_EVENT,
  type ClientMessage,
  type ClientPayloads,
  delegateMessages,
  type HostPayloads,
  MESSAGE_EVENT,
} from "#shared/service-protocol/messages.ts";
import { reviveRecords } from "#shared/service-protocol/revive-records.ts";
import { FilesServer } from "./files/files-server.ts";
import { listLocalFolder } from "./list-local-folder.ts";
import { listSerialPorts } from "./list-serial-ports.ts";
import { PacedOutput } from "./paced-output.ts";
import type { ServiceProcessProvider } from "./service-process-provider.ts";

/** Whatever has not ended by then ends with the process. */
const END_LIMIT_MS = 10_000;

const withinEndLimit = (work: Promise<unknown>) =>
  Promise.race([work, delay(END_LIMIT_MS, undefined, { ref: false })]);

type Answer = (...args: unknown[]) => void;

/** Serves one client: runs its requests, and forwards the reports and questions of its sessions. */
export class ServiceProcessServer {
  #link: Link;
  #provider: ServiceProcessProvider;
  #connections = new Map<string, Connection>();
  /** Connections whose abort arrived before their request. */
  #pendingAborts = new Set<string>();
  #shells = new CallbackRegistry<Shell>();
  #outputs = new CallbackRegistry<PacedOutput>();
  #portForwardings = new CallbackRegistry<PortForwardingHandle>();
  #fileSystems = new CallbackRegistry<Sftp>();
  #files: FilesServer;
  #callbacks = new CallbackRegistry<Answer>();
  #running = new Set<Promise<void>>();

  constructor(link: Link, provider: ServiceProcessProvider, onUploading: () => void) {
    this.#link = link;
    this.#provider = provider;
    this.#files = new FilesServer(link, onUploading);
  }

  /** Resolves when the client has gone and all its requests have ended. */
  async listen(): Promise<void> {
    this.#link.on<ClientMessage>(MESSAGE_EVENT, (message) => this.#dispatch(message));
    this.#link.on<unknown>(ABORT_EVENT, (id) => this.#abort(id));
    await this.#link.closed;
    for (const output of this.#outputs.takeAll()) output.abandon();
    // Copies need their connections to finish, or to remove what they have partly written.
    await this.#files.close();
    for (const connection of this.#connections.values()) connection.abort();
    await withinEndLimit(Promise.all(this.#running));
  }

  #send<Type extends keyof HostPayloads>(type: Type, payload: HostPayloads[Type]): void {
    this.#link.emit(MESSAGE_EVENT, { type, payload });
  }

  #dispatch({ type, payload }: ClientMessage): void {
    if (Object.hasOwn(this.#handlers, type)) (this.#handlers[type] as (payload: unknown) => unknown)(payload);
  }

  #handlers: { [Type in keyof ClientPayloads]: (payload: ClientPayloads[Type]) => unknown } = {
    exec: (request) => this.#exec(request),
    shell: (request) => this.#shell(request),
    sessionLogReady: (decision) => this.#decideSessionLog(decision),
    "shell.getType": ({ shellId, promiseId }) =>
      this.#answer(promiseId, () => this.#shells.get(shellId)?.getType() ?? null),
    "shell.setupShellIntegration": ({ shellId, promiseId }) =>
      this.#answer(promiseId, () => this.#shells.get(shellId)?.setupShellIntegration() ?? false),
    "shell.sendData": ({ shellId, data }) => this.#shells.get(shellId)?.sendData(data),
    "shell.sendBinary": ({ shellId, data }) => this.#shells.get(shellId)?.sendBinary(data),
    "shell.sendSize": ({ shellId, columns, rows }) => this.#shells.get(shellId)?.sendSize(columns, rows),
    "shell.close": ({ shellId }) => this.#shells.get(shellId)?.close(),
    "shell.received": ({ shellId, size }) => this.#outputs.get(shellId)?.confirm(size),
    portForwarding: (request) => this.#portForwarding(request),
    "portForwarding.close": ({ portForwardingId }) => this.#portForwardings.get(portForwardingId)?.close(),
    fs: (request) => this.#fs(request),
    "fs.end": ({ fsId }) => this.#fileSystems.get(fsId)?.end(),
    "folder.list": ({ path, promiseId }) => this.#answer(promiseId, () => listLocalFolder(path)),
    "serial.list": ({ promiseId }) => this.#answer(promiseId, listSerialPorts),
    "callback.call": ({ callbackId, args }) => this.#callbacks.take(callbackId)?.(...args.map(reviveRecords)),
    closeAllServices: () => this.#provider.closeAllServices(),
  };

  #abort(id: unknown): void {
    if (typeof id !== "string") return;
    const connection = this.#connections.get(id);
    if (connection) connection.abort();
    else this.#pendingAborts.add(id);
  }

  #exec({ execId, connectionId, connection, command }: ClientPayloads["exec"]): void {
    this.#run(connectionId, connection, async (connection) => {
      try {
        this.#send("exec.resolve", { execId, result: await this.#provider.exec(connection, command) });
      } catch (error) {
        this.#send("exec.reject", { execId, error });
      }
    });
  }

  #shell({ shellId, connectionId, connection, options }: ClientPayloads["shell"]): void {
    const output = new PacedOutput((data) => this.#send("shell.onOutput", { shellId, data }));
    this.#outputs.set(shellId, output);
    const callbacks: ShellCallbacks = {
      onReady: (shell, info) => {
        this.#shells.set(shellId, shell);
        this.#send("shell.onReady", { shellId, info });
      },
      onShellIntegrationStatus: (status) => {
        output.flush();
        this.#send("shell.onShellIntegrationStatus", { shellId, status });
      },
      onOutput: (text) => output.write(text),
      onExit: (status) => {
        output.flush();
        this.#send("shell.onExit", { shellId, status });
      },
      onFinished: () => {
        output.flush();
        this.#send("shell.onFinished", { shellId });
      },
    };
    this.#run(connectionId, connection, async (connection) => {
      try {
        await this.#provider.shell(connection, options, callbacks);
      } finally {
        output.abandon();
        this.#outputs.delete(shellId);
        this.#shells.delete(shellId);
      }
    });
  }

  #decideSessionLog({ connectionId, action }: ClientPayloads["sessionLogReady"]): void {
    const connection = this.#connections.get(connectionId);
    if (!connection) return;
    if (action === "keep") this.#provider.keepSessionLog(connection);
    else void this.#provider.discardSessionLog(connection, { isErased: action === "erase" });
  }

  #portForwarding(request: ClientPayloads["portForwarding"]): void {
    const { portForwardingId, connectionId, connection, options } = request;
    this.#run(connectionId, connection, async (connection) => {
      try {
        await this.#provider.portForwarding(connection, options, {
          onStarted: (forwarding) => {
            this.#portForwardings.set(portForwardingId, forwarding);
            this.#send("portForwarding.onStarted", {
              portForwardingId,
              bindAddress: forwarding.getBindAddress(),
              bindPort: forwarding.getBindPort(),
            });
          },
          onStopped: () => this.#send("portForwarding.onStopped", { portForwardingId }),
          onForbidden: (target) => this.#send("portForwarding.onForbidden", { portForwardingId, target }),
        });
      } finally {
        this.#portForwardings.delete(portForwardingId);
      }
    });
  }

  #fs({ fsId, connectionId, connection }: ClientPayloads["fs"]): void {
    this.#run(connectionId, connection, async (connection) => {
      try {
        await this.#provider.fs(connection, {
          onReady: (files) => {
            this.#fileSystems.set(fsId, files);
            this.#files.addChannel(files);
            this.#send("fs.onReady", { fsId, channelId: files.id });
          },
          onFinished: () => this.#send("fs.onFinished", { fsId }),
        });
      } finally {
        this.#fileSystems.delete(fsId);
      }
    });
  }

  #answer(promiseId: string, work: () => unknown): void {
    void Promise.try(work).then(
      (value) => this.#send("promise.resolve", { promiseId, value }),
      (error) => this.#send("promise.reject", { promiseId, error }),
    );
  }

  /** Builds the connection for a request, and tells the client when that connection is completely over. */
  #run(
    connectionId: string,
    fields: TransferableConnection,
    work: (connection: Connection) => Promise<void>,
  ): void {
    const callbackIds: string[] = [];
    const abortController = new AbortController();
    const { signal } = abortController;
    const delegate = this.#makeCallbacks(connectionId, callbackIds, signal);
    const forgetAbort = onAbortSignal(signal, () => this.#link.emit(ABORT_EVENT, connectionId));
    const start = () => {
      const connection = new Connection({ ...fields, delegate, abortController });
      this.#connections.set(connectionId, connection);
      if (this.#pendingAborts.delete(connectionId)) connection.abort();
      return work(connection);
    };
    const done = Promise.try(start)
      .catch(({ message }: Error) => {
        delegate.onError({ message, title: this.#connections.get(connectionId)?.displayLabel ?? "" });
      })
      .finally(() => {
        forgetAbort();
        for (const id of callbackIds) this.#callbacks.delete(id);
        this.#connections.delete(connectionId);
        this.#running.delete(done);
        this.#send("connection.done", { connectionId });
      });
    this.#running.add(done);
  }

  /** A delegate that forwards all calls to the client's delegate. */
  #makeCallbacks(connectionId: string, callbackIds: string[], signal: AbortSignal): ConnectionDelegate {
    const register = (answer: Answer): string => {
      const id = this.#callbacks.add(answer);
      callbackIds.push(id);
      return id;
    };
    const send = (operation: keyof ConnectionDelegate, args: unknown[], replies: Answer[]) => {
      const { values, answers = [], options = [], isSpread } = delegateMessages[operation];
      const payload = {
        connectionId,
        ...(isSpread ? (args[0] as object) : undefined),
        ...Object.fromEntries(values.map((name, index) => [name, args[index]])),
        ...Object.fromEntries(answers.map((name, index) => [name, register(replies[index]!)])),
        ...Object.fromEntries(
          options.map((name, index) => [name, args[values.length + answers.length + index]]),
        ),
      };
      this.#link.emit(MESSAGE_EVENT, { type: `callback.${operation}`, payload });
    };
    const callbacks = delegateOperations.map((operation) => {
      const { values, isAwaited } = delegateMessages[operation];
      const call = (...args: unknown[]) => {
        if (!isAwaited) return send(operation, args, args.slice(values.length) as Answer[]);
        return new Promise((resolve, reject) => {
          send(operation, args, [resolve, reject]);
          // A client that has gone answers nothing.
          onAbortSignal(signal, () => reject(new ConnectionAborted()));
        });
      };
      return [operation, call] as const;
    });
    const delegate = Object.fromEntries(callbacks) as unknown as ConnectionDelegate;
    return {
      ...delegate,
      handleHostChainConnection: (connection) =>
        delegate.handleHostChainConnection(connection.toTransferableObject() as unknown as Connection),
    };
  }
}
