import type { SyncModel } from "../collections/sync-model.ts";

/** A record without a server id counts as the newest. */
const age = ({ attributes }: SyncModel) => attributes.id ?? Number.MAX_SAFE_INTEGER;

const byAge = (a: SyncModel, b: SyncModel): number =>
  age(a) - age(b) || a.attributes.local_id - b.attributes.local_id;

export function oldest(models: readonly SyncModel[]): SyncModel | undefined {
  return models.length > 1 ? models.toSorted(byAge)[0] : models[0];
}

/** What is not sent yet counts as changed just now. */
const lastChange = (model: SyncModel) =>
  model.isDelayed() ? Number.MAX_SAFE_INTEGER : (model.attributes.edited?.servedTime ?? 0);

/**
 * Two devices can each set a relation that allows only one record. The one that the user has set last then wins on both,
 * whichever device was the first to send its own.
 */
export function newest(models: readonly SyncModel[]): SyncModel | undefined {
  if (models.length < 2) return models[0];
  return models.toSorted((a, b) => lastChange(a) - lastChange(b) || byAge(a, b)).at(-1);
}
