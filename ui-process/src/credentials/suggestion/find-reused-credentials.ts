import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { IdentityFields } from "#shared/records/identity.ts";
import { sameVault } from "#shared/records/vault.ts";
import type { IdentitySuggestions } from "#shared/state/identity-suggestions.ts";
import { applySharingMode } from "#shared/vaults/credentials-placement.ts";
import type { IdentityPath } from "./identity-promo-state.ts";

const haveSameLogin = (a: IdentityFields, b: IdentityFields) =>
  a.username === b.username &&
  (a.password ?? "") === (b.password ?? "") &&
  a.ssh_key?.local_id === b.ssh_key?.local_id &&
  a.hardware_key?.local_id === b.hardware_key?.local_id;

/** The other hosts and groups into which these credentials were typed, those of the same protocol first. */
export function findReusedCredentials(
  suggestions: IdentitySuggestions,
  root: Host | Group,
  ownPath: IdentityPath,
  own: IdentityFields | null,
) {
  if (!own?.username || own.is_visible || own.keyloom_mode) return [];
  const vault = applySharingMode(root);
  const paths: IdentityPath[] = ownPath === "ssh" ? ["ssh", "telnet"] : ["telnet", "ssh"];
  return paths.flatMap((path) => {
    const match = suggestions[path].find(
      ({ identity }) => haveSameLogin(identity, own) && sameVault(identity, vault),
    );
    return (match?.entities ?? [])
      .filter(({ type, local_id }) => type !== root.entityName || local_id !== root.local_id)
      .map((entity) => ({ ...entity, path }));
  });
}
