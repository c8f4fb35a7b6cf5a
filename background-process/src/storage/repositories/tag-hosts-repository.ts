import type { HostFields } from "#shared/records/host.ts";
import { applyVaultConfig, sameVault } from "#shared/records/vault.ts";
import type { RecordDatabase } from "../collections/record-database.ts";
import type { Reference } from "../relations/reference.ts";
import { EntityRepository } from "./entity-repository.ts";
import type { TagsRepository } from "./tags-repository.ts";

/** The links between hosts and their tags. */
export class TagHostsRepository extends EntityRepository {
  #tags: TagsRepository;

  constructor(records: RecordDatabase, tags: TagsRepository) {
    super("taghosts", records);
    this.#tags = tags;
  }

  /**
   * Brings the links in line with the host's tags and vault. They follow the host as the records that they are, so that the
   * service gives them back together with a host that it does not let go.
   */
  saveForHost(host: HostFields): void {
    const vault = applyVaultConfig(host);
    const missing = new Set(host.tags);
    this.database.transaction(() => {
      for (const link of this.filterBasedOn("host", host)) {
        const label = this.#tags.get(link.attributes.tag as Reference)?.label as string | undefined;
        const isInPlace = sameVault(link.attributes, vault);
        // The tag itself may not have been received yet.
        if (label === undefined ? !isInPlace : !host.tags.includes(label)) this.deleteAllInArray([link]);
        else if (!isInPlace)
          this.collection.save(link, { tag: this.#tags.getOrCreateTag(label!, vault), ...vault });
        missing.delete(label!);
      }
      for (const label of missing)
        this.save({ local_id: null }, { host, tag: this.#tags.getOrCreateTag(label, vault), ...vault });
    });
  }
}
