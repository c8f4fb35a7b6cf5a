/**
 * Checks for the few values from outside whose types every window needs at its start. Zod does this job everywhere
 * else, but with it a window would load 65 KB more of script before it shows anything.
 */
export type Check<Value = unknown> = (value: unknown) => value is Value;

export const isText: Check<string> = (value) => typeof value === "string";
export const isFlag: Check<boolean> = (value) => typeof value === "boolean";
export const isNumber: Check<number> = (value): value is number => Number.isFinite(value);

export const oneOf =
  <const Value>(...values: Value[]): Check<Value> =>
  (value): value is Value =>
    values.includes(value as Value);

export const optional =
  <Value>(check: Check<Value>): Check<Value | undefined> =>
  (value): value is Value | undefined =>
    value === undefined || check(value);

export const nullish =
  <Value>(check: Check<Value>): Check<Value | null | undefined> =>
  (value): value is Value | null | undefined =>
    value === null || value === undefined || check(value);

export const listOf =
  <Value>(check: Check<Value>): Check<Value[]> =>
  (value): value is Value[] =>
    Array.isArray(value) && value.every(check);

type Checks = Record<string, Check>;
type ValueOf<Each> = Each extends Check<infer Value> ? Value : never;
type OptionalName<Fields extends Checks> = {
  [Name in keyof Fields]: undefined extends ValueOf<Fields[Name]> ? Name : never;
}[keyof Fields];

/** An object with fields that pass these checks. */
export type Checked<Fields extends Checks> = {
  [Name in Exclude<keyof Fields, OptionalName<Fields>>]: ValueOf<Fields[Name]>;
} & { [Name in OptionalName<Fields>]?: ValueOf<Fields[Name]> };

/** The names of the fields that are missing or wrong. */
export const findFaults = (fields: Checks, value: object): string[] =>
  Object.keys(fields).filter((name) => !fields[name]!((value as Record<string, unknown>)[name]));

/** Further fields are allowed. */
export const objectWith =
  <Fields extends Checks>(fields: Fields): Check<Checked<Fields>> =>
  (value): value is Checked<Fields> =>
    typeof value === "object" && value !== null && findFaults(fields, value).length === 0;
