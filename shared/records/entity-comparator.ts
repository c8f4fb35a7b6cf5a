interface Comparable<Kind> {
  isPotentialDuplicate(other: Kind): boolean;
}

/** Likeness, not equality, of two optional records: what the search for duplicates goes by. */
export function entityComparator<Kind extends Comparable<Kind>>(
  a: Kind | null | undefined,
  b: Kind | null | undefined,
): boolean {
  return a ? !!b && a.isPotentialDuplicate(b) : !b;
}
