import { select } from "typed-redux-saga";
import { deleteTag, saveTag } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { serveRecordRequests } from "../records/serve-record-requests.ts";
import type { Fields } from "../storage/collections/sync-model.ts";
import type { Store } from "../storage/store.ts";

/** Accepts the tags of the vaults that the user may change. */
export const isEditableTag = (state: RootState) => (tag: Fields) => canEditVaultDataSelector(state, tag);

/** Renames and removes tags. Hosts in vaults that the user may only view keep theirs. */
export function* serveTagRequests(store: Store): Workflow {
  yield* serveRecordRequests(store, saveTag, function* ({ previousValue, newValue }): Workflow {
    const label = newValue.trim();
    if (!label) throw new Error("A tag needs a label");
    store.tagsRepository.upsertBy({ previousValue, newValue: label }, yield* select(isEditableTag));
  });

  yield* serveRecordRequests(store, deleteTag, function* (label): Workflow {
    store.tagsRepository.deleteBy(label, yield* select(isEditableTag));
  });
}
