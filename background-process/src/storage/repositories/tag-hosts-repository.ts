import { invariant } from "#shared/invariant.ts";
import type { HostFields } from "#shared/records/host.ts";
import { applyVaultConfig, sameVault } from "#shared/records/vault.ts";
import type { RecordDatabase } from "../record-database.ts";
import type { Reference, StoredReference } from "../reference.ts";
import type { Fields } from "../sync-model.ts";
import { EntityRepository } from "./entity-repository.ts";
import type { TagsRepository } from "./tags-repository.ts";

/** The links between hosts and their tags. */
export class TagHostsRepository extends EntityRepository {
  #tags: TagsRepository;

  constructor(records: RecordDatabase, tags: TagsRepository) {
    super("taghosts", records);
    this.#tags = tags;
  }

  getTagsByHost(host: Reference): string[] {
    const labels = this.filterBasedOn("host", host).flatMap(({ attributes }) => {
      const tag = this.#tags.get(attributes.tag as Reference);
      return tag ? (tag.label as string) : [];
    });
    return [...new Set(labels)];
  }

  /** Brings the links in line with the host's tags and vault. */
  saveForHost(host: HostFields): void {
    const wanted = new Set(host.tags);
    this.database.transaction(() => {
      this.removeTagsForHost(
        host,
        this.getTagsByHost(host).filter((label) => !wanted.has(label)),
      );
      const present = new Set(this.getTagsByHost(host));
      for (const label of wanted.difference(present)) {
        this.getOrCreateRelation(host, this.#tags.getOrCreateTag(label, applyVaultConfig(host)));
      }
    });
  }

  /** Makes sure that the host has the tag. */
  getOrCreateRelation(host: HostFields, tag: StoredReference): void {
    invariant(tag.local_id);
    const links = this.filterBasedOn("host", host);
    if (links.some(({ attributes }) => (attributes.tag as StoredReference | null)?.local_id === tag.local_id))
      return;
    this.save({ local_id: null }, { host, tag, ...applyVaultConfig(host) });
  }

  /** Also removes links that stayed in a vault that the host has left. */
  removeTagsForHost(host: HostFields, labels: readonly string[]): void {
    const removed = new Set(labels);
    const isRemoved = ({ tag }: Fields) => removed.has(this.#tags.get(tag as Reference)?.label as string);
    this.deleteAllInArray(
      this.filterBasedOn("host", host).filter(
        ({ attributes }) => !sameVault(attributes, host) || isRemoved(attributes),
      ),
    );
  }
}
