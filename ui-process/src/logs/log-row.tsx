/*
 * Draws one log as a table row of four cells on the shared column grid, and opens the log on a
 * click or on Enter. The comment and its handlers pass through to the comment cell unchanged. A
 * cell that uses a click for itself has to stop it, or the row opens the log as well.
 */
import { memo } from "react";
import { useSelector } from "react-redux";
import type { HistoryFields } from "#shared/records/history.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { innerFocusRing } from "../kit/shared-rules.ts";
import { LogCommentCell, type LogCommentCellProps } from "./bookmarks/log-comment-cell.tsx";
import { LogActorCell, LogDateCell, LogHostCell } from "./log-cells.tsx";
import { logsGrid, ROW_HEIGHT } from "./logs-grid.ts";
import { isLogLockedSelector } from "./logs-selectors.ts";

/**
 * Leaves out disabled because the row reads from the store whether the log is locked.
 */
interface LogRowProps extends Omit<LogCommentCellProps, "disabled"> {
  /**
   * Counts from 0 over the whole list, not just the drawn rows. The header is row 1 for
   * aria-rowindex, so index 0 becomes 2.
   */
  index: number;
  isLast: boolean;
  /**
   * The row is memoized, so this should be the same function on every render, or each row is drawn
   * again. The second click of a double click has a count of 2 and does not call it.
   */
  onOpen(log: HistoryFields): void;
}

const corner = "var(--corner-radius-large)";

const useStyles = defineStyles()({
  row: {
    ...logsGrid,
    height: ROW_HEIGHT,
    borderBottom: "1px solid var(--border-light)",
    background: "var(--entity-item-background)",
    color: "var(--text-primary)",
    cursor: "default",
    "&:hover:not(:has([data-editing]))": {
      backgroundImage: "linear-gradient(var(--surface-hover-light), var(--surface-hover-light))",
    },
    "&:focus-visible": innerFocusRing,
  },
  first: { borderTopLeftRadius: corner, borderTopRightRadius: corner },
  last: { borderBottom: "none", borderBottomLeftRadius: corner, borderBottomRightRadius: corner },
});

/** One connection: when, who, where to, and its bookmark. */
export const LogRow = memo(function LogRow({ index, isLast, onOpen, ...commentProps }: LogRowProps) {
  const { log } = commentProps;
  const { classes, cx } = useStyles();
  const isLocked = useSelector((state: RootState) => isLogLockedSelector(state, log));
  return (
    <tr
      tabIndex={0}
      aria-rowindex={index + 2}
      data-type="log"
      data-upload-status={log.log_status}
      className={cx(classes.row, index === 0 && classes.first, isLast && classes.last)}
      onClick={({ detail: clickCount }) => clickCount < 2 && onOpen(log)}
      onKeyDown={({ key, target, currentTarget }) =>
        key === "Enter" && target === currentTarget && onOpen(log)
      }
    >
      <LogDateCell log={log} />
      <LogActorCell log={log} />
      <LogHostCell log={log} />
      <LogCommentCell {...commentProps} disabled={isLocked} />
    </tr>
  );
});
