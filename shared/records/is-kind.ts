/** The class test of record kinds that are known by their name, in class or in plain form. */
export function isKind(value: unknown, entityName: string): boolean {
  return (value as { entityName?: unknown } | null | undefined)?.entityName === entityName;
}
