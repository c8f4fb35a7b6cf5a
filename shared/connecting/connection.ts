/*
 * Holds what is needed to open and show one terminal session. The `Connection` constructor turns a
 * loose init object into full fields, and the getters work out label, port, username, colours and
 * snippet on demand from the host's merged configuration for the protocol. `clone` feeds the
 * instance's own fields back through that constructor, so each default has to accept a finished
 * value as well as a missing one. For another process, `toTransferableObject` nulls the live
 * parts, and the constructor treats null as missing, so the receiver can rebuild a connection
 * around its own parts.
 */
import type { SignallingConfiguration } from "../cloud/signalling.ts";
import { getEnvironment } from "../environment/environment.ts";
import type { LiveTerminalLink } from "../links/deeplink.ts";
import type { Init } from "../records/base-entity.ts";
import { getDefaultProtocol } from "../records/default-protocol.ts";
import { Host, type HostFields } from "../records/host.ts";
import { type KeyloomConnectionContext, resolveKeyloomContext } from "../records/keyloom-context.ts";
import type { KnownHostFields } from "../records/known-host.ts";
import { requiresAddress, requiresUsername } from "../records/protocols.ts";
import { Snippet, type SnippetFields } from "../records/snippet.ts";
import { getSshUsername } from "../records/ssh-username.ts";
import type { AnalyticsConnectionHelper } from "./analytics-connection-helper.ts";
import type { ConnectionDelegate } from "./connection-delegate.ts";
import { inertDelegate } from "./connection-delegates.ts";
import type { SerialOptions } from "./serial-options.ts";
import type { SessionLogData } from "./session-log-data.ts";
import { StartupContextSnippet, type StartupContextSnippetFields } from "./startup-context-snippet.ts";

export type ConnectionProtocol = "ssh" | "mosh" | "telnet" | "local" | "serial" | "stream" | "session-log";

export type ConnectionFeature = "ShellIntegration" | "ExcludeUnstablePQCKex";

/** A shared live terminal that is joined as a participant. */
interface ConnectionStream extends Partial<LiveTerminalLink> {
  color_scheme?: string | null;
  currentUsername?: string;
  config?: SignallingConfiguration;
}

/** Collects the analytics of one connection; clones share it. */
type ConnectionAnalytics = Pick<
  AnalyticsConnectionHelper,
  | "setConnectionInstance"
  | "setLastUsedPasskey"
  | "connectionInitiated"
  | "connectionDetailsRequested"
  | "connectionFailed"
  | "connectionEstablished"
  | "connectionClosed"
>;

/** The plain fields of a connection, as they are sent to another process. */
interface ConnectionFields {
  id: string;
  protocol: ConnectionProtocol | null;
  host: HostFields;
  /** Where a hop of a host chain is dialled: the local end of the previous hop's forward. */
  chainedHostOverrides: { address: string; port: number } | null;
  shellPath: string;
  sshKnownHosts: readonly KnownHostFields[];
  /** In seconds; null leaves the choice to the provider. */
  keepaliveInterval: number | null;
  errorMsg: string | null;
  connectedAt: number | null;
  quick: boolean;
  saveAsHost: boolean;
  stream: ConnectionStream | null;
  featureSet: readonly ConnectionFeature[];
  sessionLogData: SessionLogData | null;
  serialOptions: SerialOptions | null;
  isDetectOSEnabled: boolean;
  colorSchemeName: string | null;
  isWorkspaceConnection: boolean;
  workspaceTemplateLocalId: number | null;
  startupSnippetOverwrite: SnippetFields | StartupContextSnippetFields | null;
  perHostKeyloomContexts: ReadonlyMap<string, KeyloomConnectionContext>;
}

/** The parts that stay in the process that created the connection. */
interface LiveParts {
  delegate: ConnectionDelegate;
  abortController: AbortController;
  analyticsHelper: ConnectionAnalytics | null;
  multikeySunsetAcknowledged: boolean;
}

/**
 * Null and undefined both ask for the default, so a transferable form with its nulled parts fits
 * this type too.
 */
export type ConnectionInit = { [Name in keyof (ConnectionFields & LiveParts)]?: InitValue<Name> | null };
/**
 * The host and the startup snippet may be given as loose data because the constructor builds their
 * record objects itself. The other fields keep their exact type.
 */
