import type { Init } from "./base-entity.ts";
import { Group, type GroupFields } from "./group.ts";
import { groupChain } from "./group-chain.ts";
import { Host, type HostFields } from "./host.ts";

/**
 * Builds a long list of hosts that share their group objects, which takes a fraction of the time and memory. Treat
 * the result as read-only: to change a host's groups, clone the host, which gives it its own.
 */
export function hostsFromPlain(hosts: readonly Init<HostFields>[]): Host[] {
  return hosts.map(makeHostBuilder());
}

/** For hosts that are built at different times, as a list changes, and still share their groups. */
export function makeHostBuilder(): (host: Init<HostFields>) => Host {
  const groups = new WeakMap<Init<GroupFields>, Group>();

  const buildGroup = (fields: Init<GroupFields>): Group | null => {
    const chain = groupChain<Init<GroupFields>>(fields);
    // Each group of a cycle cuts the cycle at a different place, so these groups cannot be shared.
    if (chain.at(-1)?.parent_group) return new Group(fields);
    return chain.reduceRight<Group | null>((parent, next) => {
      const group = groups.get(next) ?? new Group(next, parent);
      groups.set(next, group);
      return group;
    }, null);
  };

  return (host) => new Host(host, host.group ? (groups.get(host.group) ?? buildGroup(host.group)) : null);
}
