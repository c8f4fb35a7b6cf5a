import { saveHost, setIdentity } from "#shared/actions/entities.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { HardwareKey } from "#shared/records/hardware-key.ts";
import type { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { isIdentityEditable } from "#shared/records/identity-editable.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import { SshConfig } from "#shared/records/ssh-config.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { sameVault } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector, defaultTeamKeySelector } from "#shared/state/vaults.ts";
import { applySharingMode } from "#shared/vaults/credentials-placement.ts";

type Key = SshKey | HardwareKey;

/** Why the key cannot become the host's; undefined if it can. */
export function whyKeyCannotBeAttached(state: RootState, key: Key, host: Host): string | undefined {
  const identity = host.ssh_config?.identity;
  const mayChange =
    isIdentityEditable(host, !canEditVaultDataSelector(state, host)) &&
    !MultiKey.isUsedIn(host) &&
    (!identity?.is_visible || canEditVaultDataSelector(state, identity));
  if (!mayChange) return "The key will not be attached: you cannot change the credentials of this host.";
  if (!sameVault(key, applySharingMode(host), defaultTeamKeySelector(state))) {
    return "The key will not be attached: the credentials of this host are stored in another vault.";
  }
}

/** Makes the key the one that the host logs in with. */
export async function attachKey(runner: WorkflowRunner, key: Key, host: Host): Promise<void> {
  const keys = {
    ssh_key: key instanceof SshKey ? key : null,
    hardware_key: key instanceof HardwareKey ? key : null,
    keyloom_mode: null,
  };
  const identity = host.ssh_config?.identity;
  if (identity)
    return void (await dispatchRequest(runner, setIdentity, new Identity({ ...identity, ...keys })));
  const ssh_config = new SshConfig({
    ...host.ssh_config,
    identity: new Identity({ ...keys, is_visible: false }),
  });
  await dispatchRequest(runner, saveHost, { host: host.clone({ ssh_config }) });
}
