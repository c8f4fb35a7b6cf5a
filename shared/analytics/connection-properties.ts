/*
 * Builds the properties of connection events and derives single values for them from hosts, merged
 * SSH settings and workspaces. A set of defaults from `createEmptyConnectionAnalyticsProperties`
 * can be filled in and then passed to one of the three `to…Properties` functions, which drop,
 * rename or default what their event needs. These functions copy their input and leave it
 * unchanged. The smaller helpers turn a setting into a flag, a count or a fixed word.
 */
import * as z from "zod/mini";
import type { Host } from "../records/host.ts";
import type { MergedSshConfig } from "../records/merged-ssh-config.ts";
import { convertSourcedFlagToYesOrNo, toYesOrNo } from "./flags.ts";

/** What is known of a connection before its host is looked at. */
interface ConnectionBasics {
  connectionID?: string;
  cloudIntegration?: string | null;
  wizardID?: string;
  theme?: string;
  terminalTheme?: string;
  isWorkspace?: string;
  workspaceTemplateID?: string;
  vaultID?: number | null;
}

/** All properties of connection events; each event carries a subset. */
export type ConnectionProperties = ReturnType<typeof createEmptyConnectionAnalyticsProperties> &
  Record<string, unknown>;

const protocolTypes = new Map([
  ["ssh", "SSH"],
  ["telnet", "Telnet"],
  ["mosh", "Mosh"],
  ["local", "Local"],
  ["stream", "LiveTerminal"],
  ["serial", "Serial"],
]);

/** The properties that a connection event may carry, all without a value. */
const blankConnectionEventProperties = {
  type: undefined,
  hostChain: undefined,
  agentForwarding: undefined,
  addressType: undefined,
  isSharedEntityOwner: undefined,
  isLocationTrackingEnabled: undefined,
  sepkey: undefined,
  connectionOrigin: undefined,
  connectionID: undefined,
  credentialsSharingMode: undefined,
  isWorkspace: undefined,
};

/**
 * Counts start at 0 and flags at "no", so a property that is not filled in later still reads as
 * "not used". The basics are passed on as they are and may be undefined. `ConnectionProperties` is
 * derived from this return type, so a new field here also widens that type.
 */
export function createEmptyConnectionAnalyticsProperties(basics: ConnectionBasics) {
  const { connectionID, cloudIntegration, wizardID, theme, terminalTheme } = basics;
  const { isWorkspace, workspaceTemplateID, vaultID } = basics;
  return {
    connectionID,
    cloudIntegration,
    wizardID,
    theme,
    terminalTheme,
    isWorkspace,
    workspaceTemplateID,
    vaultID,
    hostsInChain: 0,
    numberOfTags: 0,
    numberOfEnvironmentVariables: 0,
    numberOfFailedKeyloomKeys: 0,
    isSharedEntity: "no",
    snippet: "no",
    proxy: "no",
    mosh: "no",
    environmentVariables: "no",
    port: "no",
    charset: "no",
    username: "no",
    hostChain: "no",
    label: "no",
    startupApplication: "no",
    startupDirectory: "no",
    isKeyloomKey: "no",
    agentForwarding: "disabled",
    credentials: [] as string[],
    parentGroup: "None",
    backspace: "default",
  };
}

export function toConnectionInitiatedProperties(properties: Record<string, unknown>) {
  const { failureReason: _, ...rest } = properties;
  // The order of the spreads matters: given values replace the blanks, and keys without a value
  // stay present as undefined. `history` comes last so that a missing one becomes 0, while 4 stays
  // 4.
  return { ...blankConnectionEventProperties, ...rest, history: properties.history ?? 0 };
}

export function toConnectionEstablishedProperties(properties: Record<string, unknown>) {
  // `history` is taken out along with the failure reason, so it is absent from the result and not
  // merely undefined.
  const { failureReason: _, history: __, ...rest } = properties;
  return { ...blankConnectionEventProperties, ...rest, isKeyloomKey: properties.isKeyloomKey ?? "no" };
}

export function toConnectionFailedProperties(properties: Record<string, unknown>) {
  // The two server fields are taken out of `rest` because they return below under lower-case
  // names; left in, they would appear twice.
  const { history: _, sshServer, sshServerComment, ...rest } = properties;
  return {
    ...blankConnectionEventProperties,
    connectionErrorCode: undefined,
    ...rest,
    failureReason: properties.failureReason ?? "Unknown Error",
    numberOfFailedKeyloomKeys: properties.numberOfFailedKeyloomKeys ?? 0,
    sshserver: sshServer,
    sshserverComment: sshServerComment,
  };
}

export function getHostChainAnalyticsFlag({ host_chain, host_chain_source }: MergedSshConfig) {
  // An empty chain counts as no chain, but the source is checked first: with the source "parent"
  // the answer is "inherited" even if the chain is empty.
  return convertSourcedFlagToYesOrNo(host_chain && host_chain.hosts_chain.length > 0, host_chain_source);
}

/** A user name that comes from a keychain identity does not count. */
export function getUsernameAnalyticsFlag({ identity }: MergedSshConfig) {
  return identity.is_visible
    ? "no"
    : convertSourcedFlagToYesOrNo(identity.username !== "", identity.usernameSource);
}

export function getEnvironmentVariablesCount({ env_variables }: MergedSshConfig): number {
  return env_variables.length;
}

export function getHostsInChainCount(host: Host): number {
  return host.getHostChainCount();
}

/**
 * The length of `parentGroups` is the depth: one group means that the host lies directly in a root
 * group, two or more that it lies in a nested one.
 */
export function getParentGroupKind({ parentGroups }: Host): "None" | "Root" | "Nested" {
  if (parentGroups.length === 0) return "None";
  return parentGroups.length === 1 ? "Root" : "Nested";
}

export function getAddressType(address: string): "IPv4" | "IPv6" | "hostname" {
  // Nothing checks that the rest is a valid host name; "hostname" covers whatever neither parser
  // accepts.
  if (z.ipv4().safeParse(address).success) return "IPv4";
  return z.ipv6().safeParse(address).success ? "IPv6" : "hostname";
}

export function protocolToType(protocol: string | null | undefined): string | null {
  // A missing or unlisted protocol gives null.
  return protocolTypes.get(protocol ?? "") ?? null;
}

/**
 * Codes other than 1 and 2, and a missing code, give the same text that
 * `toConnectionFailedProperties` uses as its default.
 */
export function convertErrorTypeToFailureReason(errorType: number | null | undefined): string {
  if (errorType === 1) return "Network Error";
  return errorType === 2 ? "Connection Error" : "Unknown Error";
}

export function getWorkspaceAnalyticsPropertiesFromConnection(
  connection?: { isWorkspaceConnection: boolean; workspaceTemplateLocalId?: number | null } | null,
) {
  return workspaceProperties(connection?.isWorkspaceConnection, connection?.workspaceTemplateLocalId);
}

export function getWorkspaceAnalyticsProperties(workspace?: { templateId?: number | null } | null) {
  return workspaceProperties(workspace, workspace?.templateId);
}

function workspaceProperties(isWorkspace: unknown, templateId: number | null | undefined) {
  // `isWorkspace` is judged by truthiness, so callers may pass a flag or the workspace object
  // itself. A template id of 0 still becomes "0", because `?.` skips just null and undefined.
  return { isWorkspace: toYesOrNo(isWorkspace), workspaceTemplateID: templateId?.toString() };
}
