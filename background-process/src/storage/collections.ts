import { setRelations } from "#shared/records/relations.ts";
import { SyncSetName } from "#shared/records/set-names.ts";

/** How records of one kind are stored, and which of their fields are synced. */
export interface CollectionDefinition {
  /** The kind's name in reports. */
  entityName: string;
  /** The name of its tables, where that is not the collection's own. */
  dbName?: string;
  /** Records of a kind without a sync set never leave the device. */
  nameOfSetInSync?: SyncSetName;
  /** Whether the records are re-encrypted for the server when the account's password changes. */
  useInResetPassword?: boolean;
  /** Whether personal records are only synced while the sync of keys and identities is on. */
  followsKeySync?: boolean;
  /** In schema v5 these are sent outside the encrypted content, like the ids and the vault. */
  commonFields?: readonly string[];
  /** Encrypted on disk and for the server. */
  cryptoFields?: readonly string[];
  /** Encrypted on disk, but sent unencrypted in schema v3. */
  sodiumCryptoFields?: readonly string[];
  /** Stored unencrypted on this device. */
  plainFields?: readonly string[];
  /** Taken from received content, never written into it. */
  extractOnlyPlainFields?: readonly string[];
  /** They run commands or lend keys: an account of schema v5 never takes them in clear, as the service could write them. */
  sealedOnlyFields?: readonly string[];
  /** Only used in schema v3. */
  v3Fields?: readonly string[];
  /** Secret fields that hold an object or a list. */
  serializableFields?: readonly string[];
  /** References that are never synced, each with the collection that it points to. */
  localRelations?: Readonly<Record<string, string>>;
  /** Relations without whose target the record is useless. */
  neededRelations?: readonly string[];
}

/** Fields that don't hold text. Each name has the same meaning in every kind. */
export const fieldTypes: Readonly<Record<string, "number" | "boolean" | "object">> = {
  agent_forwarding: "boolean",
  cursor_blink: "boolean",
  font_size: "number",
  is_forward_ports: "boolean",
  is_visible: "boolean",
  keep_alive_packages: "number",
  local_port: "number",
  port: "number",
  remote_port: "number",
  strict_host_key_check: "boolean",
  timeout: "number",
  use_mosh: "boolean",
  use_ssh_key: "boolean",
  workspaceLayout: "object",
  workspaceTerminals: "object",
};

/**
 * Synced collections come first, in the order in which their sets are saved: targets before the records that refer
 * to them.
 */
