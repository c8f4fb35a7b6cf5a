import { DndContext, type DragEndEvent, type DragOverEvent, type DragStartEvent } from "@dnd-kit/core";
import { createContext, type ReactNode, useContext, useEffect, useRef, useState } from "react";
import { useStore } from "react-redux";
import { closeOpenedMultiplayerWidgets } from "#shared/state/multiplayer.ts";
import { currentPathSelector, openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { closestSiblingRight } from "#shared/state/tabs.ts";
import { selectTabById, selectTabs } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { useDragSensors } from "../../kit/hooks/use-drag-sensors.ts";
import { type DragItem, getDragEventDetails, isDragItem } from "./drag-data.ts";
import { getDropAction, pickDropStrategy, selectDropSurroundings } from "./drop-strategy.ts";
import { findDropTarget } from "./find-drop-target.ts";

// The strip must not scroll just because a pane has collapsed under the pointer.
const autoScroll = { layoutShiftCompensation: false };
// The focus stays in the terminal. The library's announcements read out ids, so they are kept off the page.
const accessibility = { restoreFocus: false, container: document.createElement("div") };

const DraggedItemContext = createContext<DragItem | undefined>(undefined);

/** What is being dragged in this window now. */
export const useDraggedItem = () => useContext(DraggedItemContext);

/** Lets tabs, panes and the terminals of a focus view's list be dragged onto each other. */
export function TabDragDropContext({ children }: { children: ReactNode }) {
  const store = useStore<RootState>();
  const [dragged, setDragged] = useState<DragItem>();
  /** The tab that was on screen before the drag turned the window to another one. */
  const leftTabId = useRef<string>(undefined);
  useEscapeCancels(dragged !== undefined);

  const start = ({ active }: DragStartEvent) => {
    leftTabId.current = undefined;
    store.dispatch(closeOpenedMultiplayerWidgets());
    if (isDragItem(active.data.current)) setDragged(active.data.current);
  };

  // A tab cannot be dropped on itself, so its neighbour comes on screen to offer its sides.
  const turnToNeighbour = (event: DragOverEvent) => {
    const details = getDragEventDetails(event);
    const state = store.getState();
    if (!details?.overArea || details.activeId !== currentPathSelector(state)) return;
    const ids = selectTabs(state, windowId()).map(({ id }) => id);
    const neighbourId = closestSiblingRight(ids, details.activeId);
    if (!neighbourId) return;
    leftTabId.current = details.activeId;
    store.dispatch(openTab(neighbourId));
  };

  const drop = (event: DragEndEvent) => {
    setDragged(undefined);
    const state = store.getState();
    const surroundings = selectDropSurroundings(state, windowId());
    const strategy = pickDropStrategy(getDragEventDetails(event), surroundings);
    const action = strategy && getDropAction(strategy, state, surroundings);
    if (action) store.dispatch(action);
  };

  const cancel = () => {
    setDragged(undefined);
    const tab = selectTabById(store.getState(), leftTabId.current);
    if (tab) store.dispatch(openTab(tab.id));
  };

  return (
    <DndContext
      sensors={useDragSensors()}
      collisionDetection={findDropTarget}
      autoScroll={autoScroll}
      accessibility={accessibility}
      onDragStart={start}
      onDragOver={turnToNeighbour}
      onDragEnd={drop}
      onDragCancel={cancel}
    >
      <DraggedItemContext value={dragged}>{children}</DraggedItemContext>
    </DndContext>
  );
}

/** The sensor would never hear of Escape: the terminal that has the focus takes the key and sends it to its shell. */
function useEscapeCancels(isDragging: boolean): void {
  useEffect(() => {
    if (!isDragging) return;
    const cancel = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      document.dispatchEvent(new PointerEvent("pointercancel"));
    };
    addEventListener("keydown", cancel, { capture: true });
    return () => removeEventListener("keydown", cancel, { capture: true });
  }, [isDragging]);
}
