import type { CollectionName } from "../schema/collection-definitions.ts";

export type Relation = readonly [name: CollectionName, relation: string];

/** The relations through which an identity is used. */
export const identityUses: readonly Relation[] = [
  ["ssh_config_identities", "identity"],
  ["ssh_config_identities_shared", "identity"],
  ["telnet_config_identities", "identity"],
  ["telnet_config_identities_shared", "identity"],
  ["proxies", "identity"],
];

/** The kinds of records that are parts of others, and the relations by which these hold them. */
export const partRelations: Partial<Record<CollectionName, readonly Relation[]>> = {
  ssh_configs: [
    ["hosts", "ssh_config"],
    ["groups", "ssh_config"],
  ],
  telnet_configs: [
    ["hosts", "telnet_config"],
    ["groups", "telnet_config"],
  ],
  proxies: [["ssh_configs", "proxycommand"]],
  identities: identityUses,
};
