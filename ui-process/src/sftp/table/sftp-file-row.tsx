/* biome-ignore-all lint/a11y/useSemanticElements lint/a11y/useFocusableInteractive: the grid positions its rows freely, and keeps the focus itself */
import { useDraggable } from "@dnd-kit/core";
import { memo } from "react";
import type { FileEntry } from "#shared/files/file-entry.ts";
import { defineStyles } from "../../kit/index.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { FileIcon } from "../file-icon.tsx";
import type { RowDragData } from "../sftp-drag-and-drop.tsx";
import { ROW_HEIGHT, sftpTableColumns } from "./columns.ts";

interface SftpFileRowProps {
  id: string;
  entry: FileEntry;
  index: number;
  isSelected: boolean;
  /** Selected rows that touch form one shape. */
  isAfterSelected: boolean;
  isBeforeSelected: boolean;
  beginDrag: RowDragData["begin"];
}

const useStyles = defineStyles<void, "cell" | "detail">()((_theme, _parameters, classes) => ({
  row: {
    position: "absolute",
    left: 10,
    right: 10,
    display: "flex",
    alignItems: "center",
    height: ROW_HEIGHT,
    borderRadius: "var(--corner-radius-small-medium)",
    color: "var(--text-primary)",
    contain: "layout style",
    "&:hover": { background: "var(--surface-hover-basic)" },
  },
  selected: {
    "--file-icon-color": "var(--white)",
    color: "var(--white)",
    "&, &:hover": { background: "var(--button-accent)" },
    [`& .${classes.detail}`]: { color: "inherit" },
  },
  afterSelected: { borderTopLeftRadius: 0, borderTopRightRadius: 0 },
  beforeSelected: { borderBottomLeftRadius: 0, borderBottomRightRadius: 0 },
  hidden: { [`& .${classes.cell}`]: { opacity: 0.54 } },
  hiddenAndSelected: { "& svg": { opacity: 0.54 } },
  dragged: { opacity: 0.5 },
  cell: { minWidth: 0, paddingLeft: 10, boxSizing: "border-box", ...ellipsis },
  nameCell: { display: "flex", alignItems: "center", gap: 12 },
  names: { minWidth: 0 },
  name: { fontSize: 14, lineHeight: "18px", ...ellipsis },
  detail: { color: "var(--text-secondary)", fontSize: 12 },
  permissions: { fontSize: 10, letterSpacing: 0.3, lineHeight: "12px" },
}));

const [nameColumn, ...detailColumns] = sftpTableColumns;

/** The table handles clicks and keys, and finds the row by its `data-index`. */
export const SftpFileRow = memo(function SftpFileRow({
  id,
  entry,
  index,
  isSelected,
  isAfterSelected,
  isBeforeSelected,
  beginDrag,
}: SftpFileRowProps) {
  const { classes, cx } = useStyles();
  const { setNodeRef, listeners, isDragging } = useDraggable({
    id,
    disabled: !entry.isSelectable,
    data: { entry, begin: beginDrag } satisfies RowDragData,
  });
  return (
    <div
      ref={setNodeRef}
      {...listeners}
      id={id}
      role="row"
      aria-label={entry.filename}
      aria-rowindex={index + 2}
      aria-selected={isSelected}
      data-index={index}
      style={{ top: index * ROW_HEIGHT }}
      className={cx(
        classes.row,
        isSelected && classes.selected,
        isSelected && isAfterSelected && classes.afterSelected,
        isSelected && isBeforeSelected && classes.beforeSelected,
        entry.isHidden && (isSelected ? classes.hiddenAndSelected : classes.hidden),
        isDragging && classes.dragged,
      )}
    >
      <div
        role="gridcell"
        title={entry.filename}
        className={cx(classes.cell, classes.nameCell)}
        style={nameColumn!.style}
      >
        <FileIcon extension={entry.extension} />
        <div className={classes.names}>
          <div className={classes.name}>{nameColumn!.textOf(entry)}</div>
          {entry.permissions && (
            <div className={cx(classes.detail, classes.permissions)}>{entry.permissions}</div>
          )}
        </div>
      </div>
      {detailColumns.map(({ sortBy, style, textOf }) => {
        const text = entry.isSelectable ? textOf(entry) : "";
        return (
          <div
            key={sortBy}
            role="gridcell"
            title={text}
            data-column={sortBy}
            className={cx(classes.cell, classes.detail)}
            style={style}
          >
            {text}
          </div>
        );
      })}
    </div>
  );
});