type InitValue<Name extends keyof (ConnectionFields & LiveParts)> = Name extends "host"
  ? Init<HostFields>
  : Name extends "startupSnippetOverwrite"
    ? Init<SnippetFields> | Init<StartupContextSnippetFields>
    : (ConnectionFields & LiveParts)[Name];

/**
 * The live parts remain as keys with the value null, while the acknowledgement flag has no key
 * here at all.
 */
export type TransferableConnection = ConnectionFields & {
  [Name in Exclude<keyof LiveParts, "multikeySunsetAcknowledged">]: null;
};

/**
 * One terminal session: what to connect to, how, and whom to ask. It is immutable: `clone` returns a changed copy,
 * which shares the delegate and the abort controller unless they are replaced too.
 */
export class Connection {
  readonly id: string;
  readonly protocol: ConnectionProtocol | null;
  readonly host: Host;
  readonly chainedHostOverrides: ConnectionFields["chainedHostOverrides"];
  readonly shellPath: string;
  readonly sshKnownHosts: readonly KnownHostFields[];
  readonly keepaliveInterval: number | null;
  readonly errorMsg: string | null;
  readonly connectedAt: number | null;
  analyticsHelper: ConnectionAnalytics | null;
  readonly delegate: ConnectionDelegate;
  readonly abortController: AbortController;
  readonly quick: boolean;
  /** Only carried: nothing acts on it. */
  readonly saveAsHost: boolean;
  readonly stream: ConnectionStream | null;
  readonly featureSet: readonly ConnectionFeature[];
  sessionLogData: SessionLogData | null;
  readonly serialOptions: SerialOptions | null;
  readonly isDetectOSEnabled: boolean;
  readonly colorSchemeName: string | null;
  /**
   * Changes together with `workspaceTemplateLocalId`, through the two setters below.
   */
  isWorkspaceConnection: boolean;
  workspaceTemplateLocalId: number | null;
  readonly startupSnippetOverwrite: Snippet | null;
  readonly perHostKeyloomContexts: ReadonlyMap<string, KeyloomConnectionContext>;
  /** The user has acknowledged that team-shared keys are being discontinued. */
  readonly multikeySunsetAcknowledged: boolean;

  constructor(init: ConnectionInit = {}) {
    // A clone or a rebuilt transferable form brings its id along and keeps it. `clone({ id: null
    // })` draws a new one.
    this.id = init.id ?? crypto.randomUUID();
    // Wrapping again even when a `Host` is passed gives plain fields from another process their
    // methods back, which `#config` depends on.
    this.host = new Host(init.host ?? {});
    // Must follow the host assignment, since the fallback protocol is derived from `this.host`.
    this.protocol = init.protocol ?? getDefaultProtocol(this.host) ?? null;
    this.chainedHostOverrides = init.chainedHostOverrides ?? null;
    // `||` rather than `??`, so an empty path also falls back to the environment's shell.
    this.shellPath = init.shellPath || getEnvironment().defaultLocalTerminalShell;
    this.sshKnownHosts = init.sshKnownHosts ?? [];
    // `??` keeps an explicit 0 apart from null.
    this.keepaliveInterval = init.keepaliveInterval ?? null;
    this.errorMsg = init.errorMsg ?? null;
    this.connectedAt = init.connectedAt ?? null;
    this.analyticsHelper = init.analyticsHelper ?? null;
    this.delegate = init.delegate ?? inertDelegate;
    // An aborted controller can not be reset, so a retry after `abort` needs a new one; `clone({
    // abortController: null })` creates it here.
    this.abortController = init.abortController ?? new AbortController();
    this.quick = init.quick ?? false;
    this.saveAsHost = init.saveAsHost ?? false;
    this.stream = init.stream ?? null;
    this.featureSet = init.featureSet ?? [];
    this.sessionLogData = init.sessionLogData ?? null;
    this.serialOptions = init.serialOptions ?? null;
    this.isDetectOSEnabled = init.isDetectOSEnabled ?? false;
    this.colorSchemeName = init.colorSchemeName ?? null;
    this.isWorkspaceConnection = init.isWorkspaceConnection ?? false;
    this.workspaceTemplateLocalId = init.workspaceTemplateLocalId ?? null;
    this.startupSnippetOverwrite = init.startupSnippetOverwrite
      ? buildStartupSnippet(init.startupSnippetOverwrite)
      : null;
    this.perHostKeyloomContexts = init.perHostKeyloomContexts ?? new Map();
    this.multikeySunsetAcknowledged = init.multikeySunsetAcknowledged ?? false;
    // Comes last so that the helper receives a fully populated instance. Clones pass the same
    // helper on, so each new clone registers itself in turn.
    this.analyticsHelper?.setConnectionInstance(this);
  }

