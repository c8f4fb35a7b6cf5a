import { logger } from "#shared/logger/logger.ts";
import { applyVaultConfig, sameVault } from "#shared/records/vault.ts";
import type { Collections } from "../collections/sync-collection.ts";
import type { SyncModel } from "../collections/sync-model.ts";
import { type CollectionName, relationsOf } from "../schema/collection-definitions.ts";
import { isUnseen, mapReferences, type Reference, referencesIn, toStoredReference } from "./reference.ts";
import { findUsers } from "./relations-in-force.ts";

/** Targets come first, so that a deleted record is already gone when its referrers are checked. */
const repairedCollections: readonly CollectionName[] = [
  "identities",
  "proxies",
  "ssh_configs",
  "telnet_configs",
  "groups",
  "hosts",
  "taghosts",
  "host_snippets",
  "pf_rules",
  "port_knockings",
  "ssh_config_identities",
  "ssh_config_identities_shared",
  "telnet_config_identities",
  "telnet_config_identities_shared",
  "host_chains",
];

/** Removes dangling references after the service has refused a push, so that the records can be sent again. */
export function repairCollections(collections: Collections): void {
  for (const name of repairedCollections) {
    for (const model of [...collections[name].models]) repairModelRelations(model, collections);
  }
  repairProxies(collections);
}

function repairModelRelations(model: SyncModel, collections: Collections): void {
  const { collection, attributes, entityName } = model;
  const { neededRelations = [] } = collection.definition;
  const lost: Record<string, unknown> = {};
  const renamed: Record<string, unknown> = {};
  for (const [relation, into] of Object.entries(relationsOf[collection.name])) {
    const references = referencesIn(attributes[relation]);
    const repaired = mapReferences(attributes[relation], (reference) => {
      const target = collections[into].findById(reference);
      if (target) return toStoredReference(target.attributes);
      return mayStillCome(reference, model) ? reference : null;
    });
    const rest = referencesIn(repaired);
    if (rest.length < references.length) {
      if (neededRelations.includes(relation) || (Array.isArray(repaired) && rest.length === 0)) {
        logger.info(`[Repair] Destroying model with missing required relation: ${entityName}`);
        collection.destroy([model]);
        return;
      }
      lost[relation] = repaired;
    } else if (rest.some(({ id }, index) => id !== references[index]!.id)) {
      renamed[relation] = repaired;
    }
  }
  // The service already knows these records by their ids, so this change need not be sent.
  if (Object.keys(renamed).length > 0) {
    collection.write({ ...attributes, ...renamed }, model, model.local_updated_at);
  }
  if (Object.keys(lost).length > 0) {
    logger.info(`[Repair] Repairing model connections: ${entityName}`);
    collection.save(model, lost);
  }
}

/**
 * A record without pending changes cannot have been refused, and its target may just be inaccessible to this user.
 */
function mayStillCome(reference: Reference, model: SyncModel): boolean {
  return isUnseen(reference) && !model.isDelayed();
}

/** A proxy belongs in the vault of the settings that use it. */
function repairProxies(collections: Collections): void {
  const { proxies } = collections;
  for (const proxy of [...proxies.models]) {
    const [settings] = findUsers(collections, "ssh_configs", "proxycommand", proxy.attributes);
    if (!settings || sameVault(settings.attributes, proxy.attributes)) continue;
    proxies.save(proxy, { ...applyVaultConfig(settings.attributes) });
  }
}
