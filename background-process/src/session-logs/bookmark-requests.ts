import { call, put, select, takeEvery } from "typed-redux-saga";
import { callRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { getBookmarksMap, removeBookmark, setBookmark } from "#shared/state/history.ts";
import { userSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { toPlainFailure } from "../plain-failure.ts";

/** A change is stored and in the windows' map before it is answered. It goes to the service after that. */
export function* serveBookmarkRequests(facade: ApiFacade): Workflow {
  const { historyRepository } = facade.store;

  yield* serveRequests(
    getBookmarksMap,
    () => Object.fromEntries(historyRepository.getBookmarksMap()),
    toPlainFailure,
  );

  yield* serveRequests(
    setBookmark,
    function* ({ historyLocalId, comment }): Workflow {
      const rows = historyRepository.getByLocalIds([historyLocalId]);
      if (rows.length === 0) throw new Error("The entry to bookmark is gone.");
      historyRepository.setBookmarkByHistoryLocalId(historyLocalId, comment);
      yield* callRequest(getBookmarksMap, undefined);
    },
    toPlainFailure,
  );

  yield* serveRequests(
    removeBookmark,
    function* ({ historyLocalId }): Workflow {
      historyRepository.removeBookmarkByHistoryLocalId(historyLocalId);
      yield* callRequest(getBookmarksMap, undefined);
    },
    toPlainFailure,
  );

  yield* takeEvery([setBookmark.success.type, removeBookmark.success.type], function* (): Workflow {
    const profile = yield* select(userSelector);
    yield* call(() => facade.syncBookmarks(profile));
    yield* put(getBookmarksMap.request());
  });
}
