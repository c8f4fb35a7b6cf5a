import { type DragEndEvent, useDndMonitor } from "@dnd-kit/core";
import { useState } from "react";
import type { LayoutNode } from "#shared/split-view/layout-node.ts";
import { getDragEventDetails, getPaneDragId } from "../../drag/drag-data.ts";

/** The pane that has collapsed because it is dragged over another one. When the drag ends, it has the focus. */
export function useHiddenDraggedPane(terminalIds: readonly string[], focus: (terminalId: string) => void) {
  const [hiddenId, setHiddenId] = useState<string>();
  const ownPaneOf = ({ active }: Pick<DragEndEvent, "active">) =>
    terminalIds.find((id) => getPaneDragId(id) === active.id);
  const finish = (event: DragEndEvent) => {
    setHiddenId(undefined);
    const id = ownPaneOf(event);
    if (id) focus(id);
  };
  useDndMonitor({
    onDragOver(event) {
      const id = ownPaneOf(event);
      const area = getDragEventDetails(event)?.overArea;
      if (id && area && area.terminalId !== id) setHiddenId(id);
    },
    onDragEnd: finish,
    onDragCancel: finish,
  });
  return hiddenId;
}

/** The sizes of a split's children, where the others share the room of the hidden one. */
export function getSizesWithout({ children }: LayoutNode, hiddenId: string | undefined): number[] {
  const share = (children.find(({ id }) => id === hiddenId)?.size ?? 0) / (children.length - 1);
  return children.map(({ id, size }) => (id === hiddenId ? 0 : size + share));
}
