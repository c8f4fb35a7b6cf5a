/*
 * Draws its children as panes whose sizes come from a state machine, and turns pointer events on
 * the gutters into events for it. A press starts a drag, moves shift the two panes beside the
 * gutter, and the release settles the sizes and hands them to the owner if any changed. The
 * owner's own sizes enter the machine when it starts, and later through INVALIDATE_LAYOUT, sent
 * after a render whose props differ.
 */
import { useMachine } from "@xstate/react";
import type { PointerEvent } from "react";
import { Fragment, type ReactElement, useEffect, useState } from "react";
import { deepEqual } from "#shared/deep-equal.ts";
import { defineStyles } from "../../../kit/define-styles.ts";
import { getShownSizes, type SplitPanesInput, splitPanesMachine } from "./split-panes-machine.ts";

/**
 * The size is the grow factor and the basis is 0, so panes divide what the gutters leave: 0.25 and
 * 0.75 of 1000 px give 250 and 750. Without the zero minimums, content could keep a pane from
 * shrinking that far.
 */
const useStyles = defineStyles()({
  container: { display: "flex", width: "100%", height: "100%" },
  horizontal: { "--gutter-cursor": "col-resize", "--grip-width": "2px", "--grip-height": "32px" },
  vertical: {
    flexDirection: "column",
    "--gutter-cursor": "row-resize",
    "--grip-width": "32px",
    "--grip-height": "2px",
  },
  pane: { position: "relative", flex: "var(--pane-size) 1 0", minWidth: 0, minHeight: 0 },
  // It stays on the page, so that a drag that has begun in it goes on.
  collapsedPane: { overflow: "hidden", opacity: 0 },
  resizingPane: { pointerEvents: "none", userSelect: "none" },
  gutter: {
    display: "grid",
    flex: "0 0 var(--gap-size)",
    placeItems: "center",
    cursor: "var(--gutter-cursor)",
    touchAction: "none",
    "&::before": {
      content: '""',
      width: "var(--grip-width)",
      height: "var(--grip-height)",
      borderRadius: 1,
      background: "var(--gutter-color)",
      opacity: 0,
      transition: "opacity 0.15s",
    },
    "&:hover::before": { opacity: 1 },
  },
});

interface SplitPanesProps extends SplitPanesInput {
  /** Between two panes, in pixels. */
  gap: number;
  gutterColor?: string;
  onResize: (sizes: number[]) => void;
  /** One for each size, each with a key. */
  children: ReactElement[];
}

/** Lays its children out in a row or a column, with gutters between them that the user drags. */
export function SplitPanes({ gap, gutterColor = "unset", onResize, children, ...input }: SplitPanesProps) {
  const { classes, cx } = useStyles();
  const { layout, sizes, preferredMinSize } = input;
  if (sizes.length !== children.length) throw new Error("Sizes length must match the number of children");

  const [state, send] = useMachine(
    splitPanesMachine.provide({ actions: { onResize: (_, settled) => onResize([...settled.sizes]) } }),
    { input },
  );
  // The machine reads `input` only when it starts, so this remembers which props it has been told
  // since. They are compared by value, because `input` is a new object in every render and the
  // effect below would otherwise never settle.
  const [described, setDescribed] = useState(input);
  const isDescribed = deepEqual(described, input);
  useEffect(() => {
    if (isDescribed) return;
    send({ type: "INVALIDATE_LAYOUT", layout, sizes, preferredMinSize });
    setDescribed(input);
  });
  const isResizing = state.matches("resizing");
  // Until the machine has heard of new props, its sizes may belong to another number of panes.
  const shownSizes = isDescribed ? getShownSizes(state.context) : sizes;

  useEffect(() => {
    if (!isResizing) return;
    const cancel = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      // Else the terminal that has the focus sends the key to its shell.
      event.stopPropagation();
      send({ type: "POINTER_CANCEL" });
    };
    // Capturing on the window comes before the handlers of the focused element.
    addEventListener("keydown", cancel, { capture: true });
    return () => removeEventListener("keydown", cancel, { capture: true });
  }, [isResizing, send]);

  const startDrag = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    // Moves and the release then reach the gutter even when the pointer has left it.
    event.currentTarget.setPointerCapture(event.pointerId);
    const { width, height } = event.currentTarget.parentElement!.getBoundingClientRect();
    // Three panes with a gap of 4 in a width of 1008 share 1000 px, so a move of 100 px shifts
    // 0.1.
    const length = (layout === "horizontal" ? width : height) - gap * (sizes.length - 1);
    send({ type: "POINTER_DOWN", coordinates: pointOf(event), length });
  };

  // A gutter needs a shown pane before it and another somewhere after it: 0.5, 0.5, 0 gets one,
  // behind the first pane.
  const lastShown = shownSizes.findLastIndex((size) => size > 0);
  return (
    <div
      className={cx(classes.container, classes[layout])}
      style={{ "--gap-size": `${gap}px`, "--gutter-color": gutterColor }}
    >
      {children.map((child, index) => {
        const size = shownSizes[index]!;
        return (
          <Fragment key={child.key}>
            <div
              className={cx(
                classes.pane,
                size === 0 && classes.collapsedPane,
                isResizing && classes.resizingPane,
              )}
              style={{ "--pane-size": size }}
            >
              {child}
            </div>
            {size > 0 && index < lastShown && (
              <div
                data-gutter-index={index}
                className={classes.gutter}
                onPointerDown={startDrag}
                onPointerMove={(event) =>
                  isResizing &&
                  send({ type: "POINTER_MOVE", gutterIndex: index, coordinates: pointOf(event) })
                }
                onPointerUp={() => send({ type: "POINTER_UP" })}
                onPointerCancel={() => send({ type: "POINTER_CANCEL" })}
              />
            )}
          </Fragment>
        );
      })}
    </div>
  );
}

const pointOf = ({ clientX, clientY }: PointerEvent) => ({ x: clientX, y: clientY });
