import { DragOverlay, type Modifier } from "@dnd-kit/core";
import { createPortal } from "react-dom";
import { adaptiveTerminalColorsTokens, terminalTabTokens } from "../../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { DraggedItemPreview } from "./draft-tab.tsx";
import { useDraggedItem } from "./tab-drag-drop-context.tsx";

const PREVIEW_WIDTH = 190;
/** Where the pointer holds the preview. */
const GRIP = { x: 40, y: 17 };

const useStyles = defineStyles()({
  // It takes the pointer, so that the terminals under it see no movement.
  overlay: { cursor: "grabbing" },
  preview: {
    width: PREVIEW_WIDTH,
    borderRadius: "var(--corner-radius-small-medium)",
    background: "var(--surface-highest)",
    boxShadow: "0 4px 16px rgb(0 0 0 / 30%)",
    [terminalTabTokens.textColor.name]: "var(--text-primary)",
    [adaptiveTerminalColorsTokens.systemIconColor.name]: "var(--text-secondary)",
  },
});

/** A pane's header is far wider than the preview, which would else hang at its left end. */
const holdAtPointer: Modifier = ({ activatorEvent, draggingNodeRect, transform }) => {
  if (!(activatorEvent instanceof PointerEvent) || !draggingNodeRect) return transform;
  return {
    ...transform,
    x: transform.x + activatorEvent.clientX - draggingNodeRect.left - GRIP.x,
    y: transform.y + activatorEvent.clientY - draggingNodeRect.top - GRIP.y,
  };
};
const modifiers = [holdAtPointer];

/** The preview that follows the pointer while something is dragged. */
export function TabDragOverlay() {
  const { classes } = useStyles();
  const item = useDraggedItem();
  return createPortal(
    <DragOverlay
      dropAnimation={null}
      modifiers={modifiers}
      zIndex={2000}
      className={classes.overlay}
      style={{ width: PREVIEW_WIDTH, height: "auto" }}
    >
      {item && (
        <div inert data-drag-preview className={classes.preview}>
          <DraggedItemPreview item={item} />
        </div>
      )}
    </DragOverlay>,
    document.body,
  );
}
