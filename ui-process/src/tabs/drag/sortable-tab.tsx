import { useSortable } from "@dnd-kit/sortable";
import type { ReactNode } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import type { DragItem } from "./drag-data.ts";

const useStyles = defineStyles()({
  item: { flexShrink: 0, listStyle: "none" },
  dragged: { opacity: 0.4 },
  // The list sets the variable to the room that one item takes.
  makesRoom: { transform: "translate(var(--draft-room))" },
});

interface SortableTabProps {
  id: string;
  data: DragItem;
  /** It steps aside for a draft. */
  makesRoom: boolean;
  className?: string;
  children: ReactNode;
}

/** After a drop the new order comes from the state; an animation from the old places would only flicker. */
const withoutAnimation = () => false;

/** The place of an item in the strip or in a focus view's list, by which it is dragged. */
export function SortableTab({ id, data, makesRoom, className, children }: SortableTabProps) {
  const { classes, cx } = useStyles();
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({
    id,
    data,
    animateLayoutChanges: withoutAnimation,
  });
  return (
    <li
      ref={setNodeRef}
      {...listeners}
      aria-label={data.title}
      className={cx(classes.item, isDragging && classes.dragged, makesRoom && classes.makesRoom, className)}
      style={{
        transform: transform ? `translate(${transform.x}px, ${transform.y}px)` : undefined,
        transition,
      }}
    >
      {children}
    </li>
  );
}
