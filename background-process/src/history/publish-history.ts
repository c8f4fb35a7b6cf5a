import { put } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { patchHistory, updateEntities } from "#shared/state/entities.ts";
import type { Store } from "../storage/store.ts";

/**
 * Gives the windows the history entries and logs that have changed since the last call, or all of them. A team's
 * history is far too long to decrypt at every sync.
 */
export function* publishHistory(
  { historyService, historyRepository }: Pick<Store, "historyService" | "historyRepository">,
  what: "all" | "changes",
): Workflow {
  const deviceSet = historyRepository.getDeviceSet();
  const { isWhole, histories, logSet } = historyService.takeChanges(what);
  yield* put(
    isWhole
      ? updateEntities({ histories: histories.changed, logSet: logSet.changed, deviceSet })
      : patchHistory({ histories, logSet, deviceSet }),
  );
}
