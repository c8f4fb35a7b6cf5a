/*
 * Turns what a connection knows about itself into the properties that analytics events report.
 * buildConnectionAnalyticsProperties fills one object in layers: the event's own values, facts
 * about keys, facts about the host, and at last the settings of the merged SSH config. A local
 * connection stops before the host layer and a Telnet one before the SSH layer, so later fields
 * keep their initial values there. The table connectionEvents then narrows the full set to what a
 * single event carries, so building comes first and picking second.
 */
import {
  type ConnectionProperties,
  createEmptyConnectionAnalyticsProperties,
  getAddressType,
  getEnvironmentVariablesCount,
  getHostChainAnalyticsFlag,
  getHostsInChainCount,
  getParentGroupKind,
  getUsernameAnalyticsFlag,
  toConnectionEstablishedProperties,
  toConnectionFailedProperties,
  toConnectionInitiatedProperties,
} from "#shared/analytics/connection-properties.ts";
import { credentialsModeToAnalyticsMap, getCredentials } from "#shared/analytics/credentials.ts";
import {
  convertBooleanToYesOrNo,
  convertSourcedFlagToEnabledState,
  convertSourcedFlagToYesOrNo,
  toYesOrNo,
} from "#shared/analytics/flags.ts";
import type { StartupContextSnippetFields } from "#shared/connecting/startup-context-snippet.ts";
import type { Init } from "#shared/records/base-entity.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import type { MergedSshConfig } from "#shared/records/merged-ssh-config.ts";

/** The data that a connection passes with each of its events. */
export interface ConnectionAnalyticsInput {
  /** The protocol's display name. */
  type?: string | null;
  /**
   * Plain fields, not a Host; the instance is made from them only when the connection gets as far
   * as the host layer.
   */
  host?: Init<HostFields> | null;
  teamStatus: { isOwner: boolean; isTeam: boolean };
  userType?: string;
  connectionID?: string;
  wizardID?: string;
  theme?: string;
  terminalTheme?: string;
  cloudIntegration?: string | null;
  vaultID?: number | null;
  isWorkspace?: string;
  workspaceTemplateID?: string;
  sshServer?: string;
  sshServerComment?: string;
  fido2BasedKey?: boolean;
  sepkey?: boolean;
  windowsHelloKey?: boolean;
  /**
   * Only whether each of the two is set gets reported, not its text.
   */
  startupContextSnippet?: Pick<StartupContextSnippetFields, "startupScript" | "startupDirectory"> | null;
  failureReason?: string;
  errorCode?: string | number;
  connectionOrigin?: string;
  history?: number | null;
  acquisitionChannel?: string;
  numberOfFailedKeyloomKeys?: number;
  isKeyloomKey?: boolean;
}

/**
 * Loosely typed so that the helpers below can write properties by a computed name.
 */
type Properties = Record<string, unknown>;

/** By event name: picks the connection properties that the event carries. */
export const connectionEvents: Record<string, (properties: Properties) => Properties> = {
  connectionInitiated: toConnectionInitiatedProperties,
  connectionEstablished: toConnectionEstablishedProperties,
  connectionFailed: toConnectionFailedProperties,
};

