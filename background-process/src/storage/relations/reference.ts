/** Identifies a stored record by its local id, its server id, or both. */
export interface Reference {
  readonly local_id?: number | null;
  readonly id?: number | null;
}

/** How rows refer to other rows. A server id without a local id means that this device has not seen the target. */
export interface StoredReference {
  readonly local_id: number | null;
  readonly id: number | null;
}

/** Whether the target has not been received yet. */
export function isUnseen({ local_id, id }: Reference): boolean {
  return !local_id && Boolean(id);
}

export function toStoredReference({ local_id, id }: Reference): StoredReference {
  return { local_id: local_id ?? null, id: id ?? null };
}

/** The references in a relation's value, which may be one reference, a list or nothing. */
export function referencesIn(value: unknown): readonly StoredReference[] {
  if (Array.isArray(value)) return value;
  return value ? [value as StoredReference] : [];
}

/** Replaces or drops each reference in a relation's value. */
export function mapReferences<Mapped>(
  value: unknown,
  map: (reference: StoredReference) => Mapped | null,
): Mapped | Mapped[] | null {
  const mapped = referencesIn(value).map(map);
  return Array.isArray(value) ? mapped.filter((each) => each !== null) : (mapped[0] ?? null);
}
