import type { TransferableConnection } from "../connecting/connection.ts";
import type { ConnectionDelegate } from "../connecting/connection-delegate.ts";
import type {
  ExecResult,
  PortForwarding,
  PtyOptions,
  ShellInformation,
  ShellIntegrationStatus,
} from "../connecting/service-provider.ts";

/**
 * The messages between a client and a service host. Both use two link events: "message", with one of the records
 * below, and "abort", with a connection's id. Each request has its own connection id.
 */
export const MESSAGE_EVENT = "message";
export const ABORT_EVENT = "abort";

/** To erase a recording also removes what is in its log already. */
export type SessionLogDecision = "keep" | "discard" | "erase";

export interface ClientPayloads {
  exec: { execId: string; connectionId: string; command: string; connection: TransferableConnection };
  shell: { shellId: string; connectionId: string; options: PtyOptions; connection: TransferableConnection };
  sessionLogReady: { connectionId: string; action: SessionLogDecision };
  "shell.getType": { shellId: string; promiseId: string };
  "shell.setupShellIntegration": { shellId: string; promiseId: string };
  "shell.sendData": { shellId: string; data: string };
  "shell.sendBinary": { shellId: string; data: Uint8Array };
  "shell.sendSize": { shellId: string; columns: number; rows: number };
  "shell.close": { shellId: string };
  /** Acknowledges that the terminal has consumed this many characters of output. */
  "shell.received": { shellId: string; size: number };
  portForwarding: {
    portForwardingId: string;
    connectionId: string;
    options: PortForwarding;
    connection: TransferableConnection;
  };
  "portForwarding.close": { portForwardingId: string };
  fs: { fsId: string; connectionId: string; connection: TransferableConnection };
  "fs.end": { fsId: string };
  "folder.list": { path: string; promiseId: string };
  "serial.list": { promiseId: string };
  /** Answers a question of a delegate. */
  "callback.call": { callbackId: string; args: unknown[] };
  closeAllServices: undefined;
}

export interface HostPayloads {
  "exec.resolve": { execId: string; result: ExecResult };
  "exec.reject": { execId: string; error: unknown };
  "promise.resolve": { promiseId: string; value: unknown };
  "promise.reject": { promiseId: string; error: unknown };
  "shell.onReady": { shellId: string; info: ShellInformation };
  "shell.onShellIntegrationStatus": { shellId: string; status: ShellIntegrationStatus };
  "shell.onOutput": { shellId: string; data: string };
  "shell.onExit": { shellId: string; status: number };
  "shell.onFinished": { shellId: string };
  "portForwarding.onStarted": { portForwardingId: string; bindAddress: string; bindPort: number };
  "portForwarding.onStopped": { portForwardingId: string };
  "portForwarding.onForbidden": { portForwardingId: string; target: string };
  "fs.onReady": { fsId: string; channelId: string };
  "fs.onFinished": { fsId: string };
  /** The last message about a connection: its end is reported and its log is on disk. */
  "connection.done": { connectionId: string };
}

type Messages<Payloads> = {
  [Type in keyof Payloads]: { type: Type; payload: Payloads[Type] };
}[keyof Payloads];

/** A call to a connection's delegate. */
export interface DelegateMessage {
  type: `callback.${keyof ConnectionDelegate}`;
  payload: { connectionId: string; [name: string]: unknown };
}

export type ClientMessage = Messages<ClientPayloads>;
export type HostMessage = Messages<HostPayloads> | DelegateMessage;

/**
 * How each delegate operation is encoded: the payload names of its values, then the names of the ids that replace
 * its answer functions, then those of its optional values. An asynchronous operation has two such ids in place of its
 * promise. A failure's fields are spread into the payload.
 */
export const delegateMessages: Record<
  keyof ConnectionDelegate,
  {
    values: readonly string[];
    answers?: readonly string[];
    options?: readonly string[];
    isAwaited?: true;
    isSpread?: true;
  }
> = {
  hostVerifier: {
    values: ["config", "checkResult", "hashedKey", "pubKey", "keyType"],
    answers: ["callbackId"],
  },
  askUserNecessaryFields: {
    values: ["host"],
    answers: ["successCallbackId", "failureCallbackId"],
    isAwaited: true,
  },
  requestPassphrase: { values: [], answers: ["callbackId"], options: ["prompt", "refusal"] },
  handleHostChainConnection: { values: ["hostChainConnection"] },
  requestKeyboardInteractive: {
    values: ["name", "instructions", "interruptibleWithPublickey", "prompts"],
    answers: ["successCallbackId", "failureCallbackId"],
    options: ["refusal"],
  },
  requestSignature: {
    values: ["publicKey", "storage", "credentialId", "data", "options"],
    answers: ["successCallbackId", "failureCallbackId"],
    isAwaited: true,
  },
  onDisconnect: { values: ["reason"] },
  onSessionLogFinishedWriting: { values: ["failure"] },
  onClosed: { values: ["msg"] },
  onError: { values: [], isSpread: true },
  onLogMessage: { values: ["message"] },
  requestSKPresence: { values: ["isRequired"] },
  updateSKPresence: { values: ["name"] },
  requestPIN: { values: [], answers: ["successCallbackId"], options: ["refusal"] },
  requestSecurityKey: { values: ["reason"], answers: ["successCallbackId"] },
  onAnswersJudged: { values: ["verdict"] },
  onUserAwaited: { values: ["hasNotes"] },
  onHostOSDetected: { values: ["os"] },
  requestChooseKey: { values: [], answers: ["successCallbackId"], options: ["refusal"] },
  requestAuthMethod: { values: ["methods"], answers: ["successCallbackId"], options: ["refusal"] },
  requestDiscoverableSKKeys: { values: ["skKeys"], answers: ["successCallbackId"] },
  connectingWithKeyloom: { values: [] },
  chooseKeyloomRegularPasskeys: { values: ["data", "error"] },
  chooseKeyloomSecurityPasskeys: { values: ["passkeys", "error", "updatedBiometricPasskeys"] },
  connectedWithKeyloomPasskey: { values: ["passkey", "host"] },
};
