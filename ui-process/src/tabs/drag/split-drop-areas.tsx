import { useDroppable } from "@dnd-kit/core";
import type { Workspace } from "#shared/state/workspace-record.ts";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { useSize } from "../../kit/hooks/use-size.ts";
import { type DragItem, getOnlyTerminal, type SplitDropArea } from "./drag-data.ts";
import { getFocusViewDropPlace } from "./drop-strategy.ts";
import { useDraggedItem } from "./tab-drag-drop-context.tsx";

const useStyles = defineStyles()({
  areas: { position: "absolute", inset: 0, zIndex: 3, pointerEvents: "none" },
  indicator: {
    position: "absolute",
    inset: 0,
    borderRadius: "var(--corner-radius-small-medium)",
    background: themeColors.foregroundColorA15,
    opacity: 0,
    transition: "opacity 0.3s",
  },
  side: { border: `1px solid ${themeColors.foregroundColorA50}`, transitionDuration: "0.15s" },
  active: { opacity: 1 },
  "horizontal/start": { right: "50%" },
  "horizontal/end": { left: "50%" },
  "vertical/start": { bottom: "50%" },
  "vertical/end": { top: "50%" },
});

type Place = Omit<SplitDropArea, "kind" | "accepts">;

interface AreaProps extends Place {
  idSuffix?: string;
  /** Terminals that the area refuses: those that are there already. */
  ownTerminalIds: readonly string[];
  className?: string;
}

/** The pointer aims at it from anywhere over its parent element. */
function DropArea({ idSuffix = "", ownTerminalIds, className, ...place }: AreaProps) {
  const { classes, cx } = useStyles();
  const { terminalId, layout, position } = place;
  const accepts = (item: DragItem) => {
    const terminal = getOnlyTerminal(item);
    return terminal !== undefined && !ownTerminalIds.includes(terminal.id);
  };
  const { setNodeRef, isOver } = useDroppable({
    id: `${terminalId}/${layout}/${position}/${idSuffix}`,
    data: { ...place, kind: "splitDropArea", accepts } satisfies SplitDropArea,
  });
  const item = useDraggedItem();
  const isActive = isOver && item !== undefined && accepts(item);
  return (
    <div
      ref={setNodeRef}
      data-drop-indicator={isActive ? "active" : ""}
      className={cx(classes.indicator, className, isActive && classes.active)}
    />
  );
}

interface SplitDropAreasProps {
  tabId: string;
  terminalId: string;
  disabled?: boolean;
  /** No side is offered whose halves would be this small, in pixels. */
  minSplitSize?: number;
}

/** The four sides of a terminal. They exist only during a drag. */
export function SplitDropAreas({ disabled, ...props }: SplitDropAreasProps) {
  return useDraggedItem() && !disabled && <Sides {...props} />;
}

function Sides({ minSplitSize = 0, ...target }: Omit<SplitDropAreasProps, "disabled">) {
  const { classes, cx } = useStyles();
  const { sizeObserverRef, width, height } = useSize();
  const lengths = { horizontal: width, vertical: height };
  const layouts = (["horizontal", "vertical"] as const).filter(
    (layout) => lengths[layout] > 2 * minSplitSize,
  );
  return (
    <div ref={sizeObserverRef} className={classes.areas}>
      {layouts.flatMap((layout) =>
        (["start", "end"] as const).map((position) => (
          <DropArea
            key={`${layout}/${position}`}
            {...target}
            layout={layout}
            position={position}
            ownTerminalIds={[target.terminalId]}
            className={cx(classes.side, classes[`${layout}/${position}`])}
          />
        )),
      )}
    </div>
  );
}

/** The one area over the terminal of a focus view. */
export function FocusViewSplitOverlay({ tabId, workspace }: { tabId: string; workspace: Workspace }) {
  const { classes } = useStyles();
  if (!useDraggedItem()) return null;
  return (
    <div className={classes.areas}>
      <DropArea
        {...getFocusViewDropPlace(workspace)}
        tabId={tabId}
        idSuffix="workspace-split-terminal-area"
        ownTerminalIds={workspace.orderedTerminalIds}
      />
    </div>
  );
}
