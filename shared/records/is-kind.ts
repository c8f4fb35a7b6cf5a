/** Checks a record's kind by its name, so that it works for class instances and plain records. */
export function isKind(value: unknown, entityName: string): boolean {
  return (value as { entityName?: unknown } | null | undefined)?.entityName === entityName;
}
