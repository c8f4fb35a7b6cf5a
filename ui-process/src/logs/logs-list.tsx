/*
 * Shows the logs in a virtual table that scrolls under a sticky header. The virtualizer turns the
 * scroll position into a range of indexes, and each index becomes a LogRow. Comments and their
 * changes come from useLogBookmarks, and opening goes through useOpenLog. Both hooks keep their
 * handlers the same between renders while their dependencies do, which lets the memoized rows skip
 * drawing.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { useCallback, useRef } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { HistoryFields } from "#shared/records/history.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { innerFocusRing } from "../kit/shared-rules.ts";
import { useLogBookmarks } from "./bookmarks/use-log-bookmarks.ts";
import { LogRow } from "./log-row.tsx";
import { ROW_HEIGHT } from "./logs-grid.ts";
import { HEADER_HEIGHT, LogsGridHeader } from "./logs-grid-header.tsx";
import { openSessionLog } from "./open-session-log.ts";

const SPACE_AFTER_ROWS = 10;

const useStyles = defineStyles()({
  scroller: {
    height: "100%",
    overflow: "auto",
    scrollPaddingTop: HEADER_HEIGHT,
    background: "var(--entity-grid-background)",
    "&:focus-visible": innerFocusRing,
  },
  table: { display: "block", minWidth: "min-content", padding: "0 10px" },
  rows: { display: "block" },
});

/** Draws only the rows in sight, so that its cost does not grow with the history. */
export function LogsList({ logs }: { logs: readonly HistoryFields[] }) {
  const { classes } = useStyles();
  const scroller = useRef<HTMLDivElement>(null);
  const { commentOf, setComment, removeBookmark } = useLogBookmarks();
  const open = useOpenLog();
  const virtualizer = useVirtualizer({
    count: logs.length,
    // Read through a function because the ref is still empty during the first render.
    getScrollElement: () => scroller.current,
    // Rows are not measured after drawing, so this must be their real height. LogRow sets its
    // height from the same constant.
    estimateSize: () => ROW_HEIGHT,
    overscan: 10,
  });
  // The padding of the body stands in for the rows skipped above. If index 20 is the first one
  // drawn, it starts at 20 * 60 = 1200 pixels, and 100 logs set a height of 6010.
  const rows = virtualizer.getVirtualItems();
  return (
    <div ref={scroller} className={classes.scroller}>
      <table aria-label="Logs" aria-rowcount={logs.length + 1} className={classes.table}>
        <LogsGridHeader />
        <tbody
          className={classes.rows}
          style={{ height: logs.length * ROW_HEIGHT + SPACE_AFTER_ROWS, paddingTop: rows[0]?.start }}
        >
          {rows.map(({ index }) => {
            // The count given to the virtualizer is the length of this array, so the index is
            // expected to be in range.
            const log = logs[index]!;
            return (
              <LogRow
                key={log.local_id}
                log={log}
                index={index}
                isLast={index === logs.length - 1}
                comment={commentOf(log)}
                onOpen={open}
                onCommentChange={setComment}
                onRemoveBookmark={removeBookmark}
              />
            );
          })}
        </tbody>
      </table>
    </div>
  );
}

/** Of several calls in one turn of the event loop, only the first opens a log. */
function useOpenLog(): (log: HistoryFields) => void {
  const dispatch = useDispatch();
  const hasAccount = useSelector(isUserAuthorizedSelector);
  // A ref and not state, because the next call in the same turn must see the change at once and no
  // render is needed.
  const isOpening = useRef(false);
  return useCallback(
    (log) => {
      if (isOpening.current) return;
      isOpening.current = true;
      // Scheduled before the dispatches, so the flag is released even if one of them throws.
      setTimeout(() => {
        isOpening.current = false;
      });
      for (const action of openSessionLog(log, hasAccount)) dispatch(action);
    },
    [dispatch, hasAccount],
  );
}
