import { call } from "typed-redux-saga";
import type { RequestFamily } from "#shared/actions/create-request.ts";
import { formEditOf } from "#shared/actions/form-edit.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { mergeEdits } from "#shared/records/merge-edits.ts";
import type { Store } from "../storage/store.ts";
import { serveRecordRequests } from "./serve-record-requests.ts";

interface SavedKind<Payload, Kind, Result> {
  RecordClass: new (fields: object) => Kind;
  recordOf(payload: Payload): object;
  getStored(reference: { local_id: number }): Kind | null;
  /** Writes the record before it waits for anything, and returns the stored copy. */
  save(record: Kind, payload: Payload): Workflow<Result>;
}

/**
 * Serves the request that saves one kind of record. A form's changes are applied to the record as it is stored at
 * this moment, so they neither overwrite what another window has just saved nor bring back what it has deleted.
 */
export function* serveRecordSaves<Payload, Kind extends { local_id: number | null }, Result>(
  store: Store,
  family: RequestFamily<Payload, Result>,
  { RecordClass, recordOf, getStored, save }: SavedKind<NoInfer<Payload>, Kind, NoInfer<Result>>,
): Workflow {
  // By form id. A window that closes during the first save of a record sends its last changes without the new id.
  const createdIds = new Map<string, Promise<number | null>>();

  function* create(record: Kind, payload: Payload, formId: string): Workflow<Result> {
    const createdId = Promise.withResolvers<number | null>();
    createdIds.set(formId, createdId.promise);
    try {
      const saved = yield* save(record, payload);
      createdId.resolve(record.local_id);
      return saved;
    } finally {
      createdId.resolve(null);
    }
  }

  yield* serveRecordRequests(store, family, function* (payload, request): Workflow<Result> {
    const sent = new RecordClass(recordOf(payload));
    const edit = formEditOf(request);
    if (!edit) return yield* save(sent, payload);

    const createdId = createdIds.get(edit.formId);
    const local_id = sent.local_id ?? (createdId ? yield* call(() => createdId) : null);
    if (local_id === null) return yield* create(sent, payload, edit.formId);
    const stored = getStored({ local_id });
    if (!stored) throw new SafeToLogError("The edited record has been removed");
    return yield* save(new RecordClass(mergeEdits(new RecordClass(edit.base), sent, stored)), payload);
  });
}
