import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import type { Collections } from "../collections/sync-collection.ts";
import type { StoredRow } from "../collections/sync-model.ts";
import type { Reference } from "../relations/reference.ts";

/**
 * Gives shared hosts and groups that predate credentials modes a mode: that of their topmost group, or else the one
 * that matches how they worked before. The change is not sent to the service.
 */
export function migrateToCredentialsMode(collections: Collections): void {
  const { groups, hosts } = collections;
  const modes = new Map<StoredRow, CredentialsMode>();
  for (const { attributes: row } of [...groups.models, ...hosts.models]) {
    if (row.credentials_mode || vaultKeyOf(row) === null) continue;
    modes.set(row, topmostMode(row, collections) ?? usedMode(row, collections));
  }
  for (const collection of [groups, hosts]) {
    collection.modifySome(
      (row) => modes.has(row),
      (row) => ({ credentials_mode: modes.get(row) }),
    );
  }
}

function topmostMode(row: StoredRow, { groups }: Collections): CredentialsMode | null {
  const above = ({ group, parent_group }: StoredRow) =>
    groups.findById((group ?? parent_group) as Reference | null);
  const passed = new Set<StoredRow>();
  let topmost = row;
  for (let next = above(row); next && !passed.has(next.attributes); next = above(topmost)) {
    topmost = next.attributes;
    passed.add(topmost);
  }
  return (topmost.credentials_mode as CredentialsMode | null | undefined) ?? null;
}

function usedMode(row: StoredRow, collections: Collections): CredentialsMode {
  const hasSharedLink = (["ssh_config", "telnet_config"] as const).some((key) => {
    const config = row[key] as Reference | null;
    return config && collections[`${key}_identities_shared`].findReferring(key, config).length > 0;
  });
  return hasSharedLink ? "credentials_sharing" : "no_credentials_sharing";
}
