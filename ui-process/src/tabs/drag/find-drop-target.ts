import type { CollisionDetection, DroppableContainer } from "@dnd-kit/core";
import { isSplitDropArea, TAB_STRIP_AREA_ID, TERMINAL_LIST_AREA_ID } from "./drag-data.ts";

interface Point {
  x: number;
  y: number;
}

const contains = ({ left, top, right, bottom }: DOMRect, { x, y }: Point) =>
  x >= left && x <= right && y >= top && y <= bottom;

/** The one target that the pointer aims at: an item of a list, else its free area, else the nearest side of a terminal. */
export const findDropTarget: CollisionDetection = ({
  droppableContainers: targets,
  droppableRects,
  pointerCoordinates: pointer,
}) => {
  if (!pointer) return [];
  const lists = [
    { areaId: TAB_STRIP_AREA_ID, group: "horizontal", end: "right", position: pointer.x },
    { areaId: TERMINAL_LIST_AREA_ID, group: "workspace", end: "bottom", position: pointer.y },
  ] as const;
  for (const { areaId, group, end, position } of lists) {
    const area = targets.find(({ id }) => id === areaId)?.node.current;
    if (!area || !contains(area.getBoundingClientRect(), pointer)) continue;
    // Items step aside during a drag; these rectangles are their places without that.
    const [item] = targets
      .filter(({ data }) => data.current?.group === group)
      .map(({ id }) => ({ id, distance: (droppableRects.get(id)?.[end] ?? 0) - position }))
      .filter(({ distance }) => distance >= 0)
      .sort((a, b) => a.distance - b.distance);
    return [{ id: item?.id ?? areaId }];
  }
  return targets
    .flatMap((target) => measureSide(target, pointer) ?? [])
    .sort((a, b) => a.distance - b.distance)
    .slice(0, 1);
};

/** Measured anew each time, since panes move when the dragged one collapses. */
function measureSide({ id, data: { current: area }, node }: DroppableContainer, pointer: Point) {
  const terminal = isSplitDropArea(area) && node.current?.parentElement?.getBoundingClientRect();
  if (!terminal || !contains(terminal, pointer)) return undefined;
  const distances = {
    horizontal: { start: pointer.x - terminal.left, end: terminal.right - pointer.x },
    vertical: { start: pointer.y - terminal.top, end: terminal.bottom - pointer.y },
  };
  return { id, distance: distances[area.layout][area.position] };
}
