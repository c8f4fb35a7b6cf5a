/**
 * Compares members, items, bytes and dates, but not classes, so that a record equals its plain form. A missing
 * member equals an undefined one, but not null.
 */
export function deepEqual(a: unknown, b: unknown): boolean {
  if (a === b || Object.is(a, b)) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  if (kindOf(a) !== kindOf(b)) return false;
  if (a instanceof Date) return Object.is(a.getTime(), (b as Date).getTime());
  if (a instanceof Map) return haveEqualEntries(a, b as Map<unknown, unknown>);
  if (a instanceof Set) return a.size === (b as Set<unknown>).size && a.isSubsetOf(b as Set<unknown>);
  if (Array.isArray(a) || a instanceof Uint8Array) return haveEqualItems(a, b as ArrayLike<unknown>);
  return haveEqualMembers(a as Record<string, unknown>, b as Record<string, unknown>);
}

/** The classes whose content is not in their members. */
function kindOf(value: object) {
  if (Array.isArray(value)) return Array;
  return [Date, Uint8Array, Map, Set].find((kind) => value instanceof kind);
}

function haveEqualItems(a: ArrayLike<unknown>, b: ArrayLike<unknown>): boolean {
  if (a.length !== b.length) return false;
  for (let index = 0; index < a.length; index++) if (!deepEqual(a[index], b[index])) return false;
  return true;
}

function haveEqualEntries(a: Map<unknown, unknown>, b: Map<unknown, unknown>): boolean {
  if (a.size !== b.size) return false;
  for (const [key, value] of a) if (!b.has(key) || !deepEqual(value, b.get(key))) return false;
  return true;
}

function haveEqualMembers(a: Record<string, unknown>, b: Record<string, unknown>): boolean {
  for (const name of Object.keys(a)) if (!deepEqual(a[name], b[name])) return false;
  for (const name of Object.keys(b)) if (b[name] !== undefined && !Object.hasOwn(a, name)) return false;
  return true;
}
