import type { Init } from "./base-entity.ts";
import { Host, type HostFields } from "./host.ts";

/**
 * Returns the host with its connection path: the jump hosts, then the host itself; empty without a host chain. A
 * hop that is missing from `hosts` keeps what the chain knows of it, because leaving it out would bypass it.
 */
export function withConnectionPath(host: Host, hosts: readonly Init<HostFields>[]): Host {
  const chain = host.getMergedSshConfig().host_chain?.hosts_chain ?? [];
  const hops = chain.map((hop) => hosts.find(({ local_id }) => local_id === hop.local_id) ?? hop);
  // Hosts on a path have no path of their own, or each save would nest one level deeper.
  const path = hops.length > 0 ? [...hops, host].map((hop) => new Host({ ...hop, connectionPath: [] })) : [];
  return host.clone({ connectionPath: path });
}
