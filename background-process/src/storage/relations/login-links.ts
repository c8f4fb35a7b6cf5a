import {
  applyVaultConfig,
  PERSONAL_VAULT_TARGET_STATE,
  sameVault,
  type VaultConfig,
  vaultKeyOf,
} from "#shared/records/vault.ts";
import type { Collections } from "../collections/sync-collection.ts";
import type { SyncModel } from "../collections/sync-model.ts";
import { newest } from "./newest.ts";
import type { Reference } from "./reference.ts";
import { findTarget, findUsers } from "./relations-in-force.ts";

// Settings get their identity through a link record, and each team member can have their own link.

export type ConfigKey = "ssh_config" | "telnet_config";

/** The host or group that the settings belong to. */
export function findOwner(
  collections: Collections,
  key: ConfigKey,
  config: Reference,
): SyncModel | undefined {
  return findUsers(collections, "hosts", key, config)[0] ?? findUsers(collections, "groups", key, config)[0];
}

/**
 * The link that is in force: the user's own, or the team's where the host or group shares its credentials. The team's lies
 * with the host, which can be in the team's vault before its settings are.
 */
export function findLoginLink(
  collections: Collections,
  key: ConfigKey,
  config: Reference,
  owner = findOwner(collections, key, config),
): SyncModel | undefined {
  const link = findPlacedLink(collections, key, config, owner);
  return link && findTarget(collections, link, "identity") && link;
}

/** The same link, also while its identity does not count, as when that has gone to another vault ahead of its host. */
export function findPlacedLink(
  collections: Collections,
  key: ConfigKey,
  config: Reference,
  owner = findOwner(collections, key, config),
): SyncModel | undefined {
  const vault = owner ? vaultOfLogin(owner) : PERSONAL_VAULT_TARGET_STATE;
  const links =
    vaultKeyOf(vault) === null ? (`${key}_identities` as const) : (`${key}_identities_shared` as const);
  const placed = collections[links]
    .findReferring(key, config)
    .filter(({ attributes }) => sameVault(attributes, vault));
  // Two devices can have moved the host to different vaults. The login that has gone to the other one does not count here.
  return newest(placed.filter((link) => findTarget(collections, link, "identity"))) ?? newest(placed);
}

/** A host or group of a team shares its credentials, or leaves it to each user to have their own. */
export function vaultOfLogin({ attributes }: SyncModel): VaultConfig {
  const isShared = attributes.credentials_mode === "credentials_sharing";
  return isShared ? applyVaultConfig(attributes) : PERSONAL_VAULT_TARGET_STATE;
}
