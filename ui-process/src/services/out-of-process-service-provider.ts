import type { Connection } from "#shared/connecting/connection.ts";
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
import type { Link } from "#shared/link/link.ts";
import {
  OutOfProcessServiceClient,
  type SessionLogDecisions,
} from "#shared/service-protocol/service-client.ts";

interface Borrowed {
  provider: OutOfProcessServiceClient;
  /** Releases the service host, which exits with its last client. */
  disconnect: () => void;
}

/** Borrows a service host for each session, and releases it once the session is completely over. */
export class OutOfProcessServiceProvider implements ServiceProvider {
  #borrow: () => Promise<Link>;
  #decisions: SessionLogDecisions;
  /** The hosts that run shells, by connection id. */
  #providers = new Map<string, Borrowed>();

  constructor(borrow: () => Promise<Link>, decisions: SessionLogDecisions) {
    this.#borrow = borrow;
    this.#decisions = decisions;
  }

  async shell(connection: Connection, options: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    await this.#run(connection, async (borrowed) => {
      this.#providers.set(connection.id, borrowed);
      await borrowed.provider.shell(connection, options, callbacks);
      // A session that was started again has another host by now.
      if (this.#providers.get(connection.id) === borrowed) this.#providers.delete(connection.id);
    });
  }

  /** Beside a shell, the command runs in the same host and uses its login. */
  async exec(connection: Connection, command: string): Promise<ExecResult> {
    const running = this.#providers.get(connection.id);
    if (running) return running.provider.exec(connection, command);
    const { provider, disconnect } = await this.#borrowHost();
    try {
      return await provider.exec(connection, command);
    } finally {
      disconnect();
    }
  }

  async portForwarding(
    connection: Connection,
    rule: PortForwarding,
    callbacks: PortForwardingCallbacks,
  ): Promise<void> {
    await this.#run(connection, ({ provider }) => provider.portForwarding(connection, rule, callbacks));
  }

  async fs({ delegate, displayLabel }: Connection, _callbacks: FileSystemCallbacks): Promise<void> {
    delegate.onError({
      message: "file system has not been implemented for IPC yet",
      title: displayLabel,
    });
  }

  closeAllServices(): never {
    throw new Error("not implemented for out of process connections");
  }

  async #run(
    { delegate, displayLabel }: Connection,
    work: (borrowed: Borrowed) => Promise<void>,
  ): Promise<void> {
    let borrowed: Borrowed;
    try {
      borrowed = await this.#borrowHost();
    } catch (error) {
      delegate.onError({ message: failureOf(error).message, title: displayLabel });
      return;
    }
    await work(borrowed).finally(borrowed.disconnect);
  }

  async #borrowHost(): Promise<Borrowed> {
    const link = await this.#borrow();
    return {
      provider: new OutOfProcessServiceClient(link, this.#decisions),
      disconnect: () => link.close(),
    };
  }
}
