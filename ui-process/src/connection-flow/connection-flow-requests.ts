/*
 * Turns the calls that connecting code makes on its delegate into an ordered list of requests for
 * a view to show and answer. Each request gets a fresh id and carries its answer functions in its
 * data; it is stored first and then emitted. Log lines take a parallel path without any delay. A
 * plain copy for the state keeps the id, so the full request can be found again when the user
 * answers. The remaining helpers derive the hops and an analytics property from the same requests.
 */
import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate, SignatureOptions } from "#shared/connecting/connection-delegate.ts";
import type { FlowRequest } from "#shared/connecting/connection-flow-steps.ts";
import { HOST_CHAIN_DELAY_MS } from "#shared/connecting/constants.ts";
import { Subject } from "../base/events/event-stream.ts";

/** A question from the connecting code with its answer functions; it can only live in this window. */
export interface ConnectionFlowRequest extends FlowRequest {
  requestId: string;
}

/**
 * Missing data and a false flag leave their keys out of the object altogether, so a check such as
 * "in" does not find them.
 */
export function makeFlowRequest(
  name: string,
  data?: Record<string, unknown>,
  { doNotShowInProgress = false } = {},
): ConnectionFlowRequest {
  return {
    requestId: crypto.randomUUID(),
    name,
    ...(data && { data }),
    ...(doNotShowInProgress && { doNotShowInProgress }),
  };
}

/**
 * The part of a request that may go into the state: how to show it, but neither its data nor its answer functions.
 */
export function toPlainRequest({
  requestId,
  name,
  data,
  doNotShowInProgress,
}: ConnectionFlowRequest): FlowRequest {
  // Fields are copied by an explicit list, so a new field stays out of the state until it is added
  // here. The data of a keyboardInteractive request, for example, becomes an empty object.
  const plain: Record<string, unknown> = {};
  for (const field of ["isTouchRequired", "blockingConnectName", "status"]) {
    if (data && field in data) plain[field] = data[field];
  }
  // The error is reduced to a flag; its content stays in the full request.
  if (data?.error) plain.error = true;
  return { requestId, name, data: plain, ...(doNotShowInProgress && { doNotShowInProgress }) };
}

/** Signatures for passkeys of the identity service are part of one step, which shows the progress. */
export const isKeyloomFlow = (options: SignatureOptions | undefined): boolean =>
  options?.flow.startsWith("keyloom") ?? false;

/** A delegate that turns a provider's questions for credentials and consent into requests for a view to show. */
export function delegateThatAsks(
  push: (request: ConnectionFlowRequest) => void,
): Omit<ConnectionDelegate, "onLogMessage" | "onClosed" | "onDisconnect" | "onSessionLogFinishedWriting"> {
  const ask = (name: string, data?: Record<string, unknown>) => push(makeFlowRequest(name, data));
  return {
    // The promise settles when the handler of the request calls onResolve or onReject. There is no
    // timeout here, so a request that nobody answers leaves the caller waiting.
    requestSignature: (publicKey, storage, credentialId, data, options) =>
      new Promise((onResolve, onReject) => {
        const details = { publicKey, storage, credentialId, data, options, onResolve, onReject };
        push(makeFlowRequest("requestSignature", details, { doNotShowInProgress: isKeyloomFlow(options) }));
      }),
    requestKeyboardInteractive: (name, instruction, interruptibleWithPublickey, prompts, onContinue) =>
      ask("keyboardInteractive", { name, instruction, interruptibleWithPublickey, prompts, onContinue }),
    requestDiscoverableSKKeys: (skKeys, onSelectKey) => ask("discoverableKeys", { skKeys, onSelectKey }),
    requestSKPresence: (isTouchRequired) => ask("requestSKPresence", { isTouchRequired }),
    requestChooseKey: (onSelectKey) => ask("chooseKey", { onSelectKey }),
    requestPIN: (onHandlePIN) => ask("requestPIN", { onHandlePIN }),
    requestPassphrase: (onHandlePassphrase, prompt) =>
      ask("requestPassphrase", { onHandlePassphrase, prompt }),
    updateSKPresence: (blockingConnectName) => ask("updateSKPresence", { blockingConnectName }),
    hostVerifier: (config, checkResult, fingerprint, pubKey, keyType, callback) =>
      ask("fingerprint", { config, checkResult, fingerprint, pubKey, keyType, callback }),
    // This promise has no reject path: the answer can only be given through resolve.
    askUserNecessaryFields: () => new Promise((resolve) => ask("identity", { resolve })),
    onHostOSDetected: (os) => ask("hostOSDetected", { os }),
    onError: (failure) => ask("error", { ...failure }),
    handleHostChainConnection: (hostChainConnection) => ask("hostChainConnection", { hostChainConnection }),
    requestAuthMethod: (methods, resolve) => ask("authInteractive", { methods, resolve }),
    connectingWithKeyloom: () => ask("connectingWithKeyloom"),
    chooseKeyloomRegularPasskeys: (passkeys) =>
      push(makeFlowRequest("chooseKeyloomRegularPasskeys", { passkeys }, { doNotShowInProgress: true })),
    chooseKeyloomSecurityPasskeys: (passkeys, error, updatedBiometricPasskeys) =>
      ask("chooseKeyloomSecurityPasskeys", { passkeys, error, updatedBiometricPasskeys }),
    connectedWithKeyloomPasskey: (passkey, host) => ask("connectedWithKeyloomPasskey", { passkey, host }),
  };
}

