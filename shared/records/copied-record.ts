/** A record and the copy of it that was made in another vault. */
export interface CopiedRecord<Kind> {
  original: { local_id: number | null };
  copy: Kind;
}

/** Redirects a relation to the copy if it points to the original. */
export function replaceRelated<Name extends string, Kind extends { local_id: number | null }>(
  owner: { [Relation in Name]: Kind | null },
  name: Name,
  { original, copy }: CopiedRecord<Kind>,
): boolean {
  if (owner[name]?.local_id !== original.local_id) return false;
  owner[name] = copy;
  return true;
}
