import { useVirtualizer } from "@tanstack/react-virtual";
import {
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useRef,
} from "react";
import type { FileEntry } from "#shared/files/file-entry.ts";
import type { SftpSorting } from "#shared/state/sftp.ts";
import { findByKey } from "../../base/desktop/folder-listing.ts";
import { ignoreHeldEnter } from "../../kit/ignore-held-enter.ts";
import { defineStyles } from "../../kit/index.ts";
import type { PanelId } from "../panel/sftp-panel.ts";
import { ColumnHeaders } from "./column-headers.tsx";
import { HEADER_HEIGHT, ROW_HEIGHT } from "./columns.ts";
import { SftpFileRow } from "./sftp-file-row.tsx";
import type { Selection } from "./use-selection.ts";

export interface MenuPosition {
  top: number;
  left: number;
}

interface FileGridProps {
  ref: RefObject<HTMLDivElement | null>;
  panelId: PanelId;
  path: string;
  rows: FileEntry[];
  sorting: SftpSorting;
  selection: Selection;
  isLoading: boolean;
  onOpen: (entry: FileEntry) => void;
  onGoUp: () => void;
  onDelete: () => void;
  onContextMenu: (position: MenuPosition) => void;
}

const OVERSCAN = 10;
const GAP_ABOVE_ROWS = 6;
const rowHeight = () => ROW_HEIGHT;

const useStyles = defineStyles()({
  grid: {
    position: "absolute",
    inset: 0,
    overflowX: "hidden",
    overflowY: "auto",
    outline: "none",
    cursor: "default",
    scrollbarGutter: "stable",
    userSelect: "none",
    container: "files / inline-size",
    // The icon tells the kind as well.
    "@container files (max-width: 420px)": { "& [data-column=extension]": { display: "none" } },
    // With a selection, that shows where the keyboard is.
    "&:focus-visible:not([aria-activedescendant])": {
      outline: "1px solid var(--border-accent)",
      outlineOffset: -1,
      "--focus-frame": "var(--border-accent)",
    },
  },
  // The room below the last row is for clicks on the folder itself.
  rows: { position: "relative", margin: `${GAP_ABOVE_ROWS}px 0 ${ROW_HEIGHT}px` },
});

/** The position that a key moves to, if it is a key that moves. */
function positionAfterKey(
  key: string,
  { cursor, successor }: Selection,
  rows: FileEntry[],
  rowsOnPage: number,
): number | undefined {
  const jumps: Record<string, number> = {
    Home: 0,
    End: rows.length - 1,
    PageUp: Math.max(cursor - rowsOnPage, 0),
    PageDown: Math.min(cursor + rowsOnPage, rows.length - 1),
  };
  if (successor !== -1 && (key === "ArrowDown" || key === "ArrowUp")) return successor;
  const named = rows.map(({ filename }, index) => ({ name: filename, index }));
  return jumps[key] ?? findByKey(named, cursor, key)?.index;
}

/** The rows of a folder, of which only those in view are rendered. */
export function FileGrid({
  ref,
  panelId,
  path,
  rows,
  sorting,
  selection,
  isLoading,
  ...commands
}: FileGridProps) {
  const { classes } = useStyles();
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => ref.current,
    estimateSize: rowHeight,
    overscan: OVERSCAN,
    scrollMargin: HEADER_HEIGHT + GAP_ABOVE_ROWS,
    scrollPaddingStart: HEADER_HEIGHT + GAP_ABOVE_ROWS,
  });
  useLayoutEffect(() => void ref.current?.scrollTo(0, 0), [path]);

  // A stable function, so that scrolling renders only the rows that come into view.
  const latest = useRef(selection);
  latest.current = selection;
  const beginDrag = useCallback(
    (entry: FileEntry) => {
      if (latest.current.has(entry)) return { panelId, items: latest.current.items };
      latest.current.select(entry.filename);
      return { panelId, items: [entry] };
    },
    [panelId],
  );

  const entryAt = ({ target }: MouseEvent): FileEntry | undefined =>
    rows[Number((target as Element).closest<HTMLElement>("[data-index]")?.dataset.index)];
  const rowId = (index: number) => `${panelId}-row-${index}`;

  const onClick = (event: MouseEvent) => {
    const entry = entryAt(event);
    if (entry) selection.select(entry.filename, event);
    else if (!(event.target as Element).closest("[role=columnheader]")) selection.clear();
  };

  const onDoubleClick = (event: MouseEvent) => {
    const entry = entryAt(event);
    if (entry && !event.ctrlKey && !event.metaKey && !event.shiftKey) commands.onOpen(entry);
  };

  const onContextMenu = (event: MouseEvent) => {
    if (isLoading) return;
    const isByKeyboard = event.button === -1;
    const cursorBox =
      isByKeyboard && document.getElementById(rowId(selection.cursor))?.getBoundingClientRect();
    if (cursorBox)
      return commands.onContextMenu({ top: cursorBox.bottom, left: cursorBox.left + ROW_HEIGHT });
    const entry = entryAt(event);
    if (!entry && !isByKeyboard) selection.clear();
    if (entry && !selection.has(entry)) selection.select(entry.filename);
    commands.onContextMenu({ top: event.clientY, left: event.clientX });
  };

  const commandOfKey = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) => {
    if (ctrlKey || metaKey || altKey) return key === "a" && !altKey ? selection.selectAll : undefined;
    const current = rows[selection.cursor];
    if (key === "Enter") return current && (() => commands.onOpen(current));
    if (key === "Backspace") return commands.onGoUp;
    if (key === "Delete") return commands.onDelete;
    if (key === "Escape") return selection.clear;
    const rowsOnPage = Math.floor((ref.current!.clientHeight - HEADER_HEIGHT) / ROW_HEIGHT);
    const position = positionAfterKey(key, selection, rows, rowsOnPage);
    if (position === undefined || !rows[position]) return undefined;
    return () => {
      // With a letter, Shift only makes a capital.
      selection.select(rows[position]!.filename, { shiftKey: shiftKey && key.length > 1 });
      virtualizer.scrollToIndex(position);
    };
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (isLoading || event.defaultPrevented || event.target !== event.currentTarget) return;
    const command = commandOfKey(event);
    if (!command) return;
    event.preventDefault();
    event.stopPropagation();
    command();
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a table element could not position its rows freely
    <div
      ref={ref}
      role="grid"
      aria-label="Files"
      aria-multiselectable
      aria-busy={isLoading}
      aria-rowcount={rows.length + 1}
      aria-activedescendant={selection.cursor === -1 ? undefined : rowId(selection.cursor)}
      tabIndex={0}
      className={classes.grid}
      // Otherwise an Enter that has confirmed a new name, and is still held, would open the file again and again.
      onKeyDownCapture={ignoreHeldEnter}
      {...{ onClick, onDoubleClick, onContextMenu, onKeyDown }}
    >
      <ColumnHeaders sorting={sorting} />
      <div className={classes.rows} style={{ height: rows.length * ROW_HEIGHT }}>
        {virtualizer.getVirtualItems().map(({ index }) => (
          // Not keyed by name, which a server can list twice.
          <SftpFileRow
            key={index}
            id={rowId(index)}
            entry={rows[index]!}
            index={index}
            isSelected={selection.has(rows[index])}
            isAfterSelected={selection.has(rows[index - 1])}
            isBeforeSelected={selection.has(rows[index + 1])}
            beginDrag={beginDrag}
          />
        ))}
      </div>
    </div>
  );
}