const definitions = {
  known_hosts: {
    entityName: "KnownHost",
    nameOfSetInSync: SyncSetName.KNOWN_HOSTS,
    cryptoFields: ["hostnames", "key", "comment"],
    plainFields: ["marker"],
  },
  ssh_keys: {
    entityName: "SSHKey",
    nameOfSetInSync: SyncSetName.SSH_KEYS,
    followsKeySync: true,
    cryptoFields: ["label", "passphrase", "private_key", "public_key"],
  },
  identities: {
    entityName: "Identity",
    nameOfSetInSync: SyncSetName.IDENTITIES,
    followsKeySync: true,
    commonFields: ["keyloom_mode"],
    cryptoFields: ["label", "password", "username"],
    plainFields: ["is_visible"],
    localRelations: { hardware_key: "hardware_keys" },
  },
  snippets_packages: {
    entityName: "SnippetsPackage",
    nameOfSetInSync: SyncSetName.SNIPPETS_PACKAGES,
    cryptoFields: ["label"],
    plainFields: ["analytics_id"],
  },
  snippets: {
    entityName: "Snippet",
    nameOfSetInSync: SyncSetName.SNIPPETS,
    cryptoFields: ["label", "script"],
    plainFields: ["aianalyticsID"],
  },
  proxies: {
    entityName: "Proxy",
    nameOfSetInSync: SyncSetName.PROXIES,
    cryptoFields: ["hostname"],
    plainFields: ["port", "type"],
  },
  ssh_configs: {
    entityName: "SSHConfig",
    nameOfSetInSync: SyncSetName.SSH_CONFIGS,
    // These are sent inside the hosts and groups that own them.
    useInResetPassword: false,
    cryptoFields: ["env_variables"],
    sodiumCryptoFields: ["mosh_server_command"],
    plainFields: ["agent_forwarding", "charset", "color_scheme", "port", "use_mosh"],
    sealedOnlyFields: ["mosh_server_command", "agent_forwarding"],
    v3Fields: [
      "cursor_blink",
      "font_size",
      "is_forward_ports",
      "keep_alive_packages",
      "strict_host_key_check",
      "timeout",
      "use_ssh_key",
    ],
  },
  telnet_configs: {
    entityName: "TelnetConfig",
    nameOfSetInSync: SyncSetName.TELNET_CONFIGS,
    useInResetPassword: false,
    plainFields: ["charset", "color_scheme", "port"],
    v3Fields: ["cursor_blink", "font_size", "keep_alive_packages", "timeout"],
  },
  groups: {
    entityName: "Group",
    nameOfSetInSync: SyncSetName.GROUPS,
    commonFields: ["sharing_mode", "credentials_mode"],
    cryptoFields: ["label"],
  },
  hosts: {
    entityName: "Host",
    nameOfSetInSync: SyncSetName.HOSTS,
    commonFields: ["credentials_mode"],
    cryptoFields: ["address", "label", "cloud_instance_id", "cloud_instance_type"],
    plainFields: ["backspace", "ip_version", "os_name"],
    extractOnlyPlainFields: ["interaction_date"],
  },
  tags: { entityName: "Tag", nameOfSetInSync: SyncSetName.TAGS, cryptoFields: ["label"] },
  taghosts: {
    entityName: "TagHost",
    dbName: "tag_hosts",
    nameOfSetInSync: SyncSetName.TAGHOSTS,
    useInResetPassword: false,
    neededRelations: ["tag", "host"],
  },
  host_snippets: {
    entityName: "HostSnippet",
    nameOfSetInSync: SyncSetName.HOST_SNIPPETS,
    useInResetPassword: false,
    neededRelations: ["host", "snippet"],
  },
  pf_rules: {
    entityName: "PFRule",
    nameOfSetInSync: SyncSetName.PF_RULES,
    cryptoFields: ["bound_address", "hostname", "label"],
    plainFields: ["local_port", "pf_type", "remote_port"],
    neededRelations: ["host"],
  },
  // This program has no port knocking; it only preserves the records that other devices have stored.
  port_knockings: {
    entityName: "PortKnocking",
    nameOfSetInSync: SyncSetName.PORT_KNOCKINGS,
    useInResetPassword: false,
  },
  host_chains: {
    entityName: "HostChain",
    nameOfSetInSync: SyncSetName.HOST_CHAINS,
    useInResetPassword: false,
    neededRelations: ["ssh_config"],
  },
  ssh_config_identities: {
    entityName: "SSHConfigIdentity",
    nameOfSetInSync: SyncSetName.SSH_CONFIG_IDENTITY,
    useInResetPassword: false,
    followsKeySync: true,
    neededRelations: ["ssh_config", "identity"],
  },
  ssh_config_identities_shared: {
    entityName: "SharedSSHConfigIdentity",
    nameOfSetInSync: SyncSetName.SSH_CONFIG_IDENTITY_SHARED,
    useInResetPassword: false,
    followsKeySync: true,
    neededRelations: ["ssh_config", "identity"],
  },
  telnet_config_identities: {
    entityName: "TelnetConfigIdentity",
    nameOfSetInSync: SyncSetName.TELNET_CONFIG_IDENTITY,
    useInResetPassword: false,
    followsKeySync: true,
    neededRelations: ["telnet_config", "identity"],
  },
  telnet_config_identities_shared: {
    entityName: "SharedTelnetConfigIdentity",
    nameOfSetInSync: SyncSetName.TELNET_CONFIG_IDENTITY_SHARED,
    useInResetPassword: false,
    followsKeySync: true,
    neededRelations: ["telnet_config", "identity"],
  },
  multi_keys: {
    entityName: "MultiKey",
    nameOfSetInSync: SyncSetName.MULTI_KEYS,
    cryptoFields: ["username"],
  },
  ssh_certificates: {
    entityName: "SSHCertificate",
    nameOfSetInSync: SyncSetName.SSH_CERTIFICATES,
    followsKeySync: true,
    cryptoFields: ["certificate", "label"],
    neededRelations: ["ssh_key"],
  },
  aws_configs: {
    entityName: "AwsConfig",
    cryptoFields: ["accessKeyId", "secretAccessKey"],
    plainFields: ["region", "ipAddressType", "serviceType"],
    localRelations: { group: "groups" },
    neededRelations: ["group"],
  },
  azure_configs: {
    entityName: "AzureConfig",
    cryptoFields: ["tenant_id", "client_id", "client_secret"],
    localRelations: { group: "groups" },
    neededRelations: ["group"],
  },
  digitalocean_configs: {
    entityName: "DigitalOceanConfig",
    cryptoFields: ["token"],
    localRelations: { group: "groups" },
    neededRelations: ["group"],
  },
  hardware_keys: {
    entityName: "HardwareKey",
    cryptoFields: ["label", "public_key", "credentialId"],
    plainFields: ["storage"],
  },
  host_latest_activities: {
    entityName: "HostLatestActivity",
    plainFields: ["latest_used_protocol"],
    localRelations: { host: "hosts", latest_used_identity: "identities" },
    neededRelations: ["host"],
  },
  workspace_templates: {
    entityName: "WorkspaceTemplate",
    cryptoFields: ["label", "workspaceTerminals"],
    plainFields: ["viewMode", "workspaceLayout"],
    serializableFields: ["workspaceTerminals"],
  },
} satisfies Record<string, CollectionDefinition>;

