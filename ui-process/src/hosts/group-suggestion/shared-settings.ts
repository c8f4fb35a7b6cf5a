import type { Host } from "#shared/records/host.ts";
import type { SshConfig } from "#shared/records/ssh-config.ts";
import type { TelnetConfig } from "#shared/records/telnet-config.ts";
import { defaultPorts, type SettingsProtocol } from "../settings/protocols.ts";

/** The settings that a group can take over from its hosts, best suggestion first. */
export const sharedSettings = {
  port: { setting: "port", word: "port" },
  identity: { setting: "identity", word: "identity" },
  snippet: { setting: "startup_snippet", word: "command" },
  chain: { setting: "host_chain", word: "jump hosts" },
  proxy: { setting: "proxy", word: "proxy" },
} as const;

export type SharedField = keyof typeof sharedSettings;
export const sharedFields = Object.keys(sharedSettings) as SharedField[];

/** Asks a host's form for a new group with these settings. */
export interface GroupRequest {
  config: SshConfig | TelnetConfig;
  /** The other hosts that share them. */
  hostsList?: Host[];
  /** The setting that all these hosts inherit from then on. */
  fieldToRemoveFromConfig?: { configType: `${SettingsProtocol}_config`; configField: string };
}

/** Equal for two hosts exactly when they share the setting, and undefined where there is nothing to share. */
export function sharingKey(
  host: Host,
  protocol: SettingsProtocol,
  field: SharedField,
): string | number | undefined {
  const { port, identity } = host[`${protocol}_config`] ?? {};
  if (field === "port") return port && port !== defaultPorts[protocol] ? port : undefined;
  if (field === "identity") return (identity?.is_visible && identity.local_id) || undefined;

  const { startup_snippet, host_chain, proxy } = (protocol === "ssh" && host.ssh_config) || {};
  if (field === "snippet") return startup_snippet?.local_id ?? undefined;
  if (field === "chain")
    return host_chain?.hosts_chain.length ? JSON.stringify(host_chain.hosts_chain) : undefined;
  if (!proxy) return undefined;
  // All credentials count: the group keeps one host's proxy, and the others' would be lost.
  const { username, password, ssh_key, hardware_key } = proxy.identity ?? {};
  const login = [username, password, ssh_key?.local_id, hardware_key?.local_id];
  return JSON.stringify([proxy.hostname, proxy.port, proxy.type, ...login]);
}

/** The other hosts without a group that have the same value for a setting. A host in a group matches none. */
export function filterHostsWithTheSame(
  hosts: readonly Host[],
  current: Host,
  protocol: SettingsProtocol,
  field: SharedField,
): Host[] {
  const key = current.group ? undefined : sharingKey(current, protocol, field);
  if (key === undefined) return [];
  return hosts.filter(
    (host) => !host.group && host.local_id !== current.local_id && sharingKey(host, protocol, field) === key,
  );
}
