/** Names a stored record by its key on this device, by the server's id, or by both. */
export interface Reference {
  readonly local_id?: number | null;
  readonly id?: number | null;
}

/** How rows name other rows. The server's id alone means that the target has not been seen on this device. */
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

/** What a relation of a row holds: one reference, a list of them, or none. */
export function referencesIn(value: unknown): readonly StoredReference[] {
  if (Array.isArray(value)) return value;
  return value ? [value as StoredReference] : [];
}

/** Puts something else in the place of each reference that a relation holds, or nothing. */
export function mapReferences<Mapped>(
  value: unknown,
  map: (reference: StoredReference) => Mapped | null,
): Mapped | Mapped[] | null {
  const mapped = referencesIn(value).map(map);
  return Array.isArray(value) ? mapped.filter((each) => each !== null) : (mapped[0] ?? null);
}
