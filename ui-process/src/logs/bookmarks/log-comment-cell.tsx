/*
 * Shows a log's bookmark and comment in a table cell and opens the editor over that cell. The
 * editing state decides whether the editor is mounted, and opening, committing, cancelling and
 * removing all go through it. The bookmark itself belongs to the parent: changes are handed up
 * through the callbacks, and the comment comes back as a prop.
 */
import { useRef, useState } from "react";
import type { HistoryFields } from "#shared/records/history.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { innerFocusRing } from "../../kit/shared-rules.ts";
import { BookmarkMark } from "./bookmark-mark.tsx";
import { COMMENT_PLACEHOLDER, CommentEditor } from "./comment-editor.tsx";
import { CommentText } from "./comment-text.tsx";

export interface LogCommentCellProps {
  log: HistoryFields;
  /** Undefined for a log without a bookmark. */
  comment: string | undefined;
  disabled: boolean;
  /** Resolves to whether the comment was stored. */
  onCommentChange(log: HistoryFields, comment: string): Promise<boolean>;
  onRemoveBookmark(log: HistoryFields): void;
}

interface Editing {
  /**
   * The text the editor starts with, which commit also compares against to see whether the user
   * changed anything.
   */
  text: string;
  /** The mark of a log without a bookmark was clicked, so even an empty comment makes one. */
  isPendingBookmark: boolean;
}

const useStyles = defineStyles<void, "placeholder">()((_theme, _parameters, classes) => ({
  cell: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    minWidth: 0,
    padding: "0 15px",
    [`&:is(:hover, :focus-visible):not([data-editing]) .${classes.placeholder}`]: { visibility: "visible" },
    "&:focus-visible": innerFocusRing,
  },
  text: {
    display: "-webkit-box",
    overflow: "hidden",
    fontSize: 14,
    lineHeight: "20px",
    overflowWrap: "anywhere",
    whiteSpace: "pre-wrap",
    WebkitBoxOrient: "vertical",
    WebkitLineClamp: 2,
    "& a": {
      color: "var(--text-accent)",
      textDecoration: "none",
      "&:hover": { textDecoration: "underline" },
    },
  },
  locked: { color: "var(--text-secondary)" },
  placeholder: { visibility: "hidden", color: "var(--text-secondary)" },
}));

/** A log's bookmark and its comment. Clicks in here never open the log. */
export function LogCommentCell({
  log,
  comment,
  disabled,
  onCommentChange,
  onRemoveBookmark,
}: LogCommentCellProps) {
  const { classes, cx } = useStyles();
  const cell = useRef<HTMLTableCellElement>(null);
  const [editing, setEditing] = useState<Editing>();
  // An empty comment still is a bookmark, so the test is for undefined and not for a falsy value.
  const isBookmarked = comment !== undefined;

  const openEditor = () => {
    // Clicks inside the editor bubble up to the cell through React's tree, and the first check
    // keeps them from resetting the editing state. A locked log opens only when it has a comment,
    // which can then be read but not changed.
    if (!editing && (!disabled || comment)) setEditing({ text: comment ?? "", isPendingBookmark: false });
  };
  const removeBookmark = () => {
    // The mark inside the editor calls this too. If the bookmark was only pending, nothing is
    // stored yet, and closing the editor is all there is to undo.
    setEditing(undefined);
    if (isBookmarked) onRemoveBookmark(log);
  };
  // Takes the editing state as an argument because it is cleared before the comparison. With a
  // start text of "a", committing "a" sends nothing and "ab" is sent. After a click on an unset
  // mark, even "" is sent and makes a bookmark without a comment.
  const commit = async (text: string, { text: initialText, isPendingBookmark }: Editing) => {
    setEditing(undefined);
    // A teammate may have changed the comment since the editor opened; only what the user changed is sent.
    if (disabled || (!isPendingBookmark && text === initialText)) return;
    // After a failure the editor comes back with the typed text. The flag is set because this text
    // is now also the start text, and a second try would otherwise count as unchanged and be
    // dropped.
    if (!(await onCommentChange(log, text))) setEditing({ text, isPendingBookmark: true });
  };

  return (
    <td
      ref={cell}
      tabIndex={comment || (isBookmarked && !disabled) ? 0 : undefined}
      data-editing={editing && ""}
      className={classes.cell}
      onClick={(event) => {
        event.stopPropagation();
        openEditor();
      }}
      onKeyDown={(event) => {
        // Keys pressed on the mark or in the editor bubble up to here as well, and they must keep
        // their own meaning.
        if (event.key !== "Enter" || event.target !== event.currentTarget) return;
        // The editor moves the focus to its text area, where this same Enter could otherwise add a
        // line break.
        event.preventDefault();
        openEditor();
      }}
    >
      <BookmarkMark
        isSet={isBookmarked}
        disabled={disabled}
        onClick={isBookmarked ? removeBookmark : () => setEditing({ text: "", isPendingBookmark: true })}
      />
      {comment ? (
        <span className={cx(classes.text, disabled && classes.locked)}>
          <CommentText comment={comment} />
        </span>
      ) : (
        !disabled && <span className={cx(classes.text, classes.placeholder)}>{COMMENT_PLACEHOLDER}</span>
      )}
      {editing && cell.current && (
        <CommentEditor
          cell={cell.current}
          initialText={editing.text}
          isMarked={isBookmarked || editing.isPendingBookmark}
          readOnly={disabled}
          onCommit={(text) => void commit(text, editing)}
          onCancel={() => setEditing(undefined)}
          onMarkClick={removeBookmark}
        />
      )}
    </td>
  );
}
