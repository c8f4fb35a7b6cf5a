interface Comparable<Kind> {
  isPotentialDuplicate(other: Kind): boolean;
}

/** Compares two optional records for similarity, not equality. The search for duplicates uses it. */
export function entityComparator<Kind extends Comparable<Kind>>(
  a: Kind | null | undefined,
  b: Kind | null | undefined,
): boolean {
  return a ? !!b && a.isPotentialDuplicate(b) : !b;
}
