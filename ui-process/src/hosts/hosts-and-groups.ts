/*
 * Sorts a mixed selection into hosts and groups, and gathers the distinct hosts that it covers.
 */
import type { GroupWithChildren } from "#shared/records/group-with-children.ts";
import { Host } from "#shared/records/host.ts";

export type HostOrGroup = Host | GroupWithChildren;

export interface HostsAndGroups {
  hosts: Host[];
  groups: GroupWithChildren[];
}

export const splitHostsAndGroups = (entities: readonly HostOrGroup[]): HostsAndGroups => ({
  hosts: entities.filter((entity) => entity instanceof Host),
  groups: entities.filter((entity): entity is GroupWithChildren => !(entity instanceof Host)),
});

/** The hosts inside the groups, then the given ones; each only where it first occurs. */
export function uniqueHosts({ groups, hosts }: HostsAndGroups): Host[] {
  const all = [...groups.flatMap(({ children_hosts }) => children_hosts), ...hosts];
  // For a repeated id, the map keeps the first position but the last object: hosts 1 and 2 from
  // groups plus a given 1 yield 1, 2, where 1 is the given object.
  return [...new Map(all.map((host) => [host.local_id, host])).values()];
}
