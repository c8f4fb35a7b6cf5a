/**
 * The sets in which records are synced, in the order in which they are saved. Every name ends in "_set", which the
 * parser of sync errors relies on.
 */
export const SyncSetName = {
  KNOWN_HOSTS: "knownhost_set",
  SSH_KEYS: "sshkey_set",
  IDENTITIES: "identity_set",
  SNIPPETS_PACKAGES: "snippetspackage_set",
  SNIPPETS: "snippet_set",
  PROXIES: "proxy_set",
  SSH_CONFIGS: "sshconfig_set",
  TELNET_CONFIGS: "telnetconfig_set",
  GROUPS: "group_set",
  HOSTS: "host_set",
  TAGS: "tag_set",
  TAGHOSTS: "taghost_set",
  HOST_SNIPPETS: "hostsnippet_set",
  PF_RULES: "pfrule_set",
  PORT_KNOCKINGS: "portknocking_set",
  HOST_CHAINS: "hostchain_set",
  SSH_CONFIG_IDENTITY: "sshconfigidentity_set",
  SSH_CONFIG_IDENTITY_SHARED: "sharedsshconfigidentity_set",
  TELNET_CONFIG_IDENTITY: "telnetconfigidentity_set",
  TELNET_CONFIG_IDENTITY_SHARED: "sharedtelnetconfigidentity_set",
  MULTI_KEYS: "multikey_set",
  SSH_CERTIFICATES: "sshcertificate_set",
} as const;

export type SyncSetName = (typeof SyncSetName)[keyof typeof SyncSetName];
