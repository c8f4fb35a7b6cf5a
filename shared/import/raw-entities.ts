import type { EnvVariable } from "../records/env-variables.ts";
import type { KnownHostFields } from "../records/known-host.ts";
import type { PortForwardingType } from "../records/port-forwarding-rule.ts";
import type { ProxyType } from "../records/proxy.ts";

/** The hosts and groups at the top of the tree, or inside one group. */
export interface RawLevel {
  groups: RawGroup[];
  hosts: RawHost[];
}

/** What every importer makes of its source: plain data, of which nothing is stored yet. */
export interface RawEntities extends RawLevel {
  snippets: RawSnippet[];
  /** A host keeps only the tags that are listed here. */
  tags: string[];
  knownHosts: KnownHostFields[];
  /** The key files that lie in the SSH folder. */
  keyPaths?: RawKeyFile[];
  /** `Include` lines, which are not followed. */
  numberOfIgnoredSubconfigs?: number;
  /** Forwards that no rule can express, such as those of a socket path. */
  numberOfIgnoredForwards?: number;
  /** Hosts that are reached through a `ProxyCommand`, and come in without it. */
  numberOfIgnoredProxyCommands?: number;
  /** Lines of `known_hosts` that do not tell their host's name. */
  numberOfHashedKnownHosts?: number;
}

export interface RawGroup extends RawLevel {
  label: string;
}

export interface RawHost {
  address: string;
  label: string;
  identity: RawIdentity;
  sshConfig?: RawSshConfig;
  telnetConfig?: RawTelnetConfig;
  pfRules: RawPortForwardingRule[];
  /** The jump hosts in order, each named by the label, or else the address, of a host of the same level. */
  hostChain: string[];
  identityFile?: RawKeyFile;
  tags?: string[];
}

export interface RawIdentity {
  /** True for a named identity that several hosts share. */
  is_visible: boolean;
  label?: string;
  username?: string | null;
  password?: RawPassword;
}

export interface RawPassword {
  value: string;
  encoding: "utf-8" | "base64" | "hex";
  /** Set when the password could not be opened: `value` is then still encrypted. */
  decryptionAlgorithm?: "MobaXterm" | "SecureCRT";
}

interface RawTelnetConfig {
  port?: number;
  charset?: string;
}

interface RawSshConfig extends RawTelnetConfig {
  agent_forwarding?: boolean;
  env_variables?: EnvVariable[];
  proxy?: RawProxy;
  use_mosh?: boolean;
  mosh_server_command?: string;
}

export interface RawProxy {
  type: ProxyType;
  hostname: string;
  port?: number;
  identity?: { is_visible: false; username?: string; password?: string };
}

export interface RawPortForwardingRule {
  pf_type: PortForwardingType;
  local_port: number;
  /** 0 for a rule without a destination. */
  remote_port: number;
  hostname: string;
  bound_address?: string;
  /** Only for showing the rule. */
  host_label: string;
  label?: string;
}

export interface RawSnippet {
  label: string;
  script: string;
}

/** Key files are told apart by identity: hosts that share the object share one row of the wizard. */
export interface RawKeyFile {
  path: string;
  /** Set when the source itself carries the key. */
  content?: string;
}

export function rawEntitiesOf(parts: Partial<RawEntities>): RawEntities {
  return { groups: [], hosts: [], snippets: [], tags: [], knownHosts: [], ...parts };
}

export function isEmptyTree({ groups, hosts, snippets, tags, knownHosts, keyPaths = [] }: RawEntities) {
  return [groups, hosts, snippets, tags, knownHosts, keyPaths].every((list) => list.length === 0);
}

export const hasClosedPassword = ({ identity }: RawHost): boolean =>
  identity.password?.decryptionAlgorithm !== undefined;

/** The last part of a path, whichever system wrote it. */
export const fileNameOf = (path: string): string => path.split(/[/\\]/).at(-1)!;
