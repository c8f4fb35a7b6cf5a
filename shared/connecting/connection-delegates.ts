import type { Host } from "../records/host.ts";
import type { ConnectionDelegate, ConnectionFailure, ServerAddress } from "./connection-delegate.ts";
import type { PortForwardingHandle } from "./service-provider.ts";

type Operation = keyof ConnectionDelegate;

/** All operations of a delegate; the type check fails if one is missing. */
export const delegateOperations = Object.keys({
  onDisconnect: true,
  onClosed: true,
  onError: true,
  onSessionLogFinishedWriting: true,
  hostVerifier: true,
  requestKeyboardInteractive: true,
  requestSignature: true,
  askUserNecessaryFields: true,
  requestPassphrase: true,
  handleHostChainConnection: true,
  onLogMessage: true,
  requestSKPresence: true,
  updateSKPresence: true,
  requestPIN: true,
  requestSecurityKey: true,
  onHostOSDetected: true,
  requestChooseKey: true,
  requestAuthMethod: true,
  requestDiscoverableSKKeys: true,
  onAnswersJudged: true,
  onUserAwaited: true,
  connectingWithKeyloom: true,
  chooseKeyloomRegularPasskeys: true,
  chooseKeyloomSecurityPasskeys: true,
  connectedWithKeyloomPasskey: true,
} satisfies Record<Operation, true>) as Operation[];

/** Copies a delegate, overriding some operations. */
export function extendDelegate(
  delegate: ConnectionDelegate,
  changes: Partial<ConnectionDelegate>,
): ConnectionDelegate {
  const forward = (operation: Operation) => (delegate[operation] as () => unknown).bind(delegate);
  const operations = Object.fromEntries(
    delegateOperations.map((operation) => [operation, forward(operation)]),
  );
  return { ...(operations as object as ConnectionDelegate), ...changes };
}

const notImplemented = () => Promise.reject(new Error("not implemented"));

/** Ignores every call and answers no question. */
const silentDelegate: ConnectionDelegate = {
  ...(Object.fromEntries(delegateOperations.map((operation) => [operation, () => {}])) as Record<
    Operation,
    () => never
  >),
  requestSignature: notImplemented,
  askUserNecessaryFields: notImplemented,
};

/** For a connection without a user to ask: no host key is accepted. */
export const inertDelegate: ConnectionDelegate = {
  ...silentDelegate,
  hostVerifier: (_server, _checkResult, _hashedKey, _pubKey, _keyType, answer) => answer(false),
};

const ForwardingOperations = class {} as new () => ConnectionDelegate;
for (const operation of delegateOperations) {
  Object.defineProperty(ForwardingOperations.prototype, operation, {
    value(this: ForwardingConnectionDelegate, ...args: never[]) {
      return (this.delegate[operation] as (...args: never[]) => unknown)(...args);
    },
    writable: true,
    configurable: true,
  });
}

/** Passes everything on to a delegate that can be replaced. */
export class ForwardingConnectionDelegate extends ForwardingOperations {
  delegate: ConnectionDelegate;

  constructor(delegate: ConnectionDelegate) {
    super();
    this.delegate = delegate;
  }

  setDelegate(delegate: ConnectionDelegate): void {
    this.delegate = delegate;
  }
}

/** The delegate for a host that is reached through the previous hop's forward, which ends together with it. */
export class HostChainHopDelegate extends ForwardingConnectionDelegate {
  portForwarding: PortForwardingHandle;
  address: string;
  port: number;

  constructor(delegate: ConnectionDelegate, host: Host, portForwarding: PortForwardingHandle) {
    super(delegate);
    this.portForwarding = portForwarding;
    this.address = host.address;
    this.port = host.getMergedSshConfig().port;
  }

  override onDisconnect(reason?: string): void {
    super.onDisconnect(reason);
    this.portForwarding.close();
  }

  override onError(failure: ConnectionFailure): void {
    super.onError(failure);
    this.portForwarding.close();
  }

  override onClosed(message?: string): void {
    super.onClosed(message);
    this.portForwarding.close();
  }

  /** The user knows the host by its own address, not by the local end of the forward. */
  override hostVerifier(
    _server: ServerAddress,
    ...check: Parameters<ConnectionDelegate["hostVerifier"]> extends [unknown, ...infer Rest] ? Rest : never
  ): void {
    super.hostVerifier({ host: this.address.trim(), port: this.port }, ...check);
  }
}

/**
 * Shared by the hops of a chain: the first hop's end is reported, and whatever the others report later is dropped.
 */
export class DetachableConnectionDelegate extends ForwardingConnectionDelegate {
  override onDisconnect(reason?: string): void {
    this.#detach().onDisconnect(reason);
  }

  override onError(failure: ConnectionFailure): void {
    this.#detach().onError(failure);
  }

  override onClosed(message?: string): void {
    this.#detach().onClosed(message);
  }

  /** Detach first, because the caller's reaction to the end may close the other hops synchronously. */
  #detach(): ConnectionDelegate {
    const { delegate } = this;
    this.setDelegate({
      ...silentDelegate,
      // The log is complete only after the session has ended.
      onSessionLogFinishedWriting: (...args) => delegate.onSessionLogFinishedWriting(...args),
    });
    return delegate;
  }
}
