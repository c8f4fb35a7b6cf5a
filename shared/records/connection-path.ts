import type { Init } from "./base-entity.ts";
import { Host, type HostFields } from "./host.ts";

/**
 * The host with the hosts that a connection passes through, itself last; an empty path without a host chain.
 * A hop that is not among `hosts` keeps the little that the chain knows of it: leaving it out would connect
 * around it.
 */
export function withConnectionPath(host: Host, hosts: readonly Init<HostFields>[]): Host {
  const chain = host.getMergedSshConfig().host_chain?.hosts_chain ?? [];
  const hops = chain.map((hop) => hosts.find(({ local_id }) => local_id === hop.local_id) ?? hop);
  // Hosts on a path have none of their own, or each save would nest the last one deeper.
  const path = hops.length > 0 ? [...hops, host].map((hop) => new Host({ ...hop, connectionPath: [] })) : [];
  return host.clone({ connectionPath: path });
}
