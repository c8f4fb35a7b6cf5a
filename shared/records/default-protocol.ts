import type { Group } from "./group.ts";
import type { Host } from "./host.ts";

/** How a host or group is connected to when nobody says: none when its settings leave the choice open. */
export function getDefaultProtocol(entity: Host | Group): "ssh" | "mosh" | "telnet" | null {
  const { hasMergedSshConfig, hasMergedTelnetConfig } = entity;
  if (hasMergedSshConfig === hasMergedTelnetConfig) return null;
  if (hasMergedTelnetConfig) return "telnet";
  return entity.getMergedSshConfig().use_mosh ? "mosh" : "ssh";
}
