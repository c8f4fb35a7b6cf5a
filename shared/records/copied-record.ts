/** A record and the copy of it that was made in another vault. */
export interface CopiedRecord<Kind> {
  original: { local_id: number | null };
  copy: Kind;
}

/** Points a relation at the copy, if it is the original that it points to. */
export function replaceRelated<Name extends string, Kind extends { local_id: number | null }>(
  owner: { [Relation in Name]: Kind | null },
  name: Name,
  { original, copy }: CopiedRecord<Kind>,
): boolean {
  if (owner[name]?.local_id !== original.local_id) return false;
  owner[name] = copy;
  return true;
}
