import type { Connection } from "#shared/connecting/connection.ts";
import { extendDelegate } from "#shared/connecting/connection-delegates.ts";
import type { ServiceProvider } from "#shared/connecting/service-provider.ts";
import { ConnectionAborted } from "#shared/errors.ts";
import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";

/** A rule's open port, with the SSH connection behind it. */
export interface Tunnel {
  /** What the rule said when it was started. */
  rule: string;
  /** Resolves to the reason when the tunnel is over, whoever ended it. */
  ended: Promise<string>;
  /** Resolves to the first target to which the server allows no connections, if there is one. */
  forbidden: Promise<string>;
  /** From now on a failure is only reported through `ended`, and no longer to the connection flow. */
  leaveFlow(): void;
  /** Closes the port, its open connections and the SSH connection. */
  close(): void;
}

const CLOSED = "The connection was closed.";

/** Resolves when the port is open. Rejects with `ConnectionAborted` if the flow already knows why it is not. */
export function openTunnel(
  provider: ServiceProvider,
  connection: Connection,
  rule: PortForwardingRule,
): Promise<Tunnel> {
  const opened = Promise.withResolvers<Tunnel>();
  const ended = Promise.withResolvers<string>();
  const forbidden = Promise.withResolvers<string>();
  let isInFlow = true;
  let failureMessage: string | undefined;
  const delegate = extendDelegate(connection.delegate, {
    onError(failure) {
      failureMessage = failure.message;
      if (isInFlow && !connection.signal.aborted) connection.delegate.onError(failure);
    },
  });
  const tunnel: Tunnel = {
    rule: rule.rule,
    ended: ended.promise,
    forbidden: forbidden.promise,
    leaveFlow() {
      isInFlow = false;
    },
    close: () => connection.abort(),
  };
  const forwarding = {
    type: rule.pfRuleType,
    port: rule.local_port!,
    bindAddress: rule.bound_address,
    host: rule.hostname,
    hostPort: rule.remote_port,
  };
  provider
    .portForwarding(connection.clone({ delegate }), forwarding, {
      onStarted: () => opened.resolve(tunnel),
      onStopped() {},
      onForbidden: forbidden.resolve,
    })
    .then(() => {
      const isKnown = failureMessage !== undefined || connection.signal.aborted;
      opened.reject(isKnown ? new ConnectionAborted() : new Error(CLOSED));
    }, opened.reject)
    .finally(() => ended.resolve(failureMessage || CLOSED));
  return opened.promise;
}
