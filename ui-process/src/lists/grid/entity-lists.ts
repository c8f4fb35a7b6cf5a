import type { FakeEntityLayoutElement } from "../fake-entity-layout-element.tsx";
import type { ItemOptions } from "../items/item-props.ts";
import type { Presenter } from "../items/presenter.ts";

/** Anything that a grid can show. It is recognised by its path when the lists change. */
export interface ListedEntity {
  readonly entityLocalPath: string;
}

export type Entry<Entity> = Entity | FakeEntityLayoutElement;

export interface EntityList<Entity> {
  /** Shown as its title. */
  listName: string;
  entities: readonly Entry<Entity>[];
  presenter: Presenter<Entity>;
  /** Adds a spinner, an error mark and the like to single entries. */
  injector?(entity: Entity): ItemOptions | undefined;
}

/** The content of a grid: titled lists, whose entries are numbered from 0 across all of them. */
export class EntityLists<Entity extends ListedEntity> {
  readonly lists: readonly EntityList<Entity>[];
  /** Each list with the index of its first entry. */
  readonly listsWithOffsets: readonly (readonly [list: EntityList<Entity>, offset: number])[];
  readonly lengthOfEntities: number;

  constructor(lists: readonly EntityList<Entity>[]) {
    let length = 0;
    this.lists = lists;
    this.listsWithOffsets = lists.map((list) => {
      const offset = length;
      length += list.entities.length;
      return [list, offset];
    });
    this.lengthOfEntities = length;
  }

  [Symbol.iterator]() {
    return this.lists.values();
  }

  get numberOfLists(): number {
    return this.lists.length;
  }

  get maxListLength(): number {
    return Math.max(0, ...this.lists.map(({ entities }) => entities.length));
  }

  get entitiesWithOffsets() {
    return this.listsWithOffsets.map(([{ entities }, offset]) => [entities, offset] as const);
  }

  at(index: number): Entry<Entity> | undefined {
    for (const [{ entities }, offset] of this.listsWithOffsets) {
      if (index - offset < entities.length) return entities[index - offset];
    }
    return undefined;
  }

  findIndex(accepts: (entry: Entry<Entity>) => boolean): number | undefined {
    for (const [entities, offset] of this.entitiesWithOffsets) {
      const place = entities.findIndex(accepts);
      if (place >= 0) return offset + place;
    }
    return undefined;
  }
}
