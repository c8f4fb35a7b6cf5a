import { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import {
  DetachableConnectionDelegate,
  HostChainHopDelegate,
} from "#shared/connecting/connection-delegates.ts";
import type { PortForwardingHandle, ServiceProvider } from "#shared/connecting/service-provider.ts";
import type { Host } from "#shared/records/host.ts";

/** Reaches a host through others: each of them forwards a port to the next one. */
export class HostChainConnector {
  #provider: Pick<ServiceProvider, "portForwarding">;

  constructor(provider: Pick<ServiceProvider, "portForwarding">) {
    this.#provider = provider;
  }

  /**
   * Returns the connection to dial: the given one or, behind a chain, one that dials the end of the last forward. A
   * hop that fails has already reported that through the connection's delegate.
   */
  async connect(connection: Connection): Promise<Connection> {
    const { host, protocol, delegate } = connection;
    if (protocol === "mosh") return connection;
    const hops = host.connectionPath.slice(0, -1);
    if (hops.length === 0) {
      const isChained = (host.getMergedSshConfig().host_chain?.hosts_chain ?? []).length > 0;
      // Never dial directly: that could reach a different host, or log in from an address that should not be used.
      if (isChained && host.connectionPath.length === 0)
        throw new Error("The hosts on the way to this one are not known");
      delegate.handleHostChainConnection(connection);
      return connection;
    }

    const shared = new DetachableConnectionDelegate(delegate);
    const { sshKnownHosts, abortController, featureSet, keepaliveInterval, perHostKeyloomContexts } =
      connection;
    const [first, ...others] = [...hops, host].map(withoutWay);
    let current = new Connection({
      protocol: "ssh",
      host: first,
      delegate: shared,
      sshKnownHosts,
      abortController,
      featureSet,
      keepaliveInterval,
      perHostKeyloomContexts,
      // Skip detecting the hop's system, which would be mistaken for that of the target host.
      quick: true,
    });
    let forward: PortForwardingHandle | undefined;
    try {
      for (const hop of others) {
        forward = await this.#forwardTo(hop, current, shared);
        const next = {
          host: hop,
          chainedHostOverrides: { address: forward.getBindAddress(), port: forward.getBindPort() },
          delegate: new HostChainHopDelegate(shared, hop, forward),
        };
        // The last one is the connection that was asked for, under its own id.
        const isTarget = hop === others.at(-1);
        current = isTarget ? connection.clone(next) : current.clone({ ...next, id: crypto.randomUUID() });
      }
    } catch (error) {
      // Each hop ends with the last forward through it.
      forward?.close();
      throw error;
    }
    delegate.handleHostChainConnection(current);
    return current;
  }

  #forwardTo(host: Host, hop: Connection, shared: ConnectionDelegate): Promise<PortForwardingHandle> {
    const { proxy, port } = host.getMergedSshConfig();
    const target = proxy
      ? { host: proxy.hostname, hostPort: proxy.port }
      : { host: host.address, hostPort: port };
    const title = host.label || host.address;
    // Otherwise the next login could only report that its connection was lost.
    const onUnreachable = (reason: string) => {
      const message = `${target.host}:${target.hostPort} can not be reached through ${hop.displayLabel}: ${reason}`;
      shared.onError({ message, title, errorType: 1 });
    };
    return new Promise((resolve, reject) => {
      const callbacks = { onStarted: resolve, onStopped() {}, onUnreachable };
      this.#provider
        .portForwarding(hop, { type: "local", port: 0, isWay: true, ...target }, callbacks)
        .then(() => reject(new Error(`The way through ${hop.displayLabel} has ended`)), reject);
    });
  }
}

/** A hop is dialled through the previous one, whatever route it has on its own. */
function withoutWay(host: Host): Host {
  return host.clone({ connectionPath: [host.clone({ connectionPath: [] })] });
}
