import {
  applyVaultConfig,
  PERSONAL_VAULT_TARGET_STATE,
  sameVault,
  type VaultConfig,
  vaultKeyOf,
} from "#shared/records/vault.ts";
import { newest } from "./newest.ts";
import { type Reference, toStoredReference } from "./reference.ts";
import { findTarget, findUsers } from "./relations-in-force.ts";
import type { Collections } from "./sync-collection.ts";
import type { StoredRow, SyncModel } from "./sync-model.ts";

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
function vaultOfLogin({ attributes }: SyncModel): VaultConfig {
  const isShared = attributes.credentials_mode === "credentials_sharing";
  return isShared ? applyVaultConfig(attributes) : PERSONAL_VAULT_TARGET_STATE;
}

/**
 * Lets the login of a host or group follow it that one device has moved while another gave it that login, as when one takes
 * a host out of its group and the other moves the group. Whoever moves a record takes along only what they know, and whoever
 * gives it a login does so where they know it.
 */
export function placeLeftLogins(collections: Collections): void {
  for (const key of ["ssh_config", "telnet_config"] as const) {
    const place = (config: SyncModel | undefined, left: StoredRow | undefined) => {
      const owner = config && left && findOwner(collections, key, config.attributes);
      if (!owner || sameVault(left, owner.attributes)) return;
      if (!findPlacedLink(collections, key, config.attributes, owner))
        placeLeftLogin(collections, key, config.attributes, left, vaultOfLogin(owner));
    };
    for (const owner of [...collections.hosts.delayedModels, ...collections.groups.delayedModels])
      place(findTarget(collections, owner, key), owner.attributes.edit?.base);
    const configs = collections[`${key}s`];
    for (const config of [...configs.delayedModels]) place(config, config.attributes.edit?.base);
    for (const { attributes } of [...collections[`${key}_identities_shared`].delayedModels])
      if (!attributes.id) place(configs.findById(attributes[key] as Reference), attributes);
    for (const link of [...collections[`${key}_identities`].delayedModels])
      shareAgain(collections, key, link);
  }
}

/**
 * Whoever moves a host into their personal vault replaces the link to its shared login by one of their own. If another
 * device's move counts more, the login is shared still, and needs such a link again.
 */
function shareAgain(collections: Collections, key: ConfigKey, link: SyncModel): void {
  const config = findTarget(collections, link, key)?.attributes;
  const owner = config && findOwner(collections, key, config);
  const login = findTarget(collections, link, "identity")?.attributes;
  if (!owner || !login || vaultKeyOf(login) === null || !sameVault(login, vaultOfLogin(owner))) return;
  // This device's own move can yet be refused.
  const isMoving = !sameVault(owner.attributes.edit?.base ?? owner.attributes, owner.attributes);
  if (isMoving || findPlacedLink(collections, key, config, owner)) return;
  const references = { [key]: toStoredReference(config), identity: toStoredReference(login) };
  collections[`${key}_identities_shared`].save(undefined, { ...references, ...vaultOfLogin(owner) });
  link.collection.destroy([link]);
}

function placeLeftLogin(
  collections: Collections,
  key: ConfigKey,
  config: Reference,
  from: StoredRow,
  to: VaultConfig,
): void {
  const shared = collections[`${key}_identities_shared`];
  const link = newest(
    shared.findReferring(key, config).filter(({ attributes }) => sameVault(attributes, from)),
  );
  const login = link && collections.identities.findById(link.attributes.identity as Reference);
  // This device can have moved it along already, with a link that somebody has replaced since.
  const isThere = [login?.attributes, login?.attributes.edit?.base].some(
    (row) => row && sameVault(row, from),
  );
  // One of the Keychain stands for itself, and stays.
  if (!link || !login || !isThere || login.attributes.is_visible) return;
  collections.identities.save(login, { ...to });
  if (vaultKeyOf(to) !== null) return void shared.save(link, { ...to });
  const references = { [key]: toStoredReference(config), identity: toStoredReference(login.attributes) };
  collections[`${key}_identities`].save(undefined, { ...references, ...to });
  shared.destroy([link]);
}
