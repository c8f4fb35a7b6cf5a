/*
 * Turns the payload of a failed sync into tags and details for a crash report. The payload is
 * searched for a single refused record first and for rejected sets second, and the error made from
 * it serves only to carry those fields.
 */
import { SafeToLogError, SyncTransportError } from "#shared/errors.ts";

/** The service's details about the records for which it refused a push. */
abstract class SyncObjectError extends SafeToLogError {
  readonly objectSet: string;
  readonly extra: Record<string, unknown> | undefined;

  constructor(message: string, objectSet: string, extra?: Record<string, unknown>) {
    super(message);
    this.objectSet = objectSet;
    this.extra = extra;
  }
}

class SyncObjectMergeError extends SyncObjectError {
  constructor(objectSet: string, localId: unknown) {
    // Leaves extra undefined when there is no id, so the report gets no empty detail.
    const extra = localId === undefined ? undefined : { local_id: localId };
    super(`Sync object merge error for ${objectSet}`, objectSet, extra);
  }
}

class SyncSetValidationError extends SyncObjectError {
  constructor(objectSets: string) {
    super(`Set validation error for ${objectSets}`, objectSets);
  }
}

function toSyncObjectError({ payload }: Pick<SyncTransportError, "payload">): SyncObjectError | undefined {
  // Object() turns null and undefined into an empty object, so a payload that lacks any of these
  // levels gives undefined fields instead of throwing.
  const data = Object(Object(payload).data);
  const { object_set, local_id } = Object(data.object);
  if (typeof object_set === "string") return new SyncObjectMergeError(object_set, local_id);
  // For a payload with the keys host_set, now and key_set this keeps two names, and the tag
  // becomes "host_set:key_set".
  const sets = Object.keys(Object(data.payload)).filter((name) => name.endsWith("_set"));
  return sets.length > 0 ? new SyncSetValidationError(sets.join(":")) : undefined;
}

/** Context for a crash report: the records on which a sync failed. */
export function syncErrorReportContext(error: unknown) {
  const cause = error instanceof SyncTransportError ? toSyncObjectError(error) : undefined;
  // Undefined for other errors and for payloads that name no set.
  return cause && { tags: { object_set: cause.objectSet }, extra: cause.extra };
}