  get signal(): AbortSignal {
    return this.abortController.signal;
  }

  /**
   * Reaches the clones that share this controller as well, since they expose the same signal.
   */
  abort(): void {
    this.abortController.abort();
  }

  /**
   * The spread copies the instance's own fields but not its getters, which are computed anew on
   * the copy. A patch key that is present but null or undefined resets its field to the default
   * instead of keeping the old value: `clone({ errorMsg: null })` clears the message.
   */
  clone(patch: ConnectionInit = {}): Connection {
    return new Connection({ ...this, ...patch });
  }

  /** The plain form for another process, which supplies its own delegate. */
  toTransferableObject(): TransferableConnection {
    // Taking the flag out here leaves it off the result, so a connection rebuilt from it starts
    // with false.
    const { multikeySunsetAcknowledged: _, ...fields } = this;
    return {
      ...fields,
      abortController: null,
      delegate: null,
      analyticsHelper: null,
    } as unknown as TransferableConnection;
  }

  /**
   * Changes this instance in place, unlike `clone`; copies made earlier keep their own values.
   */
  setAsWorkspaceConnection(templateLocalId: number | null): void {
    this.isWorkspaceConnection = true;
    this.workspaceTemplateLocalId = templateLocalId;
  }

  setAsNotWorkspaceConnection(): void {
    this.isWorkspaceConnection = false;
    this.workspaceTemplateLocalId = null;
  }

  get displayLabel(): string {
    if (this.protocol === "local") return "Local Terminal";
    if (this.protocol === "serial") return this.serialOptions?.path || "Serial";
    if (this.protocol === "stream") return this.stream?.terminalTitle || "Multiplayer";
    const { label, address } = this.host;
    if (label) return label;
    const username = this.#config?.identity.username;
    // Telnet is measured against 23 and the remaining protocols against 22, so a telnet host on
    // port 22 does show its port.
    const standardPort = this.protocol === "telnet" ? 23 : 22;
    return username && this.port !== standardPort ? `${username}@[${address}]:${this.port}` : address;
  }

  /**
   * A stream uses only the scheme that came with it and ignores the host's. Elsewhere an empty
   * name counts as unset and falls through to the host's configuration.
   */
  get colorScheme(): string | null {
    if (this.protocol === "stream") return this.stream?.color_scheme ?? null;
    return this.colorSchemeName || this.#config?.color_scheme || null;
  }

  get startupSnippet(): Snippet | null {
    // The overwrite set on this connection takes precedence over the snippet in the host's
    // configuration.
    return this.startupSnippetOverwrite ?? this.#config?.startup_snippet ?? null;
  }

  get port(): number | null {
    return this.#config?.port ?? null;
  }

  /**
   * May differ from the identity's own username that `displayLabel` shows, because the Keyloom
   * context for this host also takes part.
   */
  get username(): string | null {
    const config = this.#config;
    if (!config) return null;
    return getSshUsername(config.identity, resolveKeyloomContext(this.perHostKeyloomContexts, this.host));
  }

  /**
   * Checks the resolved `username`, so a name obtained through the Keyloom context satisfies the
   * requirement too.
   */
  isHostMissingNecessaryFields(): boolean {
    return (
      (requiresAddress(this.protocol) && !this.host.address) ||
      (requiresUsername(this.protocol) && !this.username)
    );
  }

  /**
   * Asked from the host on each access and not cached, so one getter may trigger several merges.
   * It can be empty, which is why callers use `?.` or test it first.
   */
  get #config() {
    return this.host.getMergedConfigFor(this.protocol);
  }
}

function buildStartupSnippet(snippet: Init<SnippetFields> | Init<StartupContextSnippetFields>): Snippet {
  // The presence of the `snippetOrigin` key decides the class, whatever its value. `clone` passes
  // a finished snippet through here again, so its class survives the copy only while that key is
  // present.
  return "snippetOrigin" in snippet ? new StartupContextSnippet(snippet) : new Snippet(snippet);
}
