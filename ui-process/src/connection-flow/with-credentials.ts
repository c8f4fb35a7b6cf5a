import type { HardwareKey } from "#shared/records/hardware-key.ts";
import type { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { getAllowedConfigName } from "#shared/records/protocols.ts";
import { SshConfig } from "#shared/records/ssh-config.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import { TelnetConfig } from "#shared/records/telnet-config.ts";
import { sameVault } from "#shared/records/vault.ts";
import { applySharingMode } from "#shared/vaults/credentials-placement.ts";

/** The credentials that a user enters; only the given fields change. */
export interface Credentials {
  username?: string;
  password?: string;
  ssh_key?: SshKey;
  hardware_key?: HardwareKey;
}

/** The credentials that belong to the host itself, or to the keychain and are referred to by it. */
export function ownIdentityOf(host: Host, protocol: string | null): Identity | null {
  const name = getAllowedConfigName(protocol);
  return (name && host[name]?.identity) ?? null;
}

/**
 * A copy of the host that logs in with these credentials. All code that writes credentials to a host uses this,
 * because what the host has inherited so far must still apply afterwards.
 */
export function withCredentials(host: Host, protocol: string | null, credentials: Credentials): Host {
  const name = getAllowedConfigName(protocol);
  if (!name) return host.clone();
  const identity = identityWith(startingPoint(host, protocol), credentials);
  if (name === "telnet_config") {
    return host.clone({ telnet_config: new TelnetConfig({ ...host.telnet_config, identity }) });
  }
  const base = host.ssh_config ?? (protocol === "mosh" ? { use_mosh: true } : {});
  return host.clone({ ssh_config: new SshConfig({ ...base, identity }) });
}

function startingPoint(host: Host, protocol: string | null): Identity {
  const own = ownIdentityOf(host, protocol);
  if (own && !own.isEmpty()) return own;
  const effective = host.getMergedConfigFor(protocol)!.identity;
  // A keychain identity is used whole or not at all: a lone password on the host would hide its user name.
  if (!effective.is_visible) return own ?? new Identity({ is_visible: false });
  const { username, password, ssh_key, hardware_key, keyloom_mode } = effective.asIdentity();
  const { value: source } = effective.getMergedValue((identity) => identity, { skipNotVisible: true });
  // The user's own secrets do not go along to where a team would get them.
  const secrets = sameVault(source!, applySharingMode(host)) && {
    password,
    ssh_key,
    hardware_key,
    keyloom_mode,
  };
  return new Identity({ local_id: own?.local_id, id: own?.id, is_visible: false, username, ...secrets });
}

/** Only one kind of key is ever used, so the others must make way for the new one. */
export function identityWith(identity: Identity, credentials: Credentials): Identity {
  const hasNewKey = credentials.ssh_key || credentials.hardware_key;
  const otherKeys = hasNewKey ? { ssh_key: null, hardware_key: null, keyloom_mode: null } : {};
  return identity.clone({ ...otherKeys, ...credentials });
}
