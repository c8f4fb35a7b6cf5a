/*
 * Turns the stages of a connection into analytics actions and passes them to the caller's
 * `dispatch`, about a second apart. Start and outcome events merge the facts gathered at
 * construction with the call's own details and the latest origin and passkey.
 * `connectionInitiated` opens an attempt, the first failure or success decides it, and further
 * failures are dropped until the next start. All events share one send time, which keeps them in
 * the order of the calls.
 */
import { analytics } from "../actions/analytics.ts";
import type { Action } from "../actions/create-action.ts";
import { getWorkspaceAnalyticsPropertiesFromConnection } from "../analytics/connection-properties.ts";
import { LocalStorage } from "../device-settings/local-storage.ts";
import type { HostFields } from "../records/host.ts";
import type { PasskeyRecord } from "../records/passkey-types.ts";
import type { Connection } from "./connection.ts";
import { StartupContextSnippet } from "./startup-context-snippet.ts";
import { withoutSecrets } from "./without-secrets.ts";

/** The facts that are reported for every connection, whatever its outcome. */
interface ConnectionFacts {
  dispatch: (action: Action) => unknown;
  type: string | null;
  host: HostFields | null;
  userType?: string;
  teamStatus: { isTeam: boolean; isOwner: boolean };
  wizardID?: string;
  theme?: string;
  terminalTheme?: string;
  /** The vault of the host, unless it is a default one. */
  customVaultID?: number;
}

interface ConnectionFailureDetails {
  failureReason: string;
  errorCode?: number;
  sshServer?: string;
  sshServerComment?: string;
  numberOfFailedKeyloomKeys?: number;
  type?: string | null;
}

/** The service orders events by arrival, so the delay keeps one from overtaking another. */
const minDelayBetweenEvents = 1000;

/** Reports one connection's analytics: its start, the details that it asks for, and its outcome. */
export class AnalyticsConnectionHelper {
  readonly dispatch: ConnectionFacts["dispatch"];
  readonly customVaultID: number | undefined;
  connectionInstance: Connection;
  readonly properties: Record<string, unknown>;
  lastConnectionOrigin: string | undefined;
  lastUsedPasskey: PasskeyRecord | undefined;
  /** The attempt is over, so later failures are not counted for it. */
  #isDecided = false;
  /**
   * The earliest time at which the next event may leave. It starts at the present, so the first
   * event does not wait.
   */
  #nextSafeSendTime = Date.now();

  constructor(facts: ConnectionFacts, connection: Connection) {
    // `told` goes into the properties as it is, so `host` is taken out here and added below only
    // as `withoutSecrets` returns it.
    const { dispatch, customVaultID, host, ...told } = facts;
    this.dispatch = dispatch;
    this.customVaultID = customVaultID;
    this.connectionInstance = connection;
    // Serves only as a condition for `fido2BasedKey`, which stays false when the facts carry no
    // host. The keys themselves are read from the connection's host.
    const identity = host?.ssh_config?.identity;
    const hardwareKey = connection.host.ssh_config?.identity?.hardware_key;
    const sshKey = connection.host.ssh_config?.identity?.ssh_key;
    const { startupSnippet } = connection;
    this.properties = {
      ...told,
      host: host && withoutSecrets(host),
      connectionID: connection.id,
      fido2BasedKey: Boolean(identity && sshKey?.keyVariant === "fido"),
      sepkey: hardwareKey?.isSep() ?? false,
      windowsHelloKey: hardwareKey?.isWindowsHello() ?? false,
      startupContextSnippet: startupSnippet instanceof StartupContextSnippet ? startupSnippet : undefined,
    };
  }

  /**
   * Later events carry the new connection's id, while the host and key flags remain those found at
   * construction.
   */
  setConnectionInstance(connection: Connection): void {
    this.connectionInstance = connection;
    this.properties.connectionID = connection.id;
  }

  setLastUsedPasskey(passkey: PasskeyRecord | undefined): void {
    this.lastUsedPasskey = passkey;
  }

