/** Stands for the id of a record that is not stored yet: such records share one path per kind. */
const NEW_RECORD = "new";

/** Identifies a record on this device across all kinds: "host/12". */
export function buildEntityLocalPath(
  entityName: string,
  localId: number | string | null | undefined,
): string {
  return `${entityName}/${localId ?? NEW_RECORD}`;
}

export function parseLocalPath(path: string | null | undefined): {
  entityType: string | null;
  localId: number | null;
} {
  const pieces = path?.split("/") ?? [];
  const localId = Number(pieces.pop()) || null;
  return { entityType: pieces[0] ?? null, localId };
}
