import { PERSONAL_VAULT_TARGET_STATE, sameVault, type VaultConfig } from "#shared/records/vault.ts";
import type { TagWithPermission } from "#shared/state/tags-filter.ts";
import type { Fields, SyncModel } from "../collections/sync-model.ts";
import type { Reference, StoredReference } from "../relations/reference.ts";
import { EntityRepository } from "./entity-repository.ts";

type TagFilter = (tag: Fields) => boolean;

/** The tags of hosts. Every vault has its own tags; the user sees those with the same label as one. */
export class TagsRepository extends EntityRepository {
  getUniqueTags(canEdit: TagFilter): TagWithPermission[] {
    const unique = new Map<string, TagWithPermission>();
    for (const tag of this.getAll({ local_updated_at: true })) {
      const label = tag.label as string;
      unique.set(label, { label, canEdit: unique.get(label)?.canEdit || canEdit(tag) });
    }
    return [...unique.values()].sort((a, b) => (a.label < b.label ? -1 : 1));
  }

  countUniqueTags(): number {
    return new Set(this.getAll().map(({ label }) => label)).size;
  }

  queryByLabel(label: string): SyncModel[] {
    return this.filterWithProperty("label", label);
  }

  findByLabelInVault(label: string, vault: VaultConfig): SyncModel | undefined {
    return this.queryByLabel(label).find(({ attributes }) => sameVault(attributes, vault));
  }

  /** Relabels the tags, or merges each into the one that has the new label in its vault. Without any, one is made. */
  upsertBy(
    { previousValue, newValue }: { previousValue: string; newValue: string },
    filter: TagFilter,
  ): void {
    const tags = this.#filter(previousValue, filter);
    this.database.transaction(() => {
      for (const tag of tags) {
        const namesake = this.queryByLabel(newValue).find(({ attributes }) =>
          sameVault(attributes, tag.attributes),
        );
        if (!namesake) this.collection.save(tag, { label: newValue });
        else if (namesake !== tag) this.#merge(tag, namesake);
      }
      if (tags.length === 0) this.getOrCreateTag(newValue, PERSONAL_VAULT_TARGET_STATE);
    });
  }

  deleteBy(label: string, filter: TagFilter): void {
    const tags = this.#filter(label, filter);
    const { taghosts } = this.collections;
    this.database.transaction(() => {
      taghosts.destroy(taghosts.findReferring("tag", ...tags.map(({ attributes }) => attributes)));
      this.deleteAllInArray(tags);
    });
  }

  getOrCreateTag(label: string, vault: VaultConfig): StoredReference {
    const tag = this.findByLabelInVault(label, vault)?.attributes;
    const created = tag ?? this.set({ local_id: null }, { label, ...vault }).attributes;
    return this.getAsRepositoryID(created)!;
  }

  /** A host that carries both tags keeps one link. */
  #merge(tag: SyncModel, into: SyncModel): void {
    const { taghosts } = this.collections;
    const hostOf = ({ attributes }: SyncModel) => (attributes.host as Reference | null)?.local_id;
    const tagged = new Set(taghosts.findReferring("tag", into.attributes).map(hostOf));
    for (const link of taghosts.findReferring("tag", tag.attributes)) {
      if (tagged.has(hostOf(link))) taghosts.destroy([link]);
      else taghosts.save(link, { tag: this.getAsRepositoryID(into.attributes) });
    }
    this.deleteAllInArray([tag]);
  }

  #filter(label: string, filter: TagFilter): SyncModel[] {
    return this.queryByLabel(label).filter((tag) => filter(this.modelToJson(tag)));
  }
}
