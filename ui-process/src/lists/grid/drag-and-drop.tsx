import {
  type CollisionDetection,
  DndContext,
  DragOverlay,
  type Modifier,
  pointerWithin,
  useDndContext,
  useDndMonitor,
  useDraggable,
  useDroppable,
} from "@dnd-kit/core";
import { type ReactNode, useState } from "react";
import { createPortal } from "react-dom";
import { defineStyles } from "../../kit/define-styles.ts";
import { useDragSensors } from "../../kit/hooks/use-drag-sensors.ts";
import { floatingShadow } from "../../kit/shared-rules.ts";
import { GridItemPresenter } from "../items/grid-item-presenter.tsx";
import type { ItemProps } from "../items/item-props.ts";
import { GRID } from "./grid-geometry.ts";

export type DragBehaviour = "draggable" | "droppable" | undefined;

type DraggedItem = Pick<ItemProps<unknown>, "item" | "presenter">;

interface EntitiesDndContextProps {
  onDragStart(id: string): void;
  /** Ends every drag; without an id where it was given up or ended over no target. */
  onDrop(overId: string | undefined): void;
  cellIdToData(id: string): DraggedItem | undefined;
  /** Keeps the dragged card's centre under the pointer. */
  shouldSnapToCenter?: boolean;
  isDraggingMultipleItems?: boolean;
  children: ReactNode;
}

const autoScroll = { threshold: { x: 0, y: 0.12 }, layoutShiftCompensation: false };
// The library's announcements name cells by their numbers, which tell a listener nothing.
const accessibility = { container: document.createElement("div"), restoreFocus: false };

const firstUnderPointer: CollisionDetection = (candidates) => pointerWithin(candidates).slice(0, 1);

const snapCenterToPointer: Modifier = ({ activatorEvent, draggingNodeRect: card, transform }) => {
  if (!card || !(activatorEvent instanceof MouseEvent)) return transform;
  return {
    ...transform,
    x: transform.x + activatorEvent.clientX - card.left - card.width / 2,
    y: transform.y + activatorEvent.clientY - card.top - card.height / 2,
  };
};
const snapping = [snapCenterToPointer];

const useStyles = defineStyles()({
  inDrag: { position: "relative", zIndex: 30, pointerEvents: "none" },
  overlay: { position: "relative", maxWidth: GRID.maxColumnWidth, opacity: 0.92 },
  card: {
    position: "relative",
    boxShadow: floatingShadow,
    "&:hover": { background: "var(--entity-item-background)" },
  },
  behind: {
    position: "absolute",
    inset: 0,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--entity-item-background)",
    boxShadow: "0 0 0 1px var(--border-basic)",
    translate: "5px 5px",
    "&:first-of-type": { translate: "10px 10px" },
  },
});

/** Lets the cells inside it be dragged onto each other. */
export function EntitiesDndContext({
  onDragStart,
  onDrop,
  children,
  ...overlayProps
}: EntitiesDndContextProps) {
  return (
    <DndContext
      sensors={useDragSensors()}
      autoScroll={autoScroll}
      accessibility={accessibility}
      collisionDetection={firstUnderPointer}
      onDragStart={({ active }) => onDragStart(String(active.id))}
      onDragEnd={({ over }) => onDrop(over ? String(over.id) : undefined)}
      onDragCancel={() => onDrop(undefined)}
    >
      <DraggableEntityOverlay {...overlayProps} />
      {children}
    </DndContext>
  );
}

/** The card under the pointer. Dropped on no target, it flies back to its place. */
function DraggableEntityOverlay({
  cellIdToData,
  shouldSnapToCenter,
  isDraggingMultipleItems,
}: Omit<EntitiesDndContextProps, "onDragStart" | "onDrop" | "children">) {
  const { active } = useDndContext();
  const [hasLanded, setLanded] = useState(false);
  useDndMonitor({ onDragStart: () => setLanded(false), onDragEnd: ({ over }) => setLanded(over !== null) });
  const dragged = active && cellIdToData(String(active.id));
  return createPortal(
    <DragOverlay dropAnimation={hasLanded ? null : undefined} modifiers={shouldSnapToCenter ? snapping : []}>
      {dragged && <GridItemOverlay {...dragged} isStack={isDraggingMultipleItems} />}
    </DragOverlay>,
    document.body,
  );
}

function GridItemOverlay({ item, presenter, isStack }: DraggedItem & { isStack?: boolean }) {
  const { classes } = useStyles();
  return (
    <div className={classes.overlay} aria-hidden data-dragged={isStack ? "several" : "one"}>
      {isStack && <div className={classes.behind} />}
      {isStack && <div className={classes.behind} />}
      <GridItemPresenter item={item} presenter={presenter} withoutContextMenu className={classes.card} />
    </div>
  );
}

export function DraggableItem({ id, children }: { id: string; children: ReactNode }) {
  const { classes } = useStyles();
  // Without the library's attributes, which would make each card a stop of the Tab key.
  const { setNodeRef, listeners, active } = useDraggable({ id });
  return (
    <div ref={setNodeRef} {...listeners} className={active ? classes.inDrag : undefined}>
      {children}
    </div>
  );
}

export function DroppableItem({ id, children }: { id: string; children: (isOver: boolean) => ReactNode }) {
  const { setNodeRef, isOver } = useDroppable({ id, resizeObserverConfig: { disabled: true } });
  return <div ref={setNodeRef}>{children(isOver)}</div>;
}
