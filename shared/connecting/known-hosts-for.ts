import { sameVault } from "../records/vault.ts";
import { insidePersonalVault, type Placed } from "../vaults/vault-record.ts";

/**
 * The known hosts that may vouch for a host: those of its own vault and the user's own. Anybody who shares a vault with
 * the user can write into it, and must not be able to vouch for servers outside of it.
 */
export const knownHostsFor = <Kind extends Placed>(host: Placed, knownHosts: readonly Kind[]): Kind[] =>
  knownHosts.filter((knownHost) => insidePersonalVault(knownHost) || sameVault(knownHost, host));
