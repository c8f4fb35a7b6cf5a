import type { SyncModel } from "./sync-model.ts";

/** A record without a server id counts as the newest. */
const age = ({ attributes }: SyncModel) => attributes.id ?? Number.MAX_SAFE_INTEGER;

function byAge(a: SyncModel, b: SyncModel): number {
  return age(a) - age(b) || a.attributes.local_id - b.attributes.local_id;
}

export function oldest(models: readonly SyncModel[]): SyncModel | undefined {
  return models.length > 1 ? models.toSorted(byAge)[0] : models[0];
}

/** Two devices can each set a relation that allows only one record. The newer one then wins on both. */
export function newest(models: readonly SyncModel[]): SyncModel | undefined {
  return models.length > 1 ? models.toSorted(byAge).at(-1) : models[0];
}
