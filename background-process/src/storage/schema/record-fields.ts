import type { BaseFields } from "#shared/records/base-entity.ts";

const places = [
  /** In schema v5 sent outside the encrypted content, like the ids and the vault. */
  "common",
  /** Encrypted on disk and for the service. */
  "crypto",
  /** Encrypted on disk, but sent unencrypted in schema v3. */
  "sodiumCrypto",
  /** Stored unencrypted on this device. */
  "plain",
  /** Taken from received content, never written into it. */
  "extractOnlyPlain",
  /** Only used in schema v3. */
  "v3",
] as const;
export type Place = (typeof places)[number];

interface Value<Type> {
  readonly type: Type;
  readonly place: Place;
}

const valuesOf = <Type extends string>(type: Type) =>
  Object.fromEntries(places.map((place) => [place, { type, place }])) as Record<Place, Value<Type>>;

/** How a value is stored and sent: `text.crypto` is a text that is always encrypted. */
export const text = valuesOf("string");
export const number = valuesOf("number");
export const flag = valuesOf("boolean");
export const object = valuesOf("object");

/** Refers to a record of this collection, and is never synced. */
export const localReferenceTo = <Name extends string>(into: Name) => ({ into });

/** The record is assembled with a value that other records hold, or that is never stored. */
export const elsewhere = "elsewhere";

export type RecordField = Value<string> | { readonly into: string } | typeof elsewhere;
export const isValue = (field: RecordField) => typeof field === "object" && "place" in field;
export const isLocalReference = (field: RecordField) => typeof field === "object" && "into" in field;

type FieldFor<Content, Name> =
  | typeof elsewhere
  | (Content extends string
      ? Value<"string">
      : Content extends number
        ? Value<"number">
        : Content extends boolean
          ? Value<"boolean">
          : // An object may be stored as a text.
            Value<"object" | "string"> | { readonly into: Name });

/**
 * Names every field that the records of a kind have, or it does not compile: a field that is missing would be neither
 * stored nor synced.
 */
export type FieldsOf<Kind, SyncedRelation, Name> = {
  readonly [Field in Exclude<
    keyof Kind,
    keyof BaseFields | "entityName" | "cloudType" | SyncedRelation
  >]: FieldFor<NonNullable<Kind[Field]>, Name>;
};
