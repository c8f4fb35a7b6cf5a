/** For optional entries inside a list: `[a, ...insertIf(condition, [b])]`. */
export function insertIf<Element>(condition: unknown, list: readonly Element[]): readonly Element[] {
  return condition ? list : [];
}

/** For optional fields inside an object: `{ a, ...insertObjectIf(condition, { b }) }`. */
export function insertObjectIf<Fields extends object>(
  condition: unknown,
  fields: Fields,
): Fields | Record<never, never> {
  return condition ? fields : {};
}