/** All properties that events report about a connection. They never include a name, an address or a secret. */
export function buildConnectionAnalyticsProperties(input: ConnectionAnalyticsInput): ConnectionProperties {
  // This object is changed in place by each later step, so a later step wins wherever two write
  // the same property.
  const properties: ConnectionProperties = createEmptyConnectionAnalyticsProperties(input);
  applyConnectionEventProperties(properties, input);
  const { sshServer, sshServerComment, fido2BasedKey, sepkey, windowsHelloKey, teamStatus } = input;
  // These are written unconditionally, so an undefined sshServer replaces the initial value. The
  // "no" for isSharedEntityOwner is the final answer for connections that return before the host
  // is looked at.
  Object.assign(properties, {
    sshServer,
    sshServerComment,
    fido2BasedKey: convertBooleanToYesOrNo(fido2BasedKey),
    sepkey: convertBooleanToYesOrNo(sepkey),
    windowsHelloKey: convertBooleanToYesOrNo(windowsHelloKey),
    isSharedEntityOwner: "no",
  });
  // Host needs its fields, so a missing host ends here just as a local terminal does.
  if (input.type === "Local" || !input.host) return properties;

  const host = new Host(input.host);
  // Someone outside a team counts as the owner. With isTeam true and isOwner false the condition
  // is false; with isTeam false it is true whatever isOwner says.
  properties.isSharedEntityOwner = toYesOrNo(!teamStatus.isTeam || teamStatus.isOwner);
  properties.isSharedEntity = toYesOrNo(host.is_shared);
  properties.addressType = getAddressType(host.address);
  // Telnet reports the sharing and address facts above, but nothing that depends on the SSH
  // config.
  if (input.type === "Telnet") return properties;

  const config = host.getMergedSshConfig();
  applyConfigSourceProperties(properties, config);
  // Object.assign returns its first argument, so callers get the same object on each path. An
  // unset credentials_mode spreads nothing and leaves credentialsSharingMode as it was, and a
  // backspace other than "default" is reported as "ctrl+h".
  return Object.assign(properties, {
    hostsInChain: getHostsInChainCount(host),
    hostChain: getHostChainAnalyticsFlag(config),
    agentForwarding: convertSourcedFlagToEnabledState(config.agent_forwarding, config.agentForwardingSource),
    username: getUsernameAnalyticsFlag(config),
    credentials: getCredentials(config),
    parentGroup: getParentGroupKind(host),
    ...(host.credentials_mode && {
      credentialsSharingMode: credentialsModeToAnalyticsMap[host.credentials_mode],
    }),
    label: toYesOrNo(host.label),
    backspace: host.backspace === "default" ? "default" : "ctrl+h",
    numberOfTags: host.tags.length,
    numberOfEnvironmentVariables: getEnvironmentVariablesCount(config),
    startupApplication: toYesOrNo(input.startupContextSnippet?.startupScript),
    startupDirectory: toYesOrNo(input.startupContextSnippet?.startupDirectory),
  });
}

/** Copies the event's own properties; those that it lacks keep their value. */
function applyConnectionEventProperties(properties: Properties, input: ConnectionAnalyticsInput): void {
  const { type, failureReason, errorCode, connectionOrigin, acquisitionChannel } = input;
  // The keys are the reported names, which is why errorCode is renamed here.
  const texts = { type, failureReason, connectionErrorCode: errorCode, connectionOrigin, acquisitionChannel };
  // The test is for truthiness: an empty text or null must not wipe out the initial value.
  for (const [name, value] of Object.entries(texts)) if (value) properties[name] = value;

  const { history, numberOfFailedKeyloomKeys, isKeyloomKey } = input;
  // Zero is a real count, so this compares with undefined and null instead of testing truthiness
  // as the loop above does.
  if (history !== undefined && history !== null) properties.history = history;
  if (numberOfFailedKeyloomKeys !== undefined)
    properties.numberOfFailedKeyloomKeys = numberOfFailedKeyloomKeys;
  // False is an answer too; only undefined leaves the initial value.
  if (isKeyloomKey !== undefined) properties.isKeyloomKey = toYesOrNo(isKeyloomKey);
}

/** Reports for each setting whether it is set and whether it was inherited from a group. */
function applyConfigSourceProperties(properties: Properties, config: MergedSshConfig): void {
  const tell = convertSourcedFlagToYesOrNo;
  // Each value travels with its source, which tells an own setting from an inherited one. The
  // variables are tested by length because an empty array is truthy.
  Object.assign(properties, {
    snippet: tell(config.startup_snippet, config.startupSnippetSource),
    proxy: tell(config.proxy, config.proxy_source),
    mosh: tell(config.use_mosh, config.useMoshSource),
    environmentVariables: tell(config.env_variables.length > 0, config.envVariablesSource),
    port: tell(config.port, config.portSource),
    charset: tell(config.charset, config.charsetSource),
    theme: tell(config.color_scheme, config.colorSchemeSource),
  });
}