type Definitions = typeof definitions;
export type CollectionName = keyof Definitions;
export type SyncedCollectionName = {
  [Name in CollectionName]: Definitions[Name] extends { nameOfSetInSync: SyncSetName } ? Name : never;
}[CollectionName];

export const collectionDefinitions: Readonly<Record<CollectionName, CollectionDefinition>> = definitions;

export const collectionNames = Object.keys(definitions) as CollectionName[];

export const syncedCollectionNames = collectionNames.filter(
  (name) => collectionDefinitions[name].nameOfSetInSync,
) as SyncedCollectionName[];

/** The fields of a kind that are its own: neither ids, nor vault, nor relations. */
export function ownFields(definition: CollectionDefinition): string[] {
  const { commonFields, cryptoFields, sodiumCryptoFields, plainFields, v3Fields } = definition;
  return [commonFields, cryptoFields, sodiumCryptoFields, plainFields, v3Fields].flatMap(
    (names) => names ?? [],
  );
}

/** For each collection, the collection that each of its relations points to. */
export const relationsOf = Object.fromEntries(
  collectionNames.map((name) => {
    const { nameOfSetInSync, localRelations } = collectionDefinitions[name];
    const synced = Object.entries(nameOfSetInSync ? setRelations[nameOfSetInSync] : {}).map(
      ([field, set]) => [
        field,
        collectionNames.find((other) => collectionDefinitions[other].nameOfSetInSync === set),
      ],
    );
    return [name, { ...Object.fromEntries(synced), ...localRelations }];
  }),
) as Readonly<Record<CollectionName, Readonly<Record<string, CollectionName>>>>;

/** For each collection, the relations that point to it. */
export const relationsInto = Object.fromEntries(
  collectionNames.map((target) => [
    target,
    collectionNames.flatMap((name) =>
      Object.entries(relationsOf[name])
        .filter(([, into]) => into === target)
        .map(([relation]) => ({ name, relation })),
    ),
  ]),
) as unknown as Readonly<Record<CollectionName, readonly { name: CollectionName; relation: string }[]>>;
