import { useMemo, useState } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { HistoryFields } from "#shared/records/history.ts";
import { removeBookmark, setBookmark } from "#shared/state/history.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { failureNotice } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { bookmarksMapSelector } from "../logs-selectors.ts";

/** A change that has not been answered yet. Without a comment it removes the bookmark. */
interface Pending {
  comment: string | undefined;
}

/**
 * The stored bookmarks with the user's latest changes laid over them. The stored map has a change before it is
 * answered, so dropping the change at its answer shows either the change or, after a failure, what is stored.
 */
export function useLogBookmarks() {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const bookmarksMap = useSelector(bookmarksMapSelector);
  const [pending, setPending] = useState<Record<number, Pending>>({});

  const changes = useMemo(() => {
    /** Resolves to whether the change was stored. */
    async function change(localId: number, own: Pending, request: Promise<void>): Promise<boolean> {
      setPending((all) => ({ ...all, [localId]: own }));
      try {
        await request;
        return true;
      } catch {
        const title =
          own.comment === undefined ? "Couldn't remove the bookmark" : "Couldn't save the bookmark";
        store.dispatch(failureNotice(title, "Please try again."));
        return false;
      } finally {
        setPending(({ [localId]: latest, ...others }) =>
          latest && latest !== own ? { ...others, [localId]: latest } : others,
        );
      }
    }
    const report = ({ id }: HistoryFields, properties: object) =>
      store.dispatch(
        analytics("logBookmarkStateChanged", { historyItemID: String(id ?? -1), ...properties }),
      );

    return {
      setComment(log: HistoryFields, typed: string): Promise<boolean> {
        const historyLocalId = log.local_id!;
        const comment = typed.trim();
        const former = bookmarksMapSelector(store.getState())[historyLocalId];
        report(log, {
          logBookmarkState: former !== undefined && former !== comment ? "Updated" : "Enabled",
          hasComment: comment ? "yes" : "no",
        });
        return change(
          historyLocalId,
          { comment },
          dispatchRequest(runner, setBookmark, { historyLocalId, comment }),
        );
      },
      removeBookmark(log: HistoryFields): void {
        const historyLocalId = log.local_id!;
        report(log, { logBookmarkState: "Disabled" });
        void change(
          historyLocalId,
          { comment: undefined },
          dispatchRequest(runner, removeBookmark, { historyLocalId }),
        );
      },
    };
  }, [store, runner]);

  /** Undefined for a log without a bookmark. */
  const commentOf = ({ local_id }: HistoryFields): string | undefined =>
    (pending[local_id!] ?? { comment: bookmarksMap[local_id!] }).comment;
  return { commentOf, ...changes };
}
