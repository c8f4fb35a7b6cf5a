import type { KnownHostFields } from "../records/known-host.ts";
import { sameVault } from "../records/vault.ts";
import { insidePersonalVault, type Placed } from "../vaults/vault-record.ts";

/** A known host as it counts for one server. */
interface KnownHostFor extends Pick<KnownHostFields, "marker" | "hostnames" | "key"> {
  /** It lies in a shared vault: where the user's own known hosts name the server, it adds no key to theirs. */
  isShared: boolean;
}

/**
 * The known hosts that may vouch for a host: those of its own vault and the user's own. Anybody who shares a vault with
 * the user can write into it, and must not be able to vouch for servers outside of it.
 */
export function knownHostsFor(host: Placed, knownHosts: readonly KnownHostFields[]): KnownHostFor[] {
  return knownHosts.flatMap((knownHost) => {
    const isShared = !insidePersonalVault(knownHost);
    if (isShared && !sameVault(knownHost, host)) return [];
    const { marker, hostnames, key } = knownHost;
    return { marker, hostnames, key, isShared };
  });
}
