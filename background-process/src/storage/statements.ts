import { ownLinkSets, subjectRelations } from "#shared/records/relations.ts";
import {
  applyVaultConfig,
  PERSONAL_VAULT_TARGET_STATE,
  sameVault,
  type VaultConfig,
} from "#shared/records/vault.ts";
import {
  type CollectionName,
  collectionDefinitions,
  relationsOf,
  syncedCollectionNames,
} from "./collections.ts";
import type { Reference } from "./reference.ts";
import type { Collections } from "./sync-collection.ts";
import type { StoredRow, SyncModel } from "./sync-model.ts";

// A statement is a record that only says something about another one, its subject, such as the chain of SSH settings.

const subjectRelationOf = (name: CollectionName): string | undefined => {
  const { nameOfSetInSync } = collectionDefinitions[name];
  return nameOfSetInSync && subjectRelations[nameOfSetInSync];
};

const statementCollections = syncedCollectionNames.filter(subjectRelationOf);

/** The vault in which a statement of this kind about the subject counts. */
function vaultFor(name: CollectionName, subject: StoredRow): VaultConfig {
  const isOwnLink = ownLinkSets.has(collectionDefinitions[name].nameOfSetInSync!);
  return isOwnLink ? PERSONAL_VAULT_TARGET_STATE : applyVaultConfig(subject);
}

/** The statements about a record that count. Those from other vaults do not, whoever has made them. */
export function findStatements(
  collections: Collections,
  name: CollectionName,
  about: Reference,
): SyncModel[] {
  const relation = subjectRelationOf(name)!;
  const subject = collections[relationsOf[name][relation]!].findById(about);
  if (!subject) return [];
  const vault = vaultFor(name, subject.attributes);
  return collections[name]
    .findReferring(relation, about)
    .filter(({ attributes }) => sameVault(attributes, vault));
}

/** What a statement is about, if this device has it. */
export function subjectOf(
  collections: Collections,
  { collection: { name }, attributes }: Pick<SyncModel, "collection" | "attributes">,
): SyncModel | undefined {
  const relation = subjectRelationOf(name);
  if (!relation) return undefined;
  return collections[relationsOf[name][relation]!].findById(attributes[relation] as Reference);
}

/**
 * Lets what others have said of a record follow it when the user's own move of it is yet to be sent, or a host would come to
 * bypass its new jump host. Logins are placed by `placeLeftLogins`.
 */
export function placeLeftStatements(collections: Collections): void {
  for (const name of ["host_chains", "ssh_certificates"] as const) {
    const relation = subjectRelationOf(name)!;
    for (const { attributes: subject } of [...collections[relationsOf[name][relation]!].delayedModels]) {
      const left = subject.edit?.base;
      if (!left || sameVault(left, subject)) continue;
      // Settings have one chain: what this device has set since counts more than what it has just heard.
      if (name === "host_chains" && findStatements(collections, name, subject).length > 0) continue;
      for (const statement of collections[name].findReferring(relation, subject)) {
        if (sameVault(statement.attributes, left))
          collections[name].save(statement, { ...vaultFor(name, subject) });
      }
    }
  }
}

/**
 * Lets the new statements follow subjects that have gone to another vault since. Those that the service knows may be a
 * teammate's, which must not get into a vault that the teammate cannot edit.
 */
export function placeNewStatements(collections: Collections): void {
  for (const name of statementCollections) {
    for (const model of [...collections[name].delayedModels]) {
      const subject = model.hasRemoteId() ? undefined : subjectOf(collections, model);
      const vault = subject && vaultFor(name, subject.attributes);
      if (vault && !sameVault(model.attributes, vault)) collections[name].save(model, { ...vault });
    }
  }
}
