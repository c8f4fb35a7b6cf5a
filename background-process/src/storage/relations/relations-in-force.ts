import { mayLeadTo } from "#shared/records/relations.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import type { Collections } from "../collections/sync-collection.ts";
import type { SyncModel } from "../collections/sync-model.ts";
import { type CollectionName, relationsOf } from "../schema/collection-definitions.ts";
import { partRelations } from "./part-relations.ts";
import type { Reference } from "./reference.ts";

/** What a record names through a relation, if this device has it and it counts for the record. */
export function findTarget(
  collections: Collections,
  model: SyncModel,
  relation: string,
): SyncModel | undefined {
  const target = findNamed(collections, model, relation);
  return target && isInForce(collections, model, relation, target) ? target : undefined;
}

/** Whether a record names something through a relation that does not count for it. */
export function isPassedOver(collections: Collections, model: SyncModel, relation: string): boolean {
  const target = findNamed(collections, model, relation);
  return target !== undefined && !isInForce(collections, model, relation, target);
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

/** Whether what a record names through a relation counts for it. */
export function isInForce(
  collections: Collections,
  model: Pick<SyncModel, "collection" | "attributes">,
  relation: string,
  target: SyncModel,
): boolean {
  const { collection, attributes } = model;
  const set = collection.definition.nameOfSetInSync;
  if (!set) return true;
  const isPlanted = !isPersonal(model) && isPersonal(target) && belongsToUser(collections, target);
  return !isPlanted && mayLeadTo(set, relation, attributes, target.attributes);
}

const isPersonal = ({ attributes }: Pick<SyncModel, "attributes">) => vaultKeyOf(attributes) === null;

/**
 * Whether a personal record is for the user alone. A shared record may still name it from a time when both were shared, but
 * must not use it: anybody in the team can change a shared host, and so have the user's own login sent to another server.
 * Settings, proxies and typed-in logins that only shared records hold are no such case: they are about to follow these into
 * the team's vault.
 */
function belongsToUser(collections: Collections, { collection: { name }, attributes }: SyncModel): boolean {
  if (name === "snippets" || attributes.is_visible) return true;
  return (partRelations[name] ?? []).some(([holders, relation]) =>
    collections[holders].findReferring(relation, attributes).some(isPersonal),
  );
}
