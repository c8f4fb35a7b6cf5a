import { setRelations } from "#shared/records/relations.ts";
import type { SyncSetName } from "#shared/records/set-names.ts";
import { isLocalReference, isValue, type Place, type RecordField } from "./record-fields.ts";
import {
  type CollectionName,
  type Definition,
  definitions,
  type SyncedCollectionName,
  sets,
} from "./record-kinds.ts";

export type { CollectionName, SyncedCollectionName };

/** How records of one kind are stored, and which of their fields are synced. */
export interface CollectionDefinition
  extends Definition<string>,
    Record<`${Place}Fields`, readonly string[]> {
  readonly nameOfSetInSync?: SyncSetName;
  /** What `typeof` says of each field's value. */
  readonly valueTypes: Readonly<Record<string, string>>;
  /** References that are never synced, each with the collection that it points to. */
  readonly localRelations: Readonly<Record<string, string>>;
}

function complete(name: CollectionName): CollectionDefinition {
  const { fields, ...definition } = definitions[name];
  const all = Object.entries<RecordField>(fields);
  const values = all.flatMap(([name, field]) => (isValue(field) ? { name, ...field } : []));
  const namesIn = (place: Place) => values.filter((value) => value.place === place).map(({ name }) => name);
  return {
    ...definition,
    nameOfSetInSync: (sets as Partial<Record<CollectionName, SyncSetName>>)[name],
    commonFields: namesIn("common"),
    cryptoFields: namesIn("crypto"),
    sodiumCryptoFields: namesIn("sodiumCrypto"),
    plainFields: namesIn("plain"),
    extractOnlyPlainFields: namesIn("extractOnlyPlain"),
    v3Fields: namesIn("v3"),
    valueTypes: Object.fromEntries(values.map(({ name, type }) => [name, type])),
    localRelations: Object.fromEntries(
      all.flatMap(([name, field]) => (isLocalReference(field) ? [[name, field.into]] : [])),
    ),
  };
}

export const collectionNames = Object.keys(definitions) as CollectionName[];

export const collectionDefinitions = Object.fromEntries(
  collectionNames.map((name) => [name, complete(name)]),
) as Readonly<Record<CollectionName, CollectionDefinition>>;

export const syncedCollectionNames = Object.keys(sets) as SyncedCollectionName[];

/** The fields of a kind that are its own: neither ids, nor vault, nor relations. */
export function ownFields(definition: CollectionDefinition): string[] {
  const { commonFields, cryptoFields, sodiumCryptoFields, plainFields, v3Fields } = definition;
  return [commonFields, cryptoFields, sodiumCryptoFields, plainFields, v3Fields].flat();
}

/** For each collection, the collection that each of its relations points to. */
export const relationsOf = Object.fromEntries(
  collectionNames.map((name) => {
    const { nameOfSetInSync, localRelations } = collectionDefinitions[name];
    const synced = Object.entries(nameOfSetInSync ? setRelations[nameOfSetInSync] : {}).map(
      ([field, set]) => [
        field,
        collectionNames.find((other) => collectionDefinitions[other].nameOfSetInSync === set),
      ],
    );
    return [name, { ...Object.fromEntries(synced), ...localRelations }];
  }),
) as Readonly<Record<CollectionName, Readonly<Record<string, CollectionName>>>>;

/** For each collection, the relations that point to it. */
export const relationsInto = Object.fromEntries(
  collectionNames.map((target) => [
    target,
    collectionNames.flatMap((name) =>
      Object.entries(relationsOf[name])
        .filter(([, into]) => into === target)
        .map(([relation]) => ({ name, relation })),
    ),
  ]),
) as unknown as Readonly<Record<CollectionName, readonly { name: CollectionName; relation: string }[]>>;
