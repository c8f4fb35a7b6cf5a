import dns from "node:dns";
import type { LookupFunction } from "node:net";
import type { IpVersion } from "#shared/records/host.ts";

/** Node's address family for each IP version of a host record. */
export const addressFamilies: Record<IpVersion, 0 | 4 | 6> = { AUTO: 0, IPv4: 4, IPv6: 6 };

/** For a socket, which would try only the first address of a name if it were given the family itself. */
export const lookupIn =
  (version: IpVersion): LookupFunction =>
  (name, options, answer) => {
    const family = addressFamilies[version];
    // The hints of a search in all families would leave out "localhost" on a machine without a network.
    dns.lookup(name, family ? { ...options, family, hints: 0 } : options, answer);
  };
