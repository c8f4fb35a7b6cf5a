import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate, ServerAddress } from "#shared/connecting/connection-delegate.ts";
import type { FlowStep } from "#shared/connecting/connection-flow-steps.ts";
import type { ShellIntegrationStatus } from "#shared/connecting/service-provider.ts";

type Operation<Name extends keyof ConnectionDelegate> = ConnectionDelegate[Name];

interface HostKeyRequest {
  config: ServerAddress;
  checkResult: Parameters<Operation<"hostVerifier">>[1];
  hashedKey: string;
  pubKey: string;
  keyType: string;
  callback: (isAccepted: boolean) => void;
}

interface KeyboardInteractiveRequest {
  name: string;
  instruction: string;
  interruptibleWithPublickey: boolean;
  prompts: Parameters<Operation<"requestKeyboardInteractive">>[3];
  onContinue: Parameters<Operation<"requestKeyboardInteractive">>[4];
}

interface SignatureRequest {
  publicKey: string;
  storage: string;
  credentialId: string;
  data: Uint8Array;
  options: Parameters<Operation<"requestSignature">>[4];
  onResolve: (signature: Uint8Array) => void;
  onReject: (error: unknown) => void;
}

/** What a view that shows a connection flow does with the questions of its connection. */
export interface FlowHandlers
  extends Pick<
    ConnectionDelegate,
    | "requestPassphrase"
    | "requestSKPresence"
    | "updateSKPresence"
    | "requestPIN"
    | "requestAuthMethod"
    | "handleHostChainConnection"
    | "connectingWithKeyloom"
    | "chooseKeyloomSecurityPasskeys"
    | "connectedWithKeyloomPasskey"
  > {
  checkKnownHost(request: HostKeyRequest): void;
  requestUserNecessaryFields: Operation<"askUserNecessaryFields">;
  requestKeyboardInteractive(request: KeyboardInteractiveRequest): void;
  requestSignature(request: SignatureRequest): void;
  requestChooseKey: Operation<"requestChooseKey">;
  requestDiscoverableSKKeys: Operation<"requestDiscoverableSKKeys">;
  chooseKeyloomRegularPasskeys(passkeys: Parameters<Operation<"chooseKeyloomRegularPasskeys">>[0]): void;
  onConnectionError(message: string): void;
  onConnectionLog(line: string): void;
  onShellIntegrationStatus(status: ShellIntegrationStatus): void;
  setConnection(connection: Connection, options?: SetConnectionOptions): void;
  /** How many hosts the connection passes through. */
  hostChainCount: number;
  connectionSteps: readonly FlowStep[];
}

export interface SetConnectionOptions {
  /** With false, the flow's owner is not notified of the change. */
  shouldNotifyUpdate?: boolean;
  /** Called once the connection has been set. */
  onSetConnection?: () => void;
}

/** The view that currently shows the flow. It may mount later than the connection starts, and may be remounted. */
export interface FlowOrigin {
  props: FlowHandlers | null;
}

/** Forwards a connection's questions to the view that shows its flow at that moment. */
export class ConnectionFlowDelegate implements ConnectionDelegate {
  readonly origin: FlowOrigin;

  constructor(origin: FlowOrigin) {
    this.origin = origin;
  }

  hostVerifier: Operation<"hostVerifier"> = (config, checkResult, hashedKey, pubKey, keyType, callback) =>
    this.origin.props?.checkKnownHost({ config, checkResult, hashedKey, pubKey, keyType, callback });

  askUserNecessaryFields: Operation<"askUserNecessaryFields"> = async (host) => {
    if (!this.origin.props) throw new Error("Unable to display a connection flow request");
    return this.origin.props.requestUserNecessaryFields(host);
  };

  requestPassphrase: Operation<"requestPassphrase"> = (answer, prompt) =>
    this.origin.props?.requestPassphrase(answer, prompt);

  handleHostChainConnection: Operation<"handleHostChainConnection"> = (connection) => {
    const { props } = this.origin;
    if (props && props.hostChainCount > 0) props.handleHostChainConnection(connection);
  };

  requestKeyboardInteractive: Operation<"requestKeyboardInteractive"> = (
    name,
    instruction,
    interruptibleWithPublickey,
    prompts,
    onContinue,
  ) =>
    this.origin.props?.requestKeyboardInteractive({
      name,
      instruction,
      interruptibleWithPublickey,
      prompts,
      onContinue,
    });

  requestSKPresence: Operation<"requestSKPresence"> = (isTouchRequired) =>
    this.origin.props?.requestSKPresence(isTouchRequired);
  updateSKPresence: Operation<"updateSKPresence"> = (name) => this.origin.props?.updateSKPresence(name);
  requestPIN: Operation<"requestPIN"> = (answer) => this.origin.props?.requestPIN(answer);
  requestChooseKey: Operation<"requestChooseKey"> = (answer) => this.origin.props?.requestChooseKey(answer);
  requestDiscoverableSKKeys: Operation<"requestDiscoverableSKKeys"> = (keys, answer) =>
    this.origin.props?.requestDiscoverableSKKeys(keys, answer);
  requestAuthMethod: Operation<"requestAuthMethod"> = (methods, answer) =>
    this.origin.props?.requestAuthMethod(methods, answer);

  requestSignature: Operation<"requestSignature"> = (publicKey, storage, credentialId, data, options) =>
    new Promise((onResolve, onReject) => {
      const { props } = this.origin;
      // Without a view nobody would answer, and the login would wait for ever.
      if (!props) return onReject(new Error("Unable to display a connection flow request"));
      props.requestSignature({ publicKey, storage, credentialId, data, options, onResolve, onReject });
    });

  onLogMessage: Operation<"onLogMessage"> = (line) => this.origin.props?.onConnectionLog(line);
  onError: Operation<"onError"> = ({ message }) => this.origin.props?.onConnectionError(message);
  connectingWithKeyloom: Operation<"connectingWithKeyloom"> = () =>
    this.origin.props?.connectingWithKeyloom();
  chooseKeyloomRegularPasskeys: Operation<"chooseKeyloomRegularPasskeys"> = (passkeys) =>
    this.origin.props?.chooseKeyloomRegularPasskeys(passkeys);
  chooseKeyloomSecurityPasskeys: Operation<"chooseKeyloomSecurityPasskeys"> = (passkeys, error, updated) =>
    this.origin.props?.chooseKeyloomSecurityPasskeys(passkeys, error, updated);
  connectedWithKeyloomPasskey: Operation<"connectedWithKeyloomPasskey"> = (passkey, host) =>
    this.origin.props?.connectedWithKeyloomPasskey(passkey, host);

  // Callers that need these override them.
  onClosed(): void {}
  onDisconnect(): void {}
  onHostOSDetected(): void {}
  onSessionLogFinishedWriting(): void {}
}
