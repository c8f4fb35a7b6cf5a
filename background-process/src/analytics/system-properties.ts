/*
 * Flattens installation details, stored record counts and parts of the Redux state into one object
 * of properties. It is a pure mapping: the caller gathers the facts beforehand and decides when to
 * build the object anew.
 */
import { convertBooleanToYesOrNo } from "#shared/analytics/flags.ts";
import { getInstallSourceDisplayName } from "#shared/analytics/names.ts";
import { isActiveTeamMember } from "#shared/state/presence.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { type AnalyticsVault, countSharedVaults } from "./names.ts";

/** How many records of each kind are stored. The store counts them without reading them. */
interface RecordCounts {
  hosts: number;
  groups: number;
  snippets: number;
  snippetPackages: number;
  portForwardingRules: number;
  knownHosts: number;
  workspaceTemplates: number;
  uniqueTags: number;
  /**
   * Counted separately and reported beside the totals above; nothing is subtracted from either.
   */
  shared: { hosts: number; groups: number; snippets: number; snippetPackages: number };
}

/**
 * The part of the program's environment that is reported.
 */
interface Installation {
  appVersion: string;
  installSource: string;
  osArch: string;
}

/** A snapshot of facts about the account and its data. */
export interface SystemFacts {
  counts: RecordCounts;
  isSignedIn: boolean;
  /**
   * Reduced to a number before reporting, so vault ids don't end up in the properties.
   */
  vaults: readonly AnalyticsVault[];
  isKeyloomSetUpCompleted: boolean;
}

/** The properties that are added to every event. */
export function getSystemAnalyticsProperties(
  { appVersion, installSource, osArch }: Installation,
  { counts, isSignedIn, vaults, isKeyloomSetUpCompleted }: SystemFacts,
  { sync, presence }: RootState,
) {
  // Before the first sync there is no lastSyncDate, and both sync properties are then left out
  // rather than sent empty. Team members online are counted from presence at the time of the call,
  // so the number ages until the next rebuild. The Keyloom flag stays a boolean, while
  // isAuthorized and the key sync setting are converted to yes or no.
  return {
    platform: "Desktop",
    appVersion,
    appSource: getInstallSourceDisplayName(installSource),
    cpuarchitecture: osArch,
    systemHosts: counts.hosts,
    systemGroups: counts.groups,
    systemSnippets: counts.snippets,
    systemSnippetPackages: counts.snippetPackages,
    systemPortForwardingRules: counts.portForwardingRules,
    systemSharedHosts: counts.shared.hosts,
    systemSharedGroups: counts.shared.groups,
    systemSharedSnippets: counts.shared.snippets,
    systemSharedSnippetPackages: counts.shared.snippetPackages,
    systemTags: counts.uniqueTags,
    systemKnownHosts: counts.knownHosts,
    numberOfSharedVaults: countSharedVaults(vaults),
    isAuthorized: convertBooleanToYesOrNo(isSignedIn),
    numberOfTeamMembersOnline: presence.filter(isActiveTeamMember).length,
    systemWorkspaces: counts.workspaceTemplates,
    ...(sync.lastSyncDate && {
      systemLastSyncDate: sync.lastSyncDate.toISOString(),
      systemSyncKeysAndPasswords: convertBooleanToYesOrNo(sync.syncKeysAndIdentities),
    }),
    systemKeyloomSetUpCompleted: isKeyloomSetUpCompleted,
  };
}
