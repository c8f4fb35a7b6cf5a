/*
 * Finds the other places where a login typed into the open record is stored too. Candidates come
 * from the prepared suggestions of each protocol, matched by login and vault, and the open record
 * itself is taken out. A second pass over all records then drops those whose login is pieced
 * together from several records. The result is empty if the open record is itself one of those.
 */
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { IdentityFields } from "#shared/records/identity.ts";
import { buildEntityLocalPath } from "#shared/records/local-path.ts";
import { sameVault } from "#shared/records/vault.ts";
import type { IdentitySuggestions } from "#shared/state/identity-suggestions.ts";
import { applySharingMode } from "#shared/vaults/credentials-placement.ts";
import type { IdentityPath } from "./identity-promo-state.ts";

/**
 * A missing password equals an empty one. Keys are compared by local_id alone, and two logins
 * without a key agree because both sides are undefined.
 */
const haveSameLogin = (a: IdentityFields, b: IdentityFields) =>
  a.username === b.username &&
  (a.password ?? "") === (b.password ?? "") &&
  a.ssh_key?.local_id === b.ssh_key?.local_id &&
  a.hardware_key?.local_id === b.hardware_key?.local_id;

/**
 * The hosts and groups that complete each other's logins. An identity of the keychain is used as a whole, so in place of
 * one part it would hide the others.
 */
function findCompletedLogins(records: readonly (Host | Group)[]): Set<string> {
  const found = new Set<string>();
  for (const record of records) {
    for (const { identity } of [record.getMergedSshConfig(), record.getMergedTelnetConfig()]) {
      if (!identity.current || identity.current.is_visible || identity.current.isEmpty()) continue;
      const parts = [
        identity.getMergedValue(({ username }) => username),
        identity.getMergedValue(({ password }) => password),
        identity.getAuthMethod(),
      ];
      // If a host gives the username and its group the password, the set holds two paths and both
      // records are marked. If all parts come from the host, it holds one and nothing is marked.
      // Parts without an entity add nothing.
      const owners = new Set(
        parts.flatMap(({ associatedEntity }) => associatedEntity?.entityLocalPath ?? []),
      );
      if (owners.size > 1) for (const owner of owners) found.add(owner);
    }
  }
  return found;
}

/**
 * The other hosts and groups into which these credentials were typed, those of the same protocol first. Only whole logins
 * count.
 */
export function findReusedCredentials(
  suggestions: IdentitySuggestions,
  stored: readonly (Host | Group)[],
  root: Host | Group,
  ownPath: IdentityPath,
  own: IdentityFields | null,
) {
  if (!own?.username || own.is_visible || own.keyloom_mode) return [];
  const vault = applySharingMode(root);
  // The order matters: flatMap keeps it, so matches of the form's own protocol lead the result.
  const paths: IdentityPath[] = ownPath === "ssh" ? ["ssh", "telnet"] : ["telnet", "ssh"];
  const others = paths.flatMap((path) => {
    const match = suggestions[path].find(
      ({ identity }) => haveSameLogin(identity, own) && sameVault(identity, vault),
    );
    return (match?.entities ?? [])
      .filter(({ type, local_id }) => type !== root.entityName || local_id !== root.local_id)
      .map((entity) => ({ ...entity, path }));
  });
  if (others.length === 0) return [];

  const isRoot = ({ entityLocalPath }: Host | Group) => entityLocalPath === root.entityLocalPath;
  // The stored copy of the open record is replaced by root, so that the values now in the form are
  // judged and not the saved ones.
  const completed = findCompletedLogins([root, ...stored.filter((record) => !isRoot(record))]);
  if (completed.has(root.entityLocalPath)) return [];
  return others.filter(({ type, local_id }) => !completed.has(buildEntityLocalPath(type, local_id)));
}