  connectionInitiated({
    acquisitionChannel,
    connectionOrigin,
    ...details
  }: {
    acquisitionChannel?: string;
    connectionOrigin?: string;
    [detail: string]: unknown;
  } = {}): void {
    this.#isDecided = false;
    // The acquisition channel is only reported with a device's first connection.
    const isFirst = !LocalStorage.didDeprecatedUserSentAcquisitionChannel();
    // Has to follow the check above: set first, the mark would make even a device's first
    // connection look like a later one.
    LocalStorage.setDeprecatedUserSentAcquisitionChannel();
    this.lastConnectionOrigin = connectionOrigin;
    this.#send("connectionInitiated", {
      ...this.#describe(details),
      acquisitionChannel: isFirst ? acquisitionChannel : undefined,
    });
  }

  connectionDetailsRequested({ property, authMethod }: { property: string; authMethod?: string }): void {
    this.#send("connectionDetailsRequested", {
      requestedConnectionProperty: property,
      connectionID: this.properties.connectionID,
      cloudIntegration: this.#cloudIntegration,
      sessionAuthMethod: authMethod,
      connectionOrigin: this.lastConnectionOrigin,
      wizardID: this.properties.wizardID,
    });
  }

  connectionFailed(details: ConnectionFailureDetails): void {
    if (this.#isDecided) return;
    this.#isDecided = true;
    this.#send("connectionFailed", this.#describe(details));
  }

  /**
   * Does not check whether the attempt is decided, so a success is reported even after a failure.
   * Deciding it here keeps a later failure from being counted against an attempt that succeeded.
   */
  connectionEstablished(details: Record<string, unknown> = {}): void {
    this.#isDecided = true;
    this.#send("connectionEstablished", this.#describe(details));
  }

  /**
   * Sends just the given details and the last origin, without the stored facts, and leaves the
   * state of the attempt alone.
   */
  connectionClosed(details: Record<string, unknown>): void {
    this.#send("connectionClosed", { ...details, connectionOrigin: this.lastConnectionOrigin });
  }

  /**
   * Matches part of the type in any letter case. A missing or empty type gives null, and one with
   * neither "aws" nor "azure" in it counts as Digital Ocean.
   */
  get #cloudIntegration(): string | null {
    const type = this.connectionInstance.host.cloud_instance_type?.toLowerCase();
    if (!type) return null;
    if (type.includes("aws")) return "AWS";
    return type.includes("azure") ? "Azure" : "Digital Ocean";
  }

  /**
   * Later entries win. A caller's details can replace a stored fact such as `type`, but not the
   * four fields at the end.
   */
  #describe(details: object): Record<string, unknown> {
    return {
      ...this.properties,
      ...details,
      ...getWorkspaceAnalyticsPropertiesFromConnection(this.connectionInstance),
      ...getKeyloomConnectionProperties(this.lastUsedPasskey),
      cloudIntegration: this.#cloudIntegration,
      connectionOrigin: this.lastConnectionOrigin,
      wizardID: this.properties.wizardID,
      vaultID: this.customVaultID,
    };
  }

  #send(name: string, properties: Record<string, unknown>): void {
    const action = analytics(name, properties);
    const wait = this.#nextSafeSendTime - Date.now();
    // Reserves the next slot before this event leaves. Three calls at time 0 wait 0, 1000 and 2000
    // ms and move the slot to 3000. After a quiet spell `Math.max` counts from the present, so
    // unused time cannot be spent on a burst.
    this.#nextSafeSendTime = Math.max(Date.now(), this.#nextSafeSendTime) + minDelayBetweenEvents;
    if (wait <= 0) this.dispatch(action);
    else setTimeout(() => this.dispatch(action), wait);
  }
}

/** Which passkey of the identity service was used. */
function getKeyloomConnectionProperties(passkey: PasskeyRecord | undefined) {
  // A key flag is added only when it is true, since spreading `false` adds nothing. A field set to
  // false would overwrite what the constructor found out about the connection's own key.
  return {
    isKeyloomKey: passkey !== undefined,
    ...(passkey?.biometric_type === "TOUCHID" && { sepkey: true }),
    ...(passkey?.type === "security" && { fido2BasedKey: true }),
    ...(passkey?.biometric_type === "WINHELLO" && { windowsHelloKey: true }),
  };
}
