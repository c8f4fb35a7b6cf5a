import type { GroupFields } from "#shared/records/group.ts";
import type { HostFields } from "#shared/records/host.ts";
import type { IdentityFields } from "#shared/records/identity.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import type { IdentitySuggestion, IdentitySuggestions } from "#shared/state/identity-suggestions.ts";

type Owner = HostFields | GroupFields;

const places = {
  ssh: (owner: Owner) => owner.ssh_config?.identity,
  telnet: (owner: Owner) => owner.telnet_config?.identity,
  proxy: (owner: Owner) => owner.ssh_config?.proxy?.identity,
};

/** Gathers the hosts and groups into which the same credentials were typed, hosts first. */
export function findInvisibleIdentityGroups(
  hosts: readonly HostFields[],
  groups: readonly GroupFields[],
  canEdit: (identity: IdentityFields) => boolean,
): IdentitySuggestions {
  const gather = (identityOf: (owner: Owner) => IdentityFields | null | undefined) => {
    const entries = new Map<string, IdentitySuggestion>();
    for (const owner of [...hosts, ...groups]) {
      const identity = identityOf(owner);
      if (!identity?.username || identity.is_visible || identity.keyloom_mode || !canEdit(identity)) continue;
      const { username, password, ssh_key, hardware_key } = identity;
      const key = JSON.stringify([
        vaultKeyOf(identity),
        username,
        password || "",
        ssh_key?.local_id,
        hardware_key?.local_id,
      ]);
      const entry = entries.get(key) ?? { identity, entities: [] };
      entry.entities.push({ type: owner.entityName, local_id: owner.local_id! });
      entries.set(key, entry);
    }
    return [...entries.values()];
  };
  return { ssh: gather(places.ssh), telnet: gather(places.telnet), proxy: gather(places.proxy) };
}