/** The hops that a connection has announced; the last one is being connected. */
export function hopsOf(requests: readonly FlowRequest[]): Connection[] {
  // The order of the requests is kept, so the length of the result is also the number of the
  // current hop. A hop announced twice counts twice.
  return requests
    .filter(({ name }) => name === "hostChainConnection")
    .map(({ data }) => data?.hostChainConnection as Connection);
}

type DetailsProperty = { property: string; authMethod?: string };

const askedProperties: Record<string, DetailsProperty> = {
  identity: { property: "Username" },
  requestPassphrase: { property: "Passphrase", authMethod: "Public Key" },
  chooseKey: { property: "Key" },
  discoverableKeys: { property: "Discoverable FIDO2-based key" },
  keyboardInteractive: { property: "Keyboard Interactive" },
  protocol: { property: "Protocol" },
  requestSignature: { property: "Biometric Key" },
};

/** The analytics property for what the user was asked. */
export function getConnectionDetailsProperty({
  name,
  data,
}: ConnectionFlowRequest): DetailsProperty | undefined {
  // Any check result other than "mismatch", even a missing one, is reported as a new fingerprint.
  if (name === "fingerprint") {
    return { property: data?.checkResult === "mismatch" ? "Changed Fingerprint" : "New Fingerprint" };
  }
  if (name === "authInteractive") {
    // Password wins whenever it is among the offered methods, whatever else is offered.
    const methods = data?.methods as string[] | undefined;
    return { property: methods?.includes("password") ? "Password" : "Authentication Method" };
  }
  // A name that is not in the table, such as "hostOSDetected", gives undefined.
  return askedProperties[name];
}

/** The requests and log lines of one connection's attempts, in order. */
export class ConnectionFlowRequests {
  /**
   * The array is emptied and refilled in place, so whoever holds a reference to it sees the
   * changes.
   */
  readonly requests: ConnectionFlowRequest[] = [];
  readonly logs: string[] = [];
  readonly onRequest = new Subject<ConnectionFlowRequest>();
  readonly onLog = new Subject<string>();

  /**
   * Subscribers stay attached and are not told. Ids from before the call can no longer be found.
   */
  clear(): void {
    this.requests.length = 0;
    this.logs.length = 0;
  }

  find(requestId: string | undefined): ConnectionFlowRequest | undefined {
    return this.requests.find((request) => request.requestId === requestId);
  }

  /**
   * A hop that has just connected stays visible before the next one is announced; the first hop has no such delay.
   */
  async startChainConnectionDelay(): Promise<void> {
    // The check looks at what is stored, not at the request that is about to come. With one hop
    // stored it returns at once; with two, the next request waits, whatever its kind. If another
    // request was stored after the hop, there is no wait.
    const isAfterHop = this.requests.at(-1)?.name === "hostChainConnection";
    if (!isAfterHop || hopsOf(this.requests).length < 2) return;
    await new Promise((resolve) => setTimeout(resolve, HOST_CHAIN_DELAY_MS));
  }

  async pushRequestAndNotify(request: ConnectionFlowRequest): Promise<void> {
    // Even without a delay the await puts off the push, so the request is not yet in the list when
    // the delegate's call returns. A failed delay is ignored, because the request must still reach
    // the view.
    await this.startChainConnectionDelay().catch(() => {});
    // Stored before it is emitted, so that a listener can already find it by its id.
    this.requests.push(request);
    this.onRequest.emit(request);
  }

  /**
   * Runs synchronously, so a line can appear before a request that was made earlier and is still
   * waiting.
   */
  pushLogs(line: string): void {
    this.logs.push(line);
    this.onLog.emit(line);
  }

  getDelegates(): ConnectionDelegate {
    return {
      ...delegateThatAsks((request) => void this.pushRequestAndNotify(request)),
      onLogMessage: (line) => this.pushLogs(line),
      // The delegate type requires these three, but here they leave neither a request nor a log
      // line.
      onClosed() {},
      onDisconnect() {},
      onSessionLogFinishedWriting() {},
    };
  }
}
