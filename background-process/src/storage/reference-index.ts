import { type Reference, referencesIn } from "./reference.ts";
import type { SyncModel } from "./sync-model.ts";

/** Which records name a given one in one of their relations, so that nobody has to look through all of them. */
export class ReferenceIndex {
  #field: string;
  /** Targets that were never seen on this device stand here under their negative server id. */
  #referrers = new Map<number, Set<SyncModel>>();

  constructor(field: string) {
    this.#field = field;
  }

  add(model: SyncModel): void {
    for (const key of this.#keysOf(model)) {
      const referrers = this.#referrers.get(key);
      if (referrers) referrers.add(model);
      else this.#referrers.set(key, new Set([model]));
    }
  }

  remove(model: SyncModel): void {
    for (const key of this.#keysOf(model)) {
      const referrers = this.#referrers.get(key);
      referrers?.delete(model);
      if (referrers?.size === 0) this.#referrers.delete(key);
    }
  }

  find({ local_id, id }: Reference): SyncModel[] {
    return [local_id, id && -id].flatMap((key) => [...((key && this.#referrers.get(key)) || [])]);
  }

  #keysOf({ attributes }: SyncModel): number[] {
    return referencesIn(attributes[this.#field]).flatMap(({ local_id, id }) => local_id ?? (id ? -id : []));
  }
}
