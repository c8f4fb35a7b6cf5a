import { DndContext, DragOverlay, type DragStartEvent, type Modifier, pointerWithin } from "@dnd-kit/core";
import { type ReactNode, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import type { FileEntry } from "#shared/files/file-entry.ts";
import { useDragSensors } from "../kit/hooks/use-drag-sensors.ts";
import { defineStyles, useDocumentEventListener } from "../kit/index.ts";
import { ellipsis } from "../kit/shared-rules.ts";
import { FileIcon } from "./file-icon.tsx";
import type { PanelId } from "./panel/sftp-panel.ts";

interface DraggedFiles {
  panelId: PanelId;
  items: FileEntry[];
}

export interface RowDragData {
  entry: FileEntry;
  /** Selects the row unless it is selected, and returns what the drag carries. */
  begin: (entry: FileEntry) => DraggedFiles;
}

interface Drag {
  source?: PanelId | "system";
  /** The panel under a drag from the desktop. */
  systemTarget?: string;
}

interface SftpDragAndDropProps {
  /** Rows were dropped on the panel that they are not from. */
  onDropOnOtherPanel: (dragged: DraggedFiles) => void;
  children: (drag: Drag) => ReactNode;
}

// The library's announcements name rows by their ids, which tell a listener nothing.
const accessibility = { container: document.createElement("div"), restoreFocus: false };

const besidePointer: Modifier = ({ activatorEvent, activeNodeRect: row, transform }) => {
  if (!row || !(activatorEvent instanceof MouseEvent)) return transform;
  return {
    ...transform,
    x: transform.x + activatorEvent.clientX - row.left + 10,
    y: transform.y + activatorEvent.clientY - row.top + 6,
  };
};
const modifiers = [besidePointer];

const useStyles = defineStyles()({
  preview: {
    display: "inline-flex",
    alignItems: "center",
    gap: 10,
    maxWidth: 300,
    height: 36,
    padding: "0 12px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--card-c)",
    boxShadow: "0 0 0 1px var(--border-light), 0 5px 20px rgb(0 0 0 / 20%)",
    color: "var(--text-primary)",
    fontSize: 14,
  },
  name: ellipsis,
  count: {
    padding: "1px 7px",
    borderRadius: 10,
    background: "var(--button-accent)",
    color: "var(--white)",
    fontSize: 12,
    fontWeight: 700,
  },
});

/** Follows the dragging of rows between the panels, and of files from the desktop over them. */
export function SftpDragAndDropContext({ onDropOnOtherPanel, children }: SftpDragAndDropProps) {
  const { classes } = useStyles();
  // Kept here, because the dragged row is unmounted if it scrolls out of view.
  const [dragged, setDragged] = useState<DraggedFiles & { entry: FileEntry }>();
  const systemTarget = useSystemDragTarget();
  useEffect(() => {
    if (!dragged) return;
    const prevent = (event: KeyboardEvent) => event.preventDefault();
    // In the capture phase, so that the table sees that the key is taken.
    addEventListener("keydown", prevent, { capture: true });
    return () => removeEventListener("keydown", prevent, { capture: true });
  }, [dragged]);

  const onDragStart = ({ active }: DragStartEvent) => {
    const { entry, begin } = active.data.current as RowDragData;
    setDragged({ entry, ...begin(entry) });
  };

  return (
    <DndContext
      sensors={useDragSensors()}
      autoScroll={false}
      accessibility={accessibility}
      collisionDetection={pointerWithin}
      onDragStart={onDragStart}
      onDragCancel={() => setDragged(undefined)}
      onDragEnd={({ over }) => {
        setDragged(undefined);
        if (dragged && over && over.id !== dragged.panelId) onDropOnOtherPanel(dragged);
      }}
    >
      {children({ source: systemTarget === undefined ? dragged?.panelId : "system", systemTarget })}
      {createPortal(
        <DragOverlay dropAnimation={null} modifiers={modifiers} style={{ pointerEvents: "none" }}>
          {dragged && (
            <div className={classes.preview} aria-hidden>
              <FileIcon extension={dragged.entry.extension} />
              <span className={classes.name}>{dragged.entry.filename}</span>
              {dragged.items.length > 1 && <span className={classes.count}>{dragged.items.length}</span>}
            </div>
          )}
        </DragOverlay>,
        document.body,
      )}
    </DndContext>
  );
}

/** While files from the desktop are over the window: the id of the panel under them, or an empty text. */
function useSystemDragTarget(): string | undefined {
  const [target, setTarget] = useState<string>();
  useDocumentEventListener(
    ({ dataTransfer, target }) => {
      if (!dataTransfer?.types.includes("Files")) return;
      setTarget((target as Element).closest("section[id^=sftp-container-]")?.id ?? "");
    },
    [],
    "dragover",
  );
  // Only a drag that leaves the window, or is given up, enters no other element.
  useDocumentEventListener(({ relatedTarget }) => relatedTarget ?? setTarget(undefined), [], "dragleave");
  useDocumentEventListener(() => setTarget(undefined), [], "drop");
  return target;
}
