import { deepEqual } from "../deep-equal.ts";
import type { CredentialsMode } from "../records/credentials-mode.ts";
import type { Group } from "../records/group.ts";
import type { Host } from "../records/host.ts";
import { Identity } from "../records/identity.ts";
import { SshConfig } from "../records/ssh-config.ts";
import { TelnetConfig } from "../records/telnet-config.ts";
import {
  applyVaultConfig,
  PERSONAL_VAULT_TARGET_STATE,
  sameVault,
  type Vault,
  type VaultConfig,
} from "../records/vault.ts";
import { extractVaultConfig, insidePersonalVault, type Placed } from "./vault-record.ts";

/** A record that logs in with keys and identities: a host, a group or an identity. */
export type CredentialsOwner = Placed & { entityName?: string; credentials_mode?: CredentialsMode | null };

/** The vault in which the keys and identities of a record lie. */
export function applySharingMode(record: CredentialsOwner): VaultConfig {
  const isOwnVault = record.entityName === "identity" || record.credentials_mode === "credentials_sharing";
  return extractVaultConfig(isOwnVault ? record : PERSONAL_VAULT_TARGET_STATE);
}

export const maybeApplySharingMode = (record: CredentialsOwner | null | undefined): VaultConfig =>
  applySharingMode(record ?? PERSONAL_VAULT_TARGET_STATE);

/** For a team that has no MultiKey. */
export const replaceMultikeyCredentialsMode = <Mode extends CredentialsMode | null | undefined>(
  mode: Mode,
) => (mode === "multikey" ? "no_credentials_sharing" : mode);

/** Sets the mode in place, and drops the keys and Keychain identities that do not fit it. */
export function changeCredentialsMode<Kind extends Host | Group>(
  record: Kind,
  mode: CredentialsMode | null,
): Kind {
  record.credentials_mode = mode;
  const isSharing = mode === "credentials_sharing";
  for (const settings of [record.ssh_config, record.telnet_config]) {
    const identity = settings?.identity;
    if (!identity) continue;
    if (identity.is_visible) {
      if (identity.is_shared !== isSharing) settings.identity = null;
    } else if (identity.ssh_key && identity.ssh_key.is_shared !== isSharing) {
      identity.ssh_key = null;
    }
  }
  return record;
}

interface VaultChange extends VaultConfig {
  credentials_mode: CredentialsMode | null;
  ssh_config?: SshConfig;
  telnet_config?: TelnetConfig;
}

/** The fields that change when a host or group goes to another vault; settings only where they lose something. */
export function applyChangeVault(
  record: Host | Group,
  vault: Partial<VaultConfig & Vault>,
  defaultTeamKey?: number | null,
): VaultChange {
  const target = applyVaultConfig(vault);
  const credentials_mode = insidePersonalVault(target)
    ? null
    : (record.credentials_mode ?? "no_credentials_sharing");
  const credentialsVault = applySharingMode({ ...target, credentials_mode });

  const keepIn = <Kind extends Placed>(place: VaultConfig, related: Kind | null) =>
    related && sameVault(related, place, defaultTeamKey) ? related : null;
  const keepIdentityIn = (place: VaultConfig, identity: Identity | null) => {
    if (!identity || identity.is_visible) return keepIn(place, identity);
    const [ssh_key, hardware_key] = [keepIn(place, identity.ssh_key), keepIn(place, identity.hardware_key)];
    return new Identity({ ...identity, ssh_key, hardware_key });
  };
  const keepInBoth = (settings: SshConfig | TelnetConfig) => ({
    identity: keepIdentityIn(credentialsVault, settings.identity),
    startup_snippet: keepIn(target, settings.startup_snippet),
  });

  const { ssh_config: ssh, telnet_config: telnet } = record;
  const ssh_config =
    ssh &&
    new SshConfig({
      ...ssh,
      ...keepInBoth(ssh),
      // A proxy's identity lies in the record's own vault, whatever the mode; so do the hosts of a chain.
      proxy: ssh.proxy && { ...ssh.proxy, identity: keepIdentityIn(target, ssh.proxy.identity) },
      host_chain: sameVault(record, target, defaultTeamKey) ? ssh.host_chain : null,
    });
  const telnet_config = telnet && new TelnetConfig({ ...telnet, ...keepInBoth(telnet) });
  return {
    ...target,
    credentials_mode,
    ...(ssh_config && !deepEqual(ssh_config, ssh) && { ssh_config }),
    ...(telnet_config && !deepEqual(telnet_config, telnet) && { telnet_config }),
  };
}
