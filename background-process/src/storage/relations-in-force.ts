import { isInForce } from "#shared/records/relations.ts";
import { type CollectionName, relationsOf } from "./collections.ts";
import type { Reference } from "./reference.ts";
import type { Collections } from "./sync-collection.ts";
import type { SyncModel } from "./sync-model.ts";

/** What a record names through a relation, if this device has it and it counts for the record. */
export function findTarget(
  collections: Collections,
  model: SyncModel,
  relation: string,
): SyncModel | undefined {
  const target = findNamed(collections, model, relation);
  return target && counts(model, relation, target) ? target : undefined;
}

/** Whether a record names something through a relation that does not count for it. */
export function isPassedOver(collections: Collections, model: SyncModel, relation: string): boolean {
  const target = findNamed(collections, model, relation);
  return target !== undefined && !counts(model, relation, target);
}

/** The records that name one of the targets through a relation, and for which it counts. */
export function findUsers(
  collections: Collections,
  name: CollectionName,
  relation: string,
  ...targets: readonly Reference[]
): SyncModel[] {
  return collections[name]
    .findReferring(relation, ...targets)
    .filter((model) => findTarget(collections, model, relation));
}

const findNamed = (
  collections: Collections,
  { collection: { name }, attributes }: SyncModel,
  relation: string,
) => collections[relationsOf[name][relation]!].findById(attributes[relation] as Reference | null);

function counts({ collection, attributes }: SyncModel, relation: string, target: SyncModel): boolean {
  const set = collection.definition.nameOfSetInSync;
  return !set || isInForce(set, relation, attributes, target.attributes);
}
