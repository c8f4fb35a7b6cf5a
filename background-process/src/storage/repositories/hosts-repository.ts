import type { HostFields } from "#shared/records/host.ts";
import type { Reference } from "../reference.ts";
import type { Fields } from "../sync-model.ts";
import { EntityRepository } from "./entity-repository.ts";

export class HostsRepository extends EntityRepository<HostFields> {
  /** Whether the group holds hosts other than the excluded ones. */
  inGroup(group: Reference, excluded: readonly Reference[]): boolean {
    const ids = new Set(excluded.map(({ local_id }) => local_id));
    return this.filterBasedOn("group", group).some(({ attributes }) => !ids.has(attributes.local_id));
  }

  filterByLocalIdSet(localIds: ReadonlySet<number>): Fields[] {
    return [...localIds].flatMap<Fields>((local_id) => this.get({ local_id }) ?? []);
  }
}
