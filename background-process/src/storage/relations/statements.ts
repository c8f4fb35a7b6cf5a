import { ownLinkSets, subjectRelations } from "#shared/records/relations.ts";
import {
  applyVaultConfig,
  PERSONAL_VAULT_TARGET_STATE,
  sameVault,
  type VaultConfig,
} from "#shared/records/vault.ts";
import type { Collections } from "../collections/sync-collection.ts";
import type { StoredRow, SyncModel } from "../collections/sync-model.ts";
import {
  type CollectionName,
  collectionDefinitions,
  relationsOf,
  syncedCollectionNames,
} from "../schema/collection-definitions.ts";
import type { Reference } from "./reference.ts";

// A statement is a record that only says something about another one, its subject, such as the chain of SSH settings.

/** The relation that names the subject of such statements. Records of other kinds have none. */
export const subjectRelationOf = (name: CollectionName): string | undefined => {
  const { nameOfSetInSync } = collectionDefinitions[name];
  return nameOfSetInSync && subjectRelations[nameOfSetInSync];
};

export const statementCollections = syncedCollectionNames.filter(subjectRelationOf);

/** The vault in which a statement of this kind about the subject counts. */
export function vaultFor(name: CollectionName, subject: StoredRow): VaultConfig {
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
