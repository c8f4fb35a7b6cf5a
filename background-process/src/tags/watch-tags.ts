import { put, select, take } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { refreshTags } from "#shared/state/tags-filter.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import type { Store } from "../storage/store.ts";
import { isEditableTag } from "./tag-requests.ts";

/** Publishes the tags whenever the hosts have been published, or the user's rights have changed. */
export function* watchTags(store: Store): Workflow {
  let published: unknown[] = [];
  while (true) {
    yield* take("*");
    const state: RootState = yield* select();
    const causes = [state.entities.hosts, editableVaultsSelector(state)];
    if (causes.every((cause, place) => cause === published[place])) continue;
    published = causes;
    yield* put(refreshTags(store.tagsRepository.getUniqueTags(isEditableTag(state))));
  }
}
