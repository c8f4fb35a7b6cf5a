import type { Host } from "../records/host.ts";
import type { Identity } from "../records/identity.ts";

/** The host without what its user has typed to log in, which is only for the process that logs in. */
export function withoutCredentials(host: Host): Host {
  const { ssh_config, telnet_config } = host;
  return host.clone({
    ssh_config: ssh_config && { ...ssh_config, identity: nameOnly(ssh_config.identity) },
    telnet_config: telnet_config && { ...telnet_config, identity: nameOnly(telnet_config.identity) },
    connectionPath: [],
  });
}

const nameOnly = (identity: Identity | null) => identity?.clone({ password: null, ssh_key: null });

/** A host to connect to, as every process may know it. They all have the stored hosts, with their credentials. */
export const hostForAllProcesses = (host: Host): Host =>
  host.local_id === null ? withoutCredentials(host) : host;
