import type { Group } from "./group.ts";
import type { Host } from "./host.ts";

/** The default protocol of a host or group; null when its settings leave the choice open. */
export function getDefaultProtocol(entity: Host | Group): "ssh" | "mosh" | "telnet" | null {
  const { hasMergedSshConfig, hasMergedTelnetConfig } = entity;
  if (hasMergedSshConfig === hasMergedTelnetConfig) return null;
  if (hasMergedTelnetConfig) return "telnet";
  return entity.getMergedSshConfig().use_mosh ? "mosh" : "ssh";
}
