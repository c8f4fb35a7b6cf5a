import type { Init } from "./base-entity.ts";
import { Host, type HostFields } from "./host.ts";

/**
 * Returns the host with its connection path: the jump hosts, then the host itself; empty without a host chain. A
 * hop that is missing from `hosts` keeps what the chain knows of it, because leaving it out would bypass it.
 *
 * The chain of a group may lead through hosts of that group. Such a host is reached through those before it only, and
 * the first one directly, instead of through itself.
 */
export function withConnectionPath(host: Host, hosts: readonly Init<HostFields>[]): Host {
  const chain = host.getMergedSshConfig().host_chain?.hosts_chain ?? [];
  const own = host.local_id === null ? -1 : chain.findIndex(({ local_id }) => local_id === host.local_id);
  const hops = (own < 0 ? chain : chain.slice(0, own)).map(
    (hop) => hosts.find(({ local_id }) => local_id === hop.local_id) ?? hop,
  );
  // Hosts on a path have no path of their own, or each save would nest one level deeper.
  const path = chain.length > 0 ? [...hops, host].map((hop) => new Host({ ...hop, connectionPath: [] })) : [];
  return host.clone({ connectionPath: path });
}
