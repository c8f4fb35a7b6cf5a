import { SyncSetName } from "./set-names.ts";
import { DEFAULT_TEAM_VAULT_KEY, type VaultConfig, vaultKeyOf } from "./vault.ts";

type Relations = Readonly<Record<string, SyncSetName>>;

const configLink = { identity: SyncSetName.IDENTITIES };

/**
 * For each set, which fields refer to a record of which other set. A reference is sent as the target's server id
 * or, while the target has none, as a text such as "sshconfig_set/12"; `hosts_chain` is a list of these.
 */
const relations = {
  [SyncSetName.KNOWN_HOSTS]: {},
  [SyncSetName.SSH_KEYS]: {},
  [SyncSetName.IDENTITIES]: { ssh_key: SyncSetName.SSH_KEYS },
  [SyncSetName.SNIPPETS_PACKAGES]: {},
  [SyncSetName.SNIPPETS]: { package: SyncSetName.SNIPPETS_PACKAGES },
  [SyncSetName.PROXIES]: { identity: SyncSetName.IDENTITIES },
  [SyncSetName.SSH_CONFIGS]: {
    startup_snippet: SyncSetName.SNIPPETS,
    proxycommand: SyncSetName.PROXIES,
  },
  [SyncSetName.TELNET_CONFIGS]: { startup_snippet: SyncSetName.SNIPPETS },
  [SyncSetName.GROUPS]: {
    parent_group: SyncSetName.GROUPS,
    ssh_config: SyncSetName.SSH_CONFIGS,
    telnet_config: SyncSetName.TELNET_CONFIGS,
  },
  [SyncSetName.HOSTS]: {
    group: SyncSetName.GROUPS,
    ssh_config: SyncSetName.SSH_CONFIGS,
    telnet_config: SyncSetName.TELNET_CONFIGS,
  },
  [SyncSetName.TAGS]: {},
  [SyncSetName.TAGHOSTS]: { tag: SyncSetName.TAGS, host: SyncSetName.HOSTS },
  [SyncSetName.HOST_SNIPPETS]: { host: SyncSetName.HOSTS, snippet: SyncSetName.SNIPPETS },
  [SyncSetName.PF_RULES]: { host: SyncSetName.HOSTS },
  [SyncSetName.PORT_KNOCKINGS]: {},
  [SyncSetName.HOST_CHAINS]: { ssh_config: SyncSetName.SSH_CONFIGS, hosts_chain: SyncSetName.HOSTS },
  [SyncSetName.SSH_CONFIG_IDENTITY]: { ssh_config: SyncSetName.SSH_CONFIGS, ...configLink },
  [SyncSetName.SSH_CONFIG_IDENTITY_SHARED]: { ssh_config: SyncSetName.SSH_CONFIGS, ...configLink },
  [SyncSetName.TELNET_CONFIG_IDENTITY]: { telnet_config: SyncSetName.TELNET_CONFIGS, ...configLink },
  [SyncSetName.TELNET_CONFIG_IDENTITY_SHARED]: { telnet_config: SyncSetName.TELNET_CONFIGS, ...configLink },
  [SyncSetName.MULTI_KEYS]: {},
  [SyncSetName.SSH_CERTIFICATES]: { ssh_key: SyncSetName.SSH_KEYS },
} satisfies Record<SyncSetName, Relations>;

export type SetRelations = typeof relations;
export const setRelations: Readonly<Record<SyncSetName, Relations>> = relations;

/**
 * Records that only say something about another one, each with the relation that names it. They count only in that
 * one's vault: else whoever shares any vault with somebody could send their connections through another machine.
 */
export const subjectRelations: Readonly<Partial<Record<SyncSetName, string>>> = {
  [SyncSetName.HOST_SNIPPETS]: "snippet",
  [SyncSetName.HOST_CHAINS]: "ssh_config",
  [SyncSetName.SSH_CONFIG_IDENTITY]: "ssh_config",
  [SyncSetName.SSH_CONFIG_IDENTITY_SHARED]: "ssh_config",
  [SyncSetName.TELNET_CONFIG_IDENTITY]: "telnet_config",
  [SyncSetName.TELNET_CONFIG_IDENTITY_SHARED]: "telnet_config",
  [SyncSetName.SSH_CERTIFICATES]: "ssh_key",
};

/** The exception: a user's own links count in their personal vault, wherever the settings lie. */
export const ownLinkSets: ReadonlySet<SyncSetName> = new Set([
  SyncSetName.SSH_CONFIG_IDENTITY,
  SyncSetName.TELNET_CONFIG_IDENTITY,
]);

/**
 * Relations that never lead into another vault. Through them, a host would log in with passwords that were saved for
 * somebody else's hosts, or stand among these.
 */
export const homeRelations: Readonly<Partial<Record<SyncSetName, readonly string[]>>> = {
  [SyncSetName.SNIPPETS]: ["package"],
  [SyncSetName.GROUPS]: ["parent_group", "ssh_config", "telnet_config"],
  [SyncSetName.HOSTS]: ["group", "ssh_config", "telnet_config"],
};

/** The group or package in which a record lies. It holds only what is in its own vault. */
export const placeRelations: Readonly<Partial<Record<SyncSetName, string>>> = {
  [SyncSetName.SNIPPETS]: "package",
  [SyncSetName.GROUPS]: "parent_group",
  [SyncSetName.HOSTS]: "group",
};

/**
 * Naming a host or a tag gives nothing away. A jump host that is left out would be bypassed, so connections refuse those of
 * other vaults.
 */
const harmlessTargets: ReadonlySet<SyncSetName> = new Set([SyncSetName.HOSTS, SyncSetName.TAGS]);

/**
 * Records that do something on a host with the user's own login, so a shared one may name only a host of its own
 * vault.
 */
const hostUsers: ReadonlySet<SyncSetName> = new Set([SyncSetName.HOST_SNIPPETS, SyncSetName.PF_RULES]);

/**
 * Whether what a record names through a relation can count for it, as far as their vaults tell. In a shared vault, a
 * record uses only what lies there or in the user's personal vault: else whoever edits any vault of a user could have the
 * logins of all others sent to a machine of their own, also after they have lost every right to those.
 */
export function mayLeadTo(
  set: SyncSetName,
  relation: string,
  record: Partial<VaultConfig>,
  target: Partial<VaultConfig>,
): boolean {
  const [from, to] = [vaultKeyOf(record), vaultKeyOf(target)];
  if (from === to) return true;
  const usesHost = relation === "host" && hostUsers.has(set);
  if (from === null) return placeRelations[set] !== relation;
  if (to === null) return placeRelations[set] !== relation && !usesHost;
  // Only records that no service has seen yet lack the key of the team's default vault.
  if (from === DEFAULT_TEAM_VAULT_KEY || to === DEFAULT_TEAM_VAULT_KEY) return true;
  return harmlessTargets.has(setRelations[set][relation]!) && !usesHost;
}

/** Refers, within a push, to a record that the server does not know yet. */
export function relationText(set: SyncSetName, localId: number): string {
  return `${set}/${localId}`;
}
