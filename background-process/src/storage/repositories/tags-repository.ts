import { sameVault, type VaultConfig } from "#shared/records/vault.ts";
import type { StoredReference } from "../reference.ts";
import type { Fields, SyncModel } from "../sync-model.ts";
import { EntityRepository } from "./entity-repository.ts";

export interface UniqueTag {
  label: string;
  canEdit: boolean;
}

type TagFilter = (tag: Fields) => boolean;

/** Labels that hosts carry. Every vault has tags of its own; to the user those with one label are one. */
export class TagsRepository extends EntityRepository {
  getUniqueTags(canEdit: TagFilter): UniqueTag[] {
    const unique = new Map<string, UniqueTag>();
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

  /** Relabels the tags; without any a new one is made. */
  upsertBy(
    { previousValue, newValue }: { previousValue: string; newValue: string },
    filter: TagFilter,
  ): void {
    const tags = this.#filter(previousValue, filter);
    this.database.transaction(() => {
      for (const tag of tags) this.collection.save(tag, { label: newValue });
      if (tags.length === 0) this.save({ local_id: null }, { label: newValue });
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

  #filter(label: string, filter: TagFilter): SyncModel[] {
    return this.queryByLabel(label).filter((tag) => filter(this.modelToJson(tag)));
  }
}
