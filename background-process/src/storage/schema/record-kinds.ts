import type { BaseFields } from "#shared/records/base-entity.ts";
import type {
  AwsConfigFields,
  AzureConfigFields,
  DigitalOceanConfigFields,
} from "#shared/records/cloud-config.ts";
import type { GroupFields } from "#shared/records/group.ts";
import type { HardwareKeyFields } from "#shared/records/hardware-key.ts";
import type { HostFields } from "#shared/records/host.ts";
import type { HostLatestActivityFields } from "#shared/records/host-latest-activity.ts";
import type { IdentityFields } from "#shared/records/identity.ts";
import type { KnownHostFields } from "#shared/records/known-host.ts";
import type { LegacyHostChainFields } from "#shared/records/legacy-host-chain.ts";
import type { MultiKeyFields } from "#shared/records/multi-key.ts";
import type { PortForwardingRuleFields } from "#shared/records/port-forwarding-rule.ts";
import type { ProxyFields } from "#shared/records/proxy.ts";
import type { SetRelations } from "#shared/records/relations.ts";
import { SyncSetName } from "#shared/records/set-names.ts";
import type { SnippetFields } from "#shared/records/snippet.ts";
import type { SnippetsPackageFields } from "#shared/records/snippets-package.ts";
import type { SshCertificateFields } from "#shared/records/ssh-certificate.ts";
import type { SshConfigFields } from "#shared/records/ssh-config.ts";
import type { SshKeyFields } from "#shared/records/ssh-key.ts";
import type { TelnetConfigFields } from "#shared/records/telnet-config.ts";
import type { WorkspaceTemplateFields } from "#shared/workspaces/workspace-template.ts";
import { elsewhere, type FieldsOf, flag, localReferenceTo, number, object, text } from "./record-fields.ts";

/** The records of each collection. Links between records have no fields but their relations. */
interface Records {
  known_hosts: KnownHostFields;
  ssh_keys: SshKeyFields;
  identities: IdentityFields;
  snippets_packages: SnippetsPackageFields;
  snippets: SnippetFields;
  proxies: ProxyFields;
  ssh_configs: SshConfigFields;
  telnet_configs: TelnetConfigFields;
  groups: GroupFields;
  hosts: HostFields;
  tags: BaseFields & { label: string };
  taghosts: BaseFields;
  host_snippets: BaseFields;
  pf_rules: PortForwardingRuleFields;
  port_knockings: BaseFields;
  host_chains: LegacyHostChainFields;
  ssh_config_identities: BaseFields;
  ssh_config_identities_shared: BaseFields;
  telnet_config_identities: BaseFields;
  telnet_config_identities_shared: BaseFields;
  multi_keys: MultiKeyFields;
  ssh_certificates: SshCertificateFields;
  aws_configs: AwsConfigFields & OfGroup;
  azure_configs: AzureConfigFields & OfGroup;
  digitalocean_configs: DigitalOceanConfigFields & OfGroup;
  hardware_keys: HardwareKeyFields;
  host_latest_activities: HostLatestActivityFields;
  workspace_templates: WorkspaceTemplateFields;
}

interface OfGroup {
  group: GroupFields;
}

export type CollectionName = keyof Records;

/** The set in which the records of a collection are synced. Those of the others never leave the device. */
export const sets = {
  known_hosts: SyncSetName.KNOWN_HOSTS,
  ssh_keys: SyncSetName.SSH_KEYS,
  identities: SyncSetName.IDENTITIES,
  snippets_packages: SyncSetName.SNIPPETS_PACKAGES,
  snippets: SyncSetName.SNIPPETS,
  proxies: SyncSetName.PROXIES,
  ssh_configs: SyncSetName.SSH_CONFIGS,
  telnet_configs: SyncSetName.TELNET_CONFIGS,
  groups: SyncSetName.GROUPS,
  hosts: SyncSetName.HOSTS,
  tags: SyncSetName.TAGS,
  taghosts: SyncSetName.TAGHOSTS,
  host_snippets: SyncSetName.HOST_SNIPPETS,
  pf_rules: SyncSetName.PF_RULES,
  port_knockings: SyncSetName.PORT_KNOCKINGS,
  host_chains: SyncSetName.HOST_CHAINS,
  ssh_config_identities: SyncSetName.SSH_CONFIG_IDENTITY,
  ssh_config_identities_shared: SyncSetName.SSH_CONFIG_IDENTITY_SHARED,
  telnet_config_identities: SyncSetName.TELNET_CONFIG_IDENTITY,
  telnet_config_identities_shared: SyncSetName.TELNET_CONFIG_IDENTITY_SHARED,
  multi_keys: SyncSetName.MULTI_KEYS,
  ssh_certificates: SyncSetName.SSH_CERTIFICATES,
} satisfies Partial<Record<CollectionName, SyncSetName>>;

