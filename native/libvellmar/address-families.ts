import type { IpVersion } from "#shared/records/host.ts";

/** What Node calls the kind of address that a host record asks for. */
export const addressFamilies: Record<IpVersion, 0 | 4 | 6> = { AUTO: 0, IPv4: 4, IPv6: 6 };
