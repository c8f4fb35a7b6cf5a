import { saveHost, setIdentity } from "#shared/actions/entities.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import type { HardwareKey } from "#shared/records/hardware-key.ts";
import type { Host } from "#shared/records/host.ts";
import { isIdentityEditable } from "#shared/records/identity-editable.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { sameVault } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector, defaultTeamKeySelector } from "#shared/state/vaults.ts";
import { applySharingMode } from "#shared/vaults/credentials-placement.ts";
import { identityWith, ownIdentityOf, withCredentials } from "../../connection-flow/with-credentials.ts";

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
  const credentials = key instanceof SshKey ? { ssh_key: key } : { hardware_key: key };
  const identity = ownIdentityOf(host, "ssh");
  if (identity && !identity.isEmpty())
    await dispatchRequest(runner, setIdentity, identityWith(identity, credentials));
  else await dispatchRequest(runner, saveHost, { host: withCredentials(host, "ssh", credentials) });
}
