import { call, put, takeEvery } from "typed-redux-saga";
import {
  deactivateHistory,
  deactivateHistoryByWindowId,
  prepareSessionLogsUpload,
  pushHistory,
} from "#shared/actions/entities.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { windowDestroyed } from "#shared/actions/windows.ts";
import { logger } from "#shared/logger/logger.ts";
import type { History } from "#shared/records/history.ts";
import { upsertHistoryEntities } from "#shared/state/entities.ts";
import { type LogFileStatuses, setLogFileStatusForItems, syncHistory } from "#shared/state/history.ts";
import { sync } from "#shared/state/sync.ts";
import { toPlainFailure } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";

/** Serves the connection history, and closes the entries of windows that are gone. */
export function* serveHistoryRequests(store: Store): Workflow {
  const { historyService, historyRepository } = store;
  /** The open history entries of each window. */
  const openByWindow = new Map<number | undefined, Set<number>>();

  function* showChanged(localIds: readonly number[]): Workflow<History[]> {
    const changed = yield* call(() => historyService.getHistoryEntitiesByLocalIds(localIds));
    if (changed.length > 0) yield* put(upsertHistoryEntities(changed));
    return changed;
  }

  function* end(localIds: readonly number[], prepareLog: boolean): Workflow {
    yield* call(() => historyRepository.deactivateHistoryElement({ localIds, prepareLog }));
    for (const open of openByWindow.values()) for (const id of localIds) open.delete(id);
    const changed = yield* showChanged(localIds);
    if (changed.length === 0) return;
    const statuses: LogFileStatuses = Object.fromEntries(
      changed.map(({ local_id, session_log_data }) => [
        local_id,
        session_log_data ? "available" : "not available",
      ]),
    );
    yield* put(setLogFileStatusForItems(statuses));
    yield* put(sync.request("does-not-block-ui"));
  }

  yield* serveRequests(
    pushHistory,
    function* (history, { meta }): Workflow<number> {
      const { local_id } = yield* call(() => historyService.setHistory(history));
      const open = openByWindow.get(meta?.windowId) ?? new Set();
      openByWindow.set(meta?.windowId, open.add(local_id!));
      yield* showChanged([local_id!]);
      yield* put(syncHistory.request());
      return local_id!;
    },
    toPlainFailure,
  );

  yield* serveRequests(
    deactivateHistory,
    ({ localIds, prepareLog }) => end(localIds, prepareLog),
    toPlainFailure,
  );

  yield* serveRequests(
    prepareSessionLogsUpload,
    (localIds) => historyRepository.sessionLogFinishedWriting(localIds),
    toPlainFailure,
  );

  yield* takeEvery(
    [windowDestroyed, deactivateHistoryByWindowId],
    function* ({ payload: windowId }: { payload: number }): Workflow {
      const open = openByWindow.get(windowId);
      openByWindow.delete(windowId);
      if (!open?.size) return;
      try {
        yield* end([...open], true);
      } catch (error) {
        logger.exception("The history of a closed window could not be ended", error);
      }
    },
  );
}
