import type { IpVersion } from "#shared/records/host.ts";

/** Node's address family for each IP version of a host record. */
export const addressFamilies: Record<IpVersion, 0 | 4 | 6> = { AUTO: 0, IPv4: 4, IPv6: 6 };
