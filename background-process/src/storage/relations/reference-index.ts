import type { SyncModel } from "../collections/sync-model.ts";
import { type Reference, referencesIn } from "./reference.ts";

/** An index from a record to the records that refer to it through one relation, to avoid full scans. */
export class ReferenceIndex {
  #field: string;
  /**
   * Most records have a single referrer, which is stored without a set. Targets that this device has never seen are
   * keyed by their negated server id.
   */
  #referrers = new Map<number, SyncModel | Set<SyncModel>>();

  constructor(field: string) {
    this.#field = field;
  }

  add(model: SyncModel): void {
    for (const key of this.#keysOf(model)) {
      const referrers = this.#referrers.get(key);
      if (!referrers) this.#referrers.set(key, model);
      else if (referrers instanceof Set) referrers.add(model);
      else if (referrers !== model) this.#referrers.set(key, new Set([referrers, model]));
    }
  }

  remove(model: SyncModel): void {
    for (const key of this.#keysOf(model)) {
      const referrers = this.#referrers.get(key);
      if (referrers instanceof Set) referrers.delete(model);
      else if (referrers === model) this.#referrers.delete(key);
    }
  }

  find({ local_id, id }: Reference): SyncModel[] {
    const bound = local_id ? this.#get(local_id) : [];
    const unbound = id ? this.#get(-id) : [];
    return unbound.length > 0 ? [...bound, ...unbound] : bound;
  }

  #get(key: number): SyncModel[] {
    const referrers = this.#referrers.get(key);
    if (!referrers) return [];
    return referrers instanceof Set ? [...referrers] : [referrers];
  }

  #keysOf({ attributes }: SyncModel): number[] {
    return referencesIn(attributes[this.#field]).flatMap(({ local_id, id }) => local_id ?? (id ? -id : []));
  }
}
