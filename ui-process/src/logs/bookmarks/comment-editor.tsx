/*
 * Shows a popover over a table cell in which the comment of a bookmark is typed. The text is a
 * local draft that starts from initialText and does not follow later changes of that prop. It
 * leaves through onCommit, and the popover is open for as long as the editor is mounted, so the
 * owner has to unmount it in its handlers.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { Popover } from "../../kit/popups/popover.tsx";
import { bareInput } from "../../kit/shared-rules.ts";
import { ROW_HEIGHT } from "../logs-grid.ts";
import { BookmarkMark } from "./bookmark-mark.tsx";

export const COMMENT_PLACEHOLDER = "Add a comment";
const MOST_CHARACTERS = 2000;
/**
 * Stands in when the cell reports a client width of 0, as an element without layout does.
 */
const FALLBACK_WIDTH = 800;

interface CommentEditorProps {
  /** The editor lies over this cell. */
  cell: Element;
  initialText: string;
  isMarked: boolean;
  readOnly: boolean;
  onCommit(text: string): void;
  onCancel(): void;
  onMarkClick(): void;
}

const useStyles = defineStyles()({
  panel: { maxWidth: "none", padding: 0 },
  editor: {
    display: "flex",
    gap: 10,
    minWidth: 250,
    minHeight: ROW_HEIGHT - 1,
    padding: "16px 15px 16px 15px",
  },
  text: {
    ...bareInput,
    flex: 1,
    minHeight: 24,
    maxHeight: 96,
    marginTop: 1,
    resize: "none",
    fontSize: 14,
    lineHeight: "24px",
    ...({ fieldSizing: "content" } as object),
    "&::placeholder": { color: "var(--text-secondary)" },
  },
});

/** Enter or a click outside commits the comment, Escape drops the change. */
export function CommentEditor({ cell, initialText, isMarked, readOnly, ...handlers }: CommentEditorProps) {
  const { classes } = useStyles();
  const [text, setText] = useState(initialText);
  const area = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    area.current?.focus({ preventScroll: true });
    // A position past the end is clamped to the length of the text, so this puts the caret after
    // the last character.
    area.current?.setSelectionRange(MOST_CHARACTERS, MOST_CHARACTERS);
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, shiftKey, target, nativeEvent } = event;
    // While an input method composes text, Enter and Escape belong to it and must neither commit
    // nor cancel.
    if (nativeEvent.isComposing) return void event.stopPropagation();
    if (key === "Escape") {
      // A handler further up that closes the popover on Escape would run onClose, which commits
      // the very text that is being dropped.
      event.stopPropagation();
      handlers.onCancel();
    } else if (key === "Enter" && !shiftKey && target === area.current) {
      // Keeps Enter from adding a line break, which Shift+Enter still does. Enter on the mark
      // fails the target check and presses that button instead.
      event.preventDefault();
      handlers.onCommit(text);
    }
  };
  return (
    <Popover
      open
      aria-label="Bookmark comment"
      anchorEl={cell}
      anchorOrigin={{ vertical: "top", horizontal: "left" }}
      className={classes.panel}
      onClose={() => handlers.onCommit(text)}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it takes the focus of a click beside the text, so that Escape still cancels */}
      <div
        tabIndex={-1}
        className={classes.editor}
        style={{ width: cell.clientWidth || FALLBACK_WIDTH }}
        onKeyDown={onKeyDown}
      >
        <BookmarkMark isSet={isMarked} disabled={readOnly} onClick={handlers.onMarkClick} />
        <textarea
          ref={area}
          aria-label="Comment"
          placeholder={COMMENT_PLACEHOLDER}
          className={classes.text}
          readOnly={readOnly}
          value={text}
          onChange={({ target }) => setText(target.value.slice(0, MOST_CHARACTERS))}
        />
      </div>
    </Popover>
  );
}
