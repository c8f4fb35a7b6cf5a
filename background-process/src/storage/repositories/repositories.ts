import type { GroupFields } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { HostLatestActivityFields } from "#shared/records/host-latest-activity.ts";
import type { KnownHostFields } from "#shared/records/known-host.ts";
import type { MultiKeyFields } from "#shared/records/multi-key.ts";
import type { PortForwardingRuleFields } from "#shared/records/port-forwarding-rule.ts";
import type { ProxyFields } from "#shared/records/proxy.ts";
import type { SnippetsPackageFields } from "#shared/records/snippets-package.ts";
import type { SshCertificateFields } from "#shared/records/ssh-certificate.ts";
import type { SshKeyFields } from "#shared/records/ssh-key.ts";
import type { TelnetConfigFields } from "#shared/records/telnet-config.ts";
import { RecordDatabase } from "../collections/record-database.ts";
import type { Reference } from "../relations/reference.ts";
import { CloudConfigsRepository } from "./cloud-configs-repository.ts";
import { ConfigIdentitiesRepository } from "./config-identities-repository.ts";
import { EntityRepository } from "./entity-repository.ts";
import { HardwareKeyRepository } from "./hardware-key-repository.ts";
import { HostChainsRepository } from "./host-chains-repository.ts";
import { HostSnippetsRepository } from "./host-snippets-repository.ts";
import { HostsRepository } from "./hosts-repository.ts";
import { IdentitiesRepository } from "./identities-repository.ts";
import { SnippetsRepository } from "./snippets-repository.ts";
import { SshConfigsRepository } from "./ssh-configs-repository.ts";
import { TagHostsRepository } from "./tag-hosts-repository.ts";
import { TagsRepository } from "./tags-repository.ts";
import { WorkspaceTemplatesRepository } from "./workspace-templates-repository.ts";

/** One repository for each collection. */
export abstract class Repositories extends RecordDatabase {
  readonly groupsRepository = new EntityRepository<GroupFields>("groups", this);
  readonly hostsRepository = new HostsRepository("hosts", this);
  readonly identitiesRepository = new IdentitiesRepository("identities", this);
  readonly sshConfigsRepository = new SshConfigsRepository("ssh_configs", this);
  readonly telnetConfigsRepository = new EntityRepository<TelnetConfigFields>("telnet_configs", this);
  readonly proxiesRepository = new EntityRepository<ProxyFields>("proxies", this);
  readonly sshKeysRepository = new EntityRepository<SshKeyFields>("ssh_keys", this);
  readonly sshCertificatesRepository = new EntityRepository<SshCertificateFields>("ssh_certificates", this);
  readonly tagsRepository = new TagsRepository("tags", this);
  readonly tagHostsRepository = new TagHostsRepository(this, this.tagsRepository);
  readonly hostSnippetsRepository = new HostSnippetsRepository("host_snippets", this);
  readonly snippetsRepository = new SnippetsRepository(this, this.hostSnippetsRepository);
  readonly snippetsPackagesRepository = new EntityRepository<SnippetsPackageFields>(
    "snippets_packages",
    this,
  );
  readonly pfRulesRepository = new EntityRepository<PortForwardingRuleFields>("pf_rules", this);
  readonly knownHostsRepository = new EntityRepository<KnownHostFields>("known_hosts", this);
  readonly hostLatestActivitiesRepository = new EntityRepository<HostLatestActivityFields>(
    "host_latest_activities",
    this,
  );
  readonly hostChainsRepository = new HostChainsRepository("host_chains", this);
  readonly workspaceTemplatesRepository = new WorkspaceTemplatesRepository(this, (host) =>
    this.getHost(host),
  );
  readonly cloudConfigRepository = new CloudConfigsRepository(this);
  readonly multiKeysRepository = new EntityRepository<MultiKeyFields>("multi_keys", this);
  readonly hardwareKeyRepository = new HardwareKeyRepository("hardware_keys", this);

  /** The user's own links, and those that a team shares. */
  readonly sshConfigIdentitiesRepository = new ConfigIdentitiesRepository(
    "ssh_config_identities",
    "ssh_config",
    this,
  );
  readonly sharedSshConfigIdentitiesRepository = new ConfigIdentitiesRepository(
    "ssh_config_identities_shared",
    "ssh_config",
    this,
  );
  readonly telnetConfigIdentitiesRepository = new ConfigIdentitiesRepository(
    "telnet_config_identities",
    "telnet_config",
    this,
  );
  readonly sharedTelnetConfigIdentitiesRepository = new ConfigIdentitiesRepository(
    "telnet_config_identities_shared",
    "telnet_config",
    this,
  );

  abstract getHost(reference: Reference): Host | null;
}
