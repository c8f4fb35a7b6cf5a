import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";
import { type AnyCloudConfig, type CloudConfigFields, createCloudConfig } from "./cloud-config.ts";
import type { CredentialsMode } from "./credentials-mode.ts";
import { groupChain } from "./group-chain.ts";
import { MergedSshConfig } from "./merged-ssh-config.ts";
import { MergedTelnetConfig } from "./merged-telnet-config.ts";
import { SshConfig, type SshConfigFields } from "./ssh-config.ts";
import { TelnetConfig, type TelnetConfigFields } from "./telnet-config.ts";

export interface GroupFields extends BaseFields {
  entityName: "group";
  label: string;
  parent_group: GroupFields | null;
  ssh_config: SshConfigFields | null;
  cloud_config: CloudConfigFields | null;
  telnet_config: TelnetConfigFields | null;
  /** As the server gives it. */
  sharing_mode: string | null;
  credentials_mode: CredentialsMode | null;
}

/** A folder of hosts and groups, which inherit its settings. */
export class Group extends BaseEntity<GroupFields> implements GroupFields {
  readonly entityName = "group";
  label: string;
  parent_group: Group | null;
  ssh_config: SshConfig | null;
  cloud_config: AnyCloudConfig | null;
  telnet_config: TelnetConfig | null;
  sharing_mode: string | null;
  credentials_mode: CredentialsMode | null;

  /** Pass `parent` if the parent groups are already built; otherwise they are built from the fields. */
  constructor(fields: Init<GroupFields> = {}, parent = buildParent(fields)) {
    super(fields);
    this.label = fields.label ?? "";
    this.parent_group = parent;
    this.ssh_config = fields.ssh_config ? new SshConfig(fields.ssh_config) : null;
    this.cloud_config = fields.cloud_config ? createCloudConfig(fields.cloud_config) : null;
    this.telnet_config = fields.telnet_config ? new TelnetConfig(fields.telnet_config) : null;
    this.sharing_mode = fields.sharing_mode ?? null;
    this.credentials_mode = fields.credentials_mode ?? null;
  }

  static clone(record: Init<GroupFields>, patch?: Init<GroupFields>): Group {
    return new Group(record).clone(patch);
  }

  get nameInAnalytic() {
    return "Group";
  }

  get displayLabel(): string {
    return this.label;
  }

  /** The groups above this one, nearest first. */
  get parentGroups(): Group[] {
    return groupChain<Group>(this).slice(1);
  }

  /** Whether the record or a group above it has SSH settings. */
  get hasMergedSshConfig(): boolean {
    return this.ssh_config !== null || this.parentGroups.some(({ ssh_config }) => ssh_config !== null);
  }

  get hasMergedTelnetConfig(): boolean {
    return (
      this.telnet_config !== null || this.parentGroups.some(({ telnet_config }) => telnet_config !== null)
    );
  }

  getMergedSshConfig(): MergedSshConfig {
    return new MergedSshConfig([this, ...this.parentGroups]);
  }

  getMergedTelnetConfig(): MergedTelnetConfig {
    return new MergedTelnetConfig([this, ...this.parentGroups]);
  }

  stripEmptyIdentities(): void {
    this.ssh_config?.stripEmptyIdentity();
    this.telnet_config?.stripEmptyIdentity();
  }

  unlinkParentGroup(): void {
    this.parent_group = null;
  }
}

/** From the root down, so that a loop among the given groups is cut before anything is built. */
function buildParent(fields: Init<GroupFields>): Group | null {
  if (!fields.parent_group) return null;
  const [, ...above] = groupChain<Init<GroupFields>>(fields);
  return above.reduceRight<Group | null>((parent, group) => new Group(group, parent), null);
}

/** For requests: with its children, a group would carry all its hosts to every process. */
export const withoutChildren = (group: Group): Group => new Group(group);
