import { BaseEntity, type BaseFields, type Init } from "./base-entity.ts";
import type { CredentialsMode } from "./credentials-mode.ts";
import { Group, type GroupFields } from "./group.ts";
import { groupChain } from "./group-chain.ts";
import { MergedSshConfig } from "./merged-ssh-config.ts";
import { MergedTelnetConfig } from "./merged-telnet-config.ts";
import { getAllowedConfigName, type Protocol } from "./protocols.ts";
import { SshConfig, type SshConfigFields } from "./ssh-config.ts";
import { TelnetConfig, type TelnetConfigFields } from "./telnet-config.ts";

/** Which address family to reach a host by. */
export const AUTO = "AUTO";
export const IPV4 = "IPv4";
export const IPV6 = "IPv6";
export type IpVersion = typeof AUTO | typeof IPV4 | typeof IPV6;

export interface HostFields extends BaseFields {
  entityName: "host";
  address: string;
  /** What the backspace key sends: "legacy" is Ctrl+H. */
  backspace: "default" | "legacy";
  group: GroupFields | null;
  /** Never stored. */
  icon: string;
  interaction_date: Date | null;
  label: string;
  os_name: string;
  ssh_config: SshConfigFields | null;
  telnet_config: TelnetConfigFields | null;
  tags: string[];
  ip_version: IpVersion;
  cloud_instance_id: string | null;
  cloud_instance_type: string | null;
  /** The hosts that a connection passes through, this one last. Never stored. */
  connectionPath: HostFields[];
  credentials_mode: CredentialsMode | null;
}

/** A machine that the user connects to. */
export class Host extends BaseEntity<HostFields> implements HostFields {
  readonly entityName = "host";
  address: string;
  backspace: "default" | "legacy";
  group: Group | null;
  icon: string;
  interaction_date: Date | null;
  label: string;
  os_name: string;
  ssh_config: SshConfig | null;
  telnet_config: TelnetConfig | null;
  tags: string[];
  ip_version: IpVersion;
  cloud_instance_id: string | null;
  cloud_instance_type: string | null;
  connectionPath: Host[];
  credentials_mode: CredentialsMode | null;

  /** Pass `group` if it is already built; otherwise it is built from the fields. */
  constructor(fields: Init<HostFields> = {}, group = fields.group ? new Group(fields.group) : null) {
    super(fields);
    this.address = fields.address ?? "";
    this.backspace = fields.backspace || "default";
    this.group = group;
    this.icon = fields.icon ?? "";
    this.interaction_date = fields.interaction_date ?? null;
    this.label = fields.label ?? "";
    this.os_name = fields.os_name ?? "";
    this.ssh_config = fields.ssh_config ? new SshConfig(fields.ssh_config) : null;
    this.telnet_config = fields.telnet_config ? new TelnetConfig(fields.telnet_config) : null;
    this.tags = Array.isArray(fields.tags) ? [...fields.tags] : [];
    this.ip_version = fields.ip_version || AUTO;
    this.cloud_instance_id = fields.cloud_instance_id ?? null;
    this.cloud_instance_type = fields.cloud_instance_type ?? null;
    this.connectionPath = fields.connectionPath?.map((host) => new Host(host)) ?? [];
    this.credentials_mode = fields.credentials_mode ?? null;
  }

  static clone(record: Init<HostFields>, patch?: Init<HostFields>): Host {
    return new Host(record).clone(patch);
  }

  /** A host for an SSH server on this machine. */
  static fromLocalhost(local: { address: string; port: number; username: string; password: string }): Host {
    const { address, port, username, password } = local;
    return new Host({ address, ssh_config: { port, identity: { is_visible: false, username, password } } });
  }

  get nameInAnalytic() {
    return "Host";
  }

  get displayLabel(): string {
    return this.label || this.address;
  }

  /** The first host that a connection passes through; none when it goes straight to this one. */
  get firstChain(): Host | null {
    return (this.getHostChainCount() > 0 && this.connectionPath[0]) || null;
  }

  /** The groups above the host, nearest first. */
  get parentGroups(): Group[] {
    return groupChain<Group>(this.group);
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

  /** The kinds of connection that the host itself is set up for. */
  get actions(): Protocol[] {
    const actions: Protocol[] = [];
    if (this.ssh_config && this.getMergedSshConfig().use_mosh) actions.push("mosh");
    if (this.ssh_config) actions.push("ssh");
    if (this.telnet_config) actions.push("telnet");
    return actions;
  }

  get description(): string {
    const users = [this.ssh_config?.identity?.username, this.telnet_config?.identity?.username];
    return [...this.actions, ...users.filter(Boolean), ...new Set(this.tags)].join(", ");
  }

  getMergedSshConfig(): MergedSshConfig {
    return new MergedSshConfig([this, ...this.parentGroups]);
  }

  getMergedTelnetConfig(): MergedTelnetConfig {
    return new MergedTelnetConfig([this, ...this.parentGroups]);
  }

  getMergedConfigFor(protocol: string | null | undefined): MergedSshConfig | MergedTelnetConfig | null {
    const name = getAllowedConfigName(protocol);
    if (!name) return null;
    return name === "ssh_config" ? this.getMergedSshConfig() : this.getMergedTelnetConfig();
  }

  /** How many hosts a connection passes through before it reaches this one. */
  getHostChainCount(): number {
    return Math.max(0, this.connectionPath.length - 1);
  }

  prepareForDuplicate(): void {
    this.local_id = null;
    this.id = null;
    this.cloud_instance_id = null;
    this.cloud_instance_type = null;
    this.os_name = "";
    this.ssh_config?.prepareForDuplicate();
    this.telnet_config?.prepareForDuplicate();
  }

  stripEmptyIdentities(): void {
    this.ssh_config?.stripEmptyIdentity();
    this.telnet_config?.stripEmptyIdentity();
  }

  unlinkParentGroup(): void {
    this.group = null;
  }
}
