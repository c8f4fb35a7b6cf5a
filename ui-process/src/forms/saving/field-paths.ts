/** A field of a record, or one below it: "label", "ssh_config.port". */
export type FieldPath<Entity> = (keyof Entity & string) | `${keyof Entity & string}.${string}`;

export interface FieldChange<Entity> {
  fieldName: FieldPath<Entity>;
  fieldValue: unknown;
}

export const getFieldValue = (record: object, path: string): unknown =>
  path.split(".").reduce<unknown>((value, name) => Object(value)[name], record);

/** A copy with the value at the path; settings that are missing on the way are made. */
export function withFieldValue(record: object | null | undefined, path: string, value: unknown): object {
  const [name = path, ...below] = path.split(".");
  const next = below.length === 0 ? value : withFieldValue(Object(record)[name], below.join("."), value);
  return { ...record, [name]: next };
}
