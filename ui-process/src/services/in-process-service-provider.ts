import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import { inertDelegate } from "#shared/connecting/connection-delegates.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import type {
  ExecResult,
  FileSystemCallbacks,
  PortForwarding,
  PortForwardingCallbacks,
  PtyOptions,
  ServiceProvider,
  ShellCallbacks,
} from "#shared/connecting/service-provider.ts";
import { failureOf } from "#shared/failure.ts";
import type { FilesClient } from "#shared/files/files-client.ts";
import type { Link } from "#shared/link/link.ts";
import type { ListedEntry } from "#shared/service-protocol/listed-entry.ts";
import {
  OutOfProcessServiceClient,
  type SessionLogDecisions,
} from "#shared/service-protocol/service-client.ts";

/**
 * Runs sessions in the window's own service host, which lives as long as the window. "In process" says only that no
 * other window shares it: the host is a process of its own.
 */
export class InProcessServiceProvider implements ServiceProvider {
  #borrow: () => Promise<Link>;
  #decisions: SessionLogDecisions;
  #client: Promise<OutOfProcessServiceClient> | undefined;

  /** `borrow` connects to a service host that nobody else uses. */
  constructor(borrow: () => Promise<Link>, decisions: SessionLogDecisions) {
    this.#borrow = borrow;
    this.#decisions = decisions;
  }

  /** Starts the host before its first use. After a logout or a crash, the next use starts another. */
  async start(): Promise<void> {
    await this.#getClient().catch(() => {});
  }

  async exec(connection: Connection, command: string): Promise<ExecResult> {
    const client = await this.#getClient();
    return connection.protocol === "mosh"
      ? execBesideMosh(client, connection, command)
      : client.exec(connection, command);
  }

  shell(connection: Connection, options: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    const { protocol } = connection;
    if (!protocol) throw new Error("Protocol for the connection must be defined");
    if (protocol === "local" || protocol === "stream") {
      throw new Error(`"${protocol}" protocol is not supported by this provider`);
    }
    return this.#run(connection, (client) => client.shell(connection, options, callbacks));
  }

  portForwarding(
    connection: Connection,
    rule: PortForwarding,
    callbacks: PortForwardingCallbacks,
  ): Promise<void> {
    return this.#run(connection, (client) => client.portForwarding(connection, rule, callbacks));
  }

  fs(connection: Connection, callbacks: FileSystemCallbacks): Promise<void> {
    return this.#run(connection, (client) => client.fs(connection, callbacks));
  }

  closeAllServices(): void {
    void this.#client?.then(
      (client) => client.closeAllServices(),
      () => {},
    );
  }

  /** Paths of this machine's serial ports. */
  async listSerialPorts(): Promise<string[]> {
    return (await this.#getClient()).listSerialPorts();
  }

  async listLocalFolder(path: string): Promise<ListedEntry[]> {
    return (await this.#getClient()).listLocalFolder(path);
  }

  async getFiles(): Promise<FilesClient> {
    // This is called as soon as a host has died, and the spare one may have died with it.
    return (await this.#getClient().catch(() => this.#getClient())).files;
  }

  async #run(
    { delegate, displayLabel }: Connection,
    work: (client: OutOfProcessServiceClient) => Promise<void>,
  ): Promise<void> {
    let client: OutOfProcessServiceClient;
    try {
      client = await this.#getClient();
    } catch (error) {
      delegate.onError({ message: failureOf(error).message, title: displayLabel });
      return;
    }
    await work(client);
  }

  #getClient(): Promise<OutOfProcessServiceClient> {
    if (this.#client) return this.#client;
    const client = this.#borrow().then((link) => {
      void link.closed.then(forget);
      return new OutOfProcessServiceClient(link, this.#decisions);
    });
    const forget = () => {
      if (this.#client === client) this.#client = undefined;
    };
    client.catch(forget);
    this.#client = client;
    return client;
  }
}

/**
 * Commands run over the login that started the Mosh server. A Mosh session outlives that login; each command then
 * makes its own, which asks the user nothing and whose end does not end the session.
 */
async function execBesideMosh(
  client: OutOfProcessServiceClient,
  connection: Connection,
  command: string,
): Promise<ExecResult> {
  const abortController = new AbortController();
  const cancel = () => abortController.abort();
  const forgetAbort = onAbortSignal(connection.signal, cancel);
  const delegate: ConnectionDelegate = {
    ...inertDelegate,
    requestAuthMethod: cancel,
    requestChooseKey: cancel,
    requestKeyboardInteractive: cancel,
    requestPassphrase: cancel,
    requestPIN: cancel,
    requestSecurityKey: cancel,
    requestSKPresence: cancel,
  };
  const login = connection.clone({ protocol: "ssh", delegate, abortController, analyticsHelper: null });
  return client.exec(login, command).finally(forgetAbort);
}
