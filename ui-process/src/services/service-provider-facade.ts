/*
 * Wraps another service provider and passes calls on with a connection whose jump hosts are filled
 * in. Calls that take a connection go through one preparation step, which returns the same
 * connection if its path is known and a clone otherwise. Closing goes straight through, as it
 * concerns no single connection.
 */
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
import { withConnectionPath } from "#shared/records/connection-path.ts";
import type { HostFields } from "#shared/records/host.ts";

/** Resolves every connection's host chain, because a window's records only hold references to the jump hosts. */
export class ServiceProviderFacade implements ServiceProvider {
  #serviceProvider: ServiceProvider;
  /**
   * A function and not a list, so that a connection is resolved against the hosts as they are when
   * the call is made.
   */
  #getHosts: () => readonly HostFields[];

  constructor(serviceProvider: ServiceProvider, getHosts: () => readonly HostFields[]) {
    this.#serviceProvider = serviceProvider;
    this.#getHosts = getHosts;
  }

  exec(connection: Connection, command: string): Promise<ExecResult> {
    return this.#serviceProvider.exec(this.#prepare(connection), command);
  }

  shell(connection: Connection, options: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    return this.#serviceProvider.shell(this.#prepare(connection), options, callbacks);
  }

  portForwarding(
    connection: Connection,
    rule: PortForwarding,
    callbacks: PortForwardingCallbacks,
  ): Promise<void> {
    return this.#serviceProvider.portForwarding(this.#prepare(connection), rule, callbacks);
  }

  fs(connection: Connection, callbacks: FileSystemCallbacks): Promise<void> {
    return this.#serviceProvider.fs(this.#prepare(connection), callbacks);
  }

  closeAllServices(): void {
    this.#serviceProvider.closeAllServices();
  }

  #prepare(connection: Connection): Connection {
    // A path that is known already holds what the user has typed for its hosts.
    if (connection.host.connectionPath.length > 0) return connection;
    // The caller's connection does not receive the path, so a later call with it looks the hosts
    // up again.
    return connection.clone({ host: withConnectionPath(connection.host, this.#getHosts()) });
  }
}
