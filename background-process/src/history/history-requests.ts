import { put, takeEvery } from "typed-redux-saga";
import {
  deactivateHistory,
  deactivateHistoryByWindowId,
  prepareSessionLogsUpload,
  pushHistory,
  startSessionLogWriting,
} from "#shared/actions/entities.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { serviceHostsEnded, windowDestroyed } from "#shared/actions/windows.ts";
import { logger } from "#shared/logger/logger.ts";
import type { History } from "#shared/records/history.ts";
import { upsertHistoryEntities } from "#shared/state/entities.ts";
import { type LogFileStatuses, setLogFileStatusForItems, syncHistory } from "#shared/state/history.ts";
import { sync } from "#shared/state/sync.ts";
import { toPlainFailure } from "../plain-failure.ts";

import type { Store } from "../storage/store.ts";

/** Serves the connection history, and closes the entries of windows that are gone. */
export function* serveHistoryRequests(store: Store): Workflow {
  const { historyService, historyRepository } = store;
  /** The entries of pages that are gone, while their service hosts may still be writing logs. */
  const closingByWindow = new Map<number, number[]>();

  function* showChanged(localIds: readonly number[]): Workflow<History[]> {
    const changed = historyService.getHistoryEntitiesByLocalIds(localIds);
    if (changed.length > 0) yield* put(upsertHistoryEntities(changed));
    return changed;
  }

  function* end(localIds: readonly number[], prepareLog: boolean): Workflow {
    historyRepository.deactivateHistoryElement({ localIds, prepareLog });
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
      const { local_id } = historyService.setHistory(history, meta?.windowId);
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

  function* markFinished(localIds: readonly number[]): Workflow {
    historyRepository.sessionLogFinishedWriting(localIds);
    yield* showChanged(localIds);
  }

  yield* serveRequests(
    startSessionLogWriting,
    function* (localIds): Workflow {
      historyRepository.startSessionLogWriting(localIds);
      yield* showChanged(localIds);
    },
    toPlainFailure,
  );

  yield* serveRequests(prepareSessionLogsUpload, markFinished, toPlainFailure);

  yield* takeEvery(
    [windowDestroyed, deactivateHistoryByWindowId],
    function* ({ payload: windowId }: { payload: number }): Workflow {
      const localIds = historyRepository.takeLocalIdsOfWindow(windowId);
      if (localIds.length === 0) return;
      closingByWindow.set(windowId, [...(closingByWindow.get(windowId) ?? []), ...localIds]);
      try {
        const rows = historyRepository.getByLocalIds(localIds);
        const open = rows.filter(({ active }) => active).map(({ local_id }) => local_id!);
        yield* end(open, false);
      } catch (error) {
        logger.exception("The history of a closed window could not be ended", error);
      }
    },
  );

  // No page is left to pass on that a writer has finished, but one whose process is gone has.
  yield* takeEvery(serviceHostsEnded, function* ({ payload: windowId }): Workflow {
    const localIds = closingByWindow.get(windowId);
    closingByWindow.delete(windowId);
    if (!localIds) return;
    yield* markFinished(localIds);
    yield* put(syncHistory.request());
  });
}
