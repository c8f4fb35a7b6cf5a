import { applyVaultConfig, sameVault, type VaultConfig, vaultKeyOf } from "#shared/records/vault.ts";
import type { Collections } from "../collections/sync-collection.ts";
import type { StoredRow, SyncModel } from "../collections/sync-model.ts";
import { type ConfigKey, findOwner, findPlacedLink, vaultOfLogin } from "../relations/login-links.ts";
import { newest } from "../relations/newest.ts";
import { type Reference, toStoredReference } from "../relations/reference.ts";
import { findTarget } from "../relations/relations-in-force.ts";
import {
  findStatements,
  statementCollections,
  subjectOf,
  subjectRelationOf,
  vaultFor,
} from "../relations/statements.ts";
import { relationsOf, type SyncedCollectionName } from "../schema/collection-definitions.ts";

// What belongs to a record goes along when it moves to another vault: its settings, its proxy, the login that was typed in
// for it, its chain of hosts. Whoever moves a record takes along what their device knows of that. The rest, which another
// device has saved meanwhile where it knew the record, follows here, before each push and with each merge.

const configKeys = ["ssh_config", "telnet_config"] as const;

/** Takes those of the targets that exist only for their owner along into its new vault. */
export function takeAlong(
  collections: Collections,
  owner: Pick<SyncModel, "collection" | "attributes">,
  targets: readonly SyncModel[],
  vault: Partial<VaultConfig>,
): void {
  const subject = subjectOf(collections, owner);
  for (const target of targets) {
    // A link takes its login only to where the settings lie that it is about.
    const isPart = subject
      ? isSharedLogin(target) && sameVault(subject.attributes, vault)
      : isSharedLogin(target) ||
        ["ssh_configs", "telnet_configs", "proxies"].includes(target.collection.name);
    if (!isPart || sameVault(target.attributes, vault)) continue;
    const login = target.collection.name === "proxies" && findTarget(collections, target, "identity");
    if (login && isSharedLogin(login) && sameVault(login.attributes, target.attributes))
      collections.identities.save(login, vault);
    target.collection.save(target, vault);
  }
}

/** A login that was typed in for one owner, with whom it is shared. */
const isSharedLogin = ({ collection: { name }, attributes }: SyncModel) =>
  name === "identities" && !attributes.is_visible && vaultKeyOf(attributes) !== null;

/** Lets what was left behind follow the moves that are yet to be sent. Call it before each push. */
export function followMoves(collections: Collections): void {
  for (const key of configKeys) {
    bringLogins(collections, key);
    for (const link of [...collections[`${key}_identities`].delayedModels])
      shareAgain(collections, key, link);
  }
  bringStatements(collections);
  bringNewStatements(collections);
}

/**
 * One device moves a host, and another gives it a login meanwhile, in the vault where it still knows the host. Whichever
 * of the two hears of the other brings the login to the host.
 */
function bringLogins(collections: Collections, key: ConfigKey): void {
  const bring = (config: SyncModel | undefined, from: StoredRow | undefined) => {
    const owner = config && from && findOwner(collections, key, config.attributes);
    if (!owner || sameVault(from, owner.attributes)) return;
    if (!findPlacedLink(collections, key, config.attributes, owner))
      bringLogin(collections, key, config.attributes, from, vaultOfLogin(owner));
  };
  const configs = collections[`${key}s`];
  // This device has moved the host or group, or its settings: the login may lie where they came from.
  for (const owner of [...collections.hosts.delayedModels, ...collections.groups.delayedModels])
    bring(findTarget(collections, owner, key), owner.attributes.edit?.base);
  for (const config of [...configs.delayedModels]) bring(config, config.attributes.edit?.base);
  // This device has set the login, and somebody else has moved the host.
  for (const { attributes: link } of [...collections[`${key}_identities_shared`].delayedModels])
    if (!link.id) bring(configs.findById(link[key] as Reference), link);
}

function bringLogin(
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
  // A login of the Keychain stands for itself, and stays.
  if (!link || !login || !isThere || login.attributes.is_visible) return;
  collections.identities.save(login, { ...to });
  if (vaultKeyOf(to) !== null) return void shared.save(link, { ...to });
  const references = { [key]: toStoredReference(config), identity: toStoredReference(login.attributes) };
  collections[`${key}_identities`].save(undefined, { ...references, ...to });
  shared.destroy([link]);
}

/**
 * This device has moved a host into the user's personal vault, and made the link to its login personal. If another device's
 * move to a team's vault wins, the login is there with the host, and the team needs a shared link to it again.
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

/** Lets what others have said of a record follow the user's own unsent move of it, or a host would bypass its new jump host. */
function bringStatements(collections: Collections): void {
  for (const name of ["host_chains", "ssh_certificates"] as const) {
    const relation = subjectRelationOf(name)!;
    for (const { attributes: subject } of [...collections[relationsOf[name][relation]!].delayedModels]) {
      const from = subject.edit?.base;
      if (!from || sameVault(from, subject)) continue;
      // Settings have one chain: what this device has set since counts more than what it has just heard.
      if (name === "host_chains" && findStatements(collections, name, subject).length > 0) continue;
      for (const statement of collections[name].findReferring(relation, subject)) {
        if (sameVault(statement.attributes, from))
          collections[name].save(statement, { ...vaultFor(name, subject) });
      }
    }
  }
}

/**
 * Lets the new statements follow subjects that have gone to another vault since. Those that the service knows may be a
 * teammate's, which must not get into a vault that the teammate cannot edit.
 */
function bringNewStatements(collections: Collections): void {
  for (const name of statementCollections) {
    for (const model of [...collections[name].delayedModels]) {
      const subject = model.hasRemoteId() ? undefined : subjectOf(collections, model);
      const vault = subject && vaultFor(name, subject.attributes);
      if (vault && !sameVault(model.attributes, vault)) collections[name].save(model, { ...vault });
    }
  }
}

/**
 * Another device has moved a host into its user's personal vault, and so deleted the shared link between the host and its
 * login. This device has moved the host as well, to a vault where it still needs that link: so the link is made anew. If the
 * host has not moved on the service, somebody has taken its login off.
 */
export function remakeLinks(collections: Collections, deleted: Iterable<SyncModel>): void {
  for (const link of deleted) {
    const { collection, attributes } = link;
    const { base, moves } = attributes.edit ?? {};
    const settings = subjectOf(collections, link)?.attributes;
    if (!("identity" in relationsOf[collection.name]) || !settings || !base || !moves) continue;
    const place = settings.edit?.base ?? settings;
    if (sameVault(place, base) || sameVault(place, attributes)) continue;
    const relations = collections[collection.name as SyncedCollectionName].syncedRelations;
    const references = Object.fromEntries(relations.map(([relation]) => [relation, attributes[relation]]));
    collection.save(undefined, { ...references, ...applyVaultConfig(attributes) });
  }
}