export type SyncedCollectionName = keyof typeof sets;
/** Synced relations stand in `setRelations`, since the service must know them, too. */
type SyncedRelation<Name> = Name extends SyncedCollectionName
  ? keyof SetRelations[(typeof sets)[Name]]
  : never;

export interface Definition<FieldName> {
  /** The kind's name in reports. */
  readonly entityName: string;
  /** The name of its tables, where that is not the collection's own. */
  readonly dbName?: string;
  /** Whether the records are re-encrypted for the service when the account's password changes. */
  readonly useInResetPassword?: boolean;
  /** Whether personal records are only synced while the sync of keys and identities is on. */
  readonly followsKeySync?: boolean;
  /**
   * Fields that run commands or lend keys. An account of schema v5 never takes them in clear, as the service could write
   * them.
   */
  readonly sealedOnlyFields?: readonly FieldName[];
  /** Relations without whose target the record is useless. */
  readonly neededRelations?: readonly string[];
}

/**
 * Synced collections come first, in the order in which their sets are saved: targets before the records that refer
 * to them.
 */
export const definitions = {
  known_hosts: {
    entityName: "KnownHost",
    fields: { hostnames: text.crypto, key: text.crypto, comment: text.crypto, marker: text.plain },
  },
  ssh_keys: {
    entityName: "SSHKey",
    followsKeySync: true,
    fields: {
      label: text.crypto,
      passphrase: text.crypto,
      private_key: text.crypto,
      public_key: text.crypto,
      certificates: elsewhere,
    },
  },
  identities: {
    entityName: "Identity",
    followsKeySync: true,
    fields: {
      keyloom_mode: text.common,
      label: text.crypto,
      password: text.crypto,
      username: text.crypto,
      is_visible: flag.plain,
      hardware_key: localReferenceTo("hardware_keys"),
    },
  },
  snippets_packages: {
    entityName: "SnippetsPackage",
    fields: { label: text.crypto, analytics_id: text.plain, snippets_count: elsewhere },
  },
  snippets: {
    entityName: "Snippet",
    fields: {
      label: text.crypto,
      script: text.crypto,
      aianalyticsID: text.plain,
      targetHosts: elsewhere,
    },
  },
  proxies: {
    entityName: "Proxy",
    fields: { hostname: text.crypto, port: number.plain, type: text.plain },
  },
  ssh_configs: {
    entityName: "SSHConfig",
    // SSH settings are sent inside the hosts and groups that own them.
    useInResetPassword: false,
    fields: {
      env_variables: text.crypto,
      mosh_server_command: text.sodiumCrypto,
      agent_forwarding: flag.plain,
      charset: text.plain,
      color_scheme: text.plain,
      port: number.plain,
      use_mosh: flag.plain,
      cursor_blink: flag.v3,
      font_size: number.v3,
      is_forward_ports: flag.v3,
      keep_alive_packages: number.v3,
      strict_host_key_check: flag.v3,
      timeout: number.v3,
      use_ssh_key: flag.v3,
      identity: elsewhere,
      host_chain: elsewhere,
      // The relation `proxycommand` names it.
      proxy: elsewhere,
    },
    sealedOnlyFields: ["mosh_server_command", "agent_forwarding"],
  },
  telnet_configs: {
    entityName: "TelnetConfig",
    useInResetPassword: false,
    fields: {
      charset: text.plain,
      color_scheme: text.plain,
      port: number.plain,
      cursor_blink: flag.v3,
      font_size: number.v3,
      keep_alive_packages: number.v3,
      timeout: number.v3,
      identity: elsewhere,
    },
  },
  groups: {
    entityName: "Group",
    fields: {
      sharing_mode: text.common,
      credentials_mode: text.common,
      label: text.crypto,
      cloud_config: elsewhere,
    },
  },
  hosts: {
    entityName: "Host",
    fields: {
      credentials_mode: text.common,
      address: text.crypto,
      label: text.crypto,
      cloud_instance_id: text.crypto,
      cloud_instance_type: text.crypto,
      backspace: text.plain,
      ip_version: text.plain,
      os_name: text.plain,
      interaction_date: text.extractOnlyPlain,
      tags: elsewhere,
      icon: elsewhere,
      connectionPath: elsewhere,
    },
  },
  tags: { entityName: "Tag", fields: { label: text.crypto } },
  taghosts: {
    entityName: "TagHost",
    dbName: "tag_hosts",
    useInResetPassword: false,
    fields: {},
    neededRelations: ["tag", "host"],
  },
  host_snippets: {
    entityName: "HostSnippet",
    useInResetPassword: false,
    fields: {},
    neededRelations: ["host", "snippet"],
  },
  pf_rules: {
    entityName: "PFRule",
    fields: {
      bound_address: text.crypto,
      hostname: text.crypto,
      label: text.crypto,
      local_port: number.plain,
      pf_type: text.plain,
      remote_port: number.plain,
      status: elsewhere,
      interaction_date: elsewhere,
    },
    neededRelations: ["host"],
  },
  // This program has no port knocking; it only preserves the records that other devices have stored.
  port_knockings: {
    entityName: "PortKnocking",
    useInResetPassword: false,
    fields: {},
  },
  host_chains: {
    entityName: "HostChain",
    useInResetPassword: false,
    fields: {},
    neededRelations: ["ssh_config"],
  },
  ssh_config_identities: {
    entityName: "SSHConfigIdentity",
    useInResetPassword: false,
    followsKeySync: true,
    fields: {},
    neededRelations: ["ssh_config", "identity"],
  },
  ssh_config_identities_shared: {
    entityName: "SharedSSHConfigIdentity",
    useInResetPassword: false,
    followsKeySync: true,
    fields: {},
    neededRelations: ["ssh_config", "identity"],
  },
  telnet_config_identities: {
    entityName: "TelnetConfigIdentity",
    useInResetPassword: false,
    followsKeySync: true,
    fields: {},
    neededRelations: ["telnet_config", "identity"],
  },
  telnet_config_identities_shared: {
    entityName: "SharedTelnetConfigIdentity",
    useInResetPassword: false,
    followsKeySync: true,
    fields: {},
    neededRelations: ["telnet_config", "identity"],
  },
  multi_keys: {
    entityName: "MultiKey",
    fields: { username: text.crypto },
  },
  ssh_certificates: {
    entityName: "SSHCertificate",
    followsKeySync: true,
    // The relation `ssh_key` names the key.
    fields: { certificate: text.crypto, label: text.crypto, ssh_key_id: elsewhere },
    neededRelations: ["ssh_key"],
  },
  aws_configs: {
    entityName: "AwsConfig",
    fields: {
      accessKeyId: text.crypto,
      secretAccessKey: text.crypto,
      region: text.plain,
      ipAddressType: text.plain,
      serviceType: text.plain,
      group: localReferenceTo("groups"),
    },
    neededRelations: ["group"],
  },
  azure_configs: {
    entityName: "AzureConfig",
    fields: {
      tenant_id: text.crypto,
      client_id: text.crypto,
      client_secret: text.crypto,
      group: localReferenceTo("groups"),
    },
    neededRelations: ["group"],
  },
  digitalocean_configs: {
    entityName: "DigitalOceanConfig",
    fields: { token: text.crypto, group: localReferenceTo("groups") },
    neededRelations: ["group"],
  },
  hardware_keys: {
    entityName: "HardwareKey",
    fields: {
      label: text.crypto,
      public_key: text.crypto,
      credentialId: text.crypto,
      storage: text.plain,
    },
  },
  host_latest_activities: {
    entityName: "HostLatestActivity",
    fields: {
      latest_used_protocol: text.plain,
      host: localReferenceTo("hosts"),
      latest_used_identity: localReferenceTo("identities"),
    },
    neededRelations: ["host"],
  },
  workspace_templates: {
    entityName: "WorkspaceTemplate",
    fields: {
      label: text.crypto,
      workspaceTerminals: object.crypto,
      viewMode: text.plain,
      workspaceLayout: object.plain,
    },
  },
} satisfies {
  [Name in CollectionName]: Definition<keyof Records[Name]> & {
    readonly fields: FieldsOf<Records[Name], SyncedRelation<Name>, CollectionName>;
  };
};
