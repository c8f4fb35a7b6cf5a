import { buildEntityLocalPath } from "./local-path.ts";

/** The members that every synced record has, in its plain form as in its class. */
export interface BaseFields {
  /** Key in this device's database; null until the record is first stored. */
  local_id: number | null;
  /** The server's identifier; null until the record has been pushed. */
  id: number | null;
  /** Server time text of the last change that the server knows. */
  updated_at: string | null;
  is_shared: boolean;
  /** Id of the vault key that encrypts the record; null in the personal vault. */
  encrypted_with: number | null;
  /** When this device last wrote the record; never leaves it. */
  local_updated_at: Date | null;
  /** The base members that `clone` has changed, by which the background process tells a move from an edit. */
  changedFields: readonly BaseField[];
}

type BaseField = Exclude<keyof BaseFields, "changedFields">;

/**
 * The input for building a record: any subset of its plain form. Nested records may be partial too, and a missing
 * value is the same as null.
 */
export type Init<Fields> = { readonly [Name in keyof Fields]?: InitValue<Fields[Name]> | null };

type InitValue<Value> = Value extends Date
  ? Value
  : Value extends readonly (infer Element)[]
    ? readonly InitValue<Element>[]
    : Value extends object
      ? Init<Value>
      : Value;

export const FIELDS: readonly BaseField[] = [
  "local_id",
  "id",
  "updated_at",
  "is_shared",
  "encrypted_with",
  "local_updated_at",
];

/** Most records have none, so they share the one list. */
const noChangedFields: readonly BaseField[] = Object.freeze([]);

export function isField(name: string): name is BaseField {
  return (FIELDS as readonly string[]).includes(name);
}

/**
 * The base of every synced record. Data members are own and enumerable and hold null for "no value"; everything
 * else is a getter or a method. So copying the members, as the codec does, yields a plain record from which the
 * constructor builds an equal one.
 */
export abstract class BaseEntity<Fields extends BaseFields = BaseFields> implements BaseFields {
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
  is_shared: boolean;
  encrypted_with: number | null;
  local_updated_at: Date | null;
  changedFields: readonly BaseField[];

  abstract readonly entityName: string;
  /** What the kind is called in analytics events. */
  abstract readonly nameInAnalytic: string;

  constructor(fields: Init<BaseFields>) {
    this.local_id = fields.local_id ?? null;
    this.id = fields.id ?? null;
    this.updated_at = fields.updated_at ?? null;
    this.is_shared = fields.is_shared ?? false;
    this.encrypted_with = fields.encrypted_with ?? null;
    this.local_updated_at = fields.local_updated_at ?? null;
    this.changedFields = fields.changedFields ?? noChangedFields;
  }

  get entityLocalPath(): string {
    return buildEntityLocalPath(this.entityName, this.local_id);
  }

  /** The base members that are changed once `patch` is applied, the newly changed ones first. */
  changed(patch?: object): readonly BaseField[] {
    if (!patch) return this.changedFields;
    return [...new Set([...Object.keys(patch).filter(isField), ...this.changedFields])];
  }

  /** Returns a copy with the patch applied; this record is unchanged. */
  clone(patch?: Init<Fields>): this {
    const Kind = this.constructor as new (fields: object) => this;
    return new Kind({ ...this, ...patch, changedFields: this.changed(patch) });
  }
}
