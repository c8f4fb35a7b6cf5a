import type { SyncModel } from "./sync-model.ts";

/** What the server does not know yet was made last. */
const age = ({ attributes }: SyncModel) => attributes.id ?? Number.MAX_SAFE_INTEGER;

function byAge(a: SyncModel, b: SyncModel): number {
  return age(a) - age(b) || a.attributes.local_id - b.attributes.local_id;
}

export function oldest(models: readonly SyncModel[]): SyncModel | undefined {
  return models.length > 1 ? models.toSorted(byAge)[0] : models[0];
}

/** Two devices can each have given a record something that it has only one of: then the newer counts, on both. */
export function newest(models: readonly SyncModel[]): SyncModel | undefined {
  return models.length > 1 ? models.toSorted(byAge).at(-1) : models[0];
}
