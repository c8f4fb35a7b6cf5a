import {
  autoUpdate,
  FloatingPortal,
  flip,
  type Middleware,
  offset,
  shift,
  useFloating,
  useTransitionStyles,
} from "@floating-ui/react";
import { type ReactNode, useEffect, useLayoutEffect, useState } from "react";
import { debounce, throttle } from "#shared/throttle.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { type TerminalElements, useCursorReference } from "./use-cursor-reference.ts";

type Side = "top" | "bottom";

interface StickyCursorPointerProps {
  open: boolean;
  terminalElements: TerminalElements;
  /** The panel stays inside it; without one, inside the window. */
  boundary?: Element | null;
  floatingPortalNodeId: string;
  /** Where the arrow sits along the panel's width: 0 at its start, 0.5 in its middle. */
  pointerOffset: number;
  /** Of the arrow. */
  color: string;
  /** Content without a border of its own moves up to the arrow, across the panel's transparent one. */
  withoutBorder?: boolean;
  isPointerVisible?: boolean;
  placementSidesToHide?: readonly Side[];
  /** The panel is placed again when one of these changes. Their number must stay the same. */
  updateDependencies?: readonly unknown[];
  className?: string;
  children: ReactNode;
}

const CURSOR_REST_MS = 35;
const RESIZE_INTERVAL_MS = 50;
const RESIZE_REST_MS = 300;
const TRANSITION_MS = 60;
const BORDER = 1;

const useStyles = defineStyles()({
  panel: { zIndex: 12, width: "max-content", border: `${BORDER}px solid transparent` },
  arrow: { position: "absolute", pointerEvents: "none" },
});

/**
 * The cursor tells of its own moves. Watching the terminal's text area for them as well would cost a layout at every
 * frame of a program's output.
 */
const followElements = (...elements: Parameters<typeof autoUpdate>) =>
  autoUpdate(elements[0], elements[1], elements[2], { layoutShift: false });

/** A panel with an arrow that points at the terminal's cursor and follows it. */
export function StickyCursorPointer({ open, ...props }: StickyCursorPointerProps) {
  return open ? <OpenPanel {...props} /> : null;
}

function OpenPanel({
  terminalElements,
  boundary,
  floatingPortalNodeId,
  pointerOffset,
  color,
  withoutBorder = true,
  isPointerVisible = true,
  placementSidesToHide = [],
  updateDependencies = [],
  className,
  children,
}: Omit<StickyCursorPointerProps, "open">) {
  const { classes, cx } = useStyles();
  const cursor = useCursorReference(terminalElements, CURSOR_REST_MS);
  const arrow = getArrowSize(cursor.getBoundingClientRect().width);
  const bounds = { boundary: boundary ?? undefined };
  const { refs, floatingStyles, placement, middlewareData, isPositioned, context, update } = useFloating({
    open: true,
    strategy: "fixed",
    placement: "bottom-start",
    // The opening transition needs the transform.
    transform: false,
    middleware: [
      offset(isPointerVisible ? arrow.height : 0),
      flip(bounds, [boundary]),
      isPointerVisible && pointerCenter(pointerOffset),
      shift(bounds, [boundary]),
      arrowTip,
    ],
    whileElementsMounted: followElements,
  });
  useLayoutEffect(() => refs.setPositionReference(cursor), [refs, cursor]);
  useLayoutEffect(update, [update, ...updateDependencies]);
  const isResizing = useIsResizing(boundary, update);

  const side = placement.split("-")[0] as Side;
  const tipX: number = middlewareData.arrowTip?.x ?? 0;
  const { styles: transitionStyles } = useTransitionStyles(context, {
    duration: TRANSITION_MS,
    initial: { opacity: 0, transform: "scale(0.8)" },
  });
  const isHidden = !isPositioned || isResizing || placementSidesToHide.includes(side);
  const isAbove = side === "top";
  return (
    <FloatingPortal id={floatingPortalNodeId}>
      <div
        ref={refs.setFloating}
        className={cx(classes.panel, className)}
        data-side={side}
        style={{
          ...floatingStyles,
          ...transitionStyles,
          transformOrigin: `${tipX}px ${isAbove ? `calc(100% + ${arrow.height}px)` : `${-arrow.height}px`}`,
          visibility: isHidden ? "hidden" : undefined,
        }}
      >
        {isPointerVisible && (
          <svg
            aria-hidden
            className={classes.arrow}
            width={arrow.width}
            height={arrow.width}
            viewBox={`0 0 ${arrow.width} ${arrow.width}`}
            style={{
              left: tipX - arrow.width / 2 - BORDER,
              // It overlaps the panel by half a pixel, or a zoomed page shows a gap between the two.
              transform: isAbove ? "translateY(-0.5px)" : "translateY(0.5px) rotate(180deg)",
              ...(isAbove ? { top: "100%" } : { bottom: "100%" }),
            }}
          >
            <path d={getArrowPath(arrow)} fill={color} />
          </svg>
        )}
        <div style={withoutBorder ? { position: "relative", top: isAbove ? BORDER : -BORDER } : undefined}>
          {children}
        </div>
      </div>
    </FloatingPortal>
  );
}

function getArrowSize(cursorWidth: number) {
  const base = cursorWidth === 0 ? 8 : 0.95 * cursorWidth;
  return { width: Number(base.toFixed(3)), height: 0.75 * base };
}

/** A triangle that points down, with a round tip. */
function getArrowPath({ width, height }: { width: number; height: number }): string {
  const [inset, curveStart] = [0.3125 * width, 0.625 * height];
  return `M0,0 H${width} L${width - inset},${curveStart} Q${width / 2},${height} ${inset},${curveStart} Z`;
}

/** The terminal reports the cell after its cursor. */
const middleOfCursor = (cell: { x: number; width: number }) => cell.x - cell.width / 2;

/** Moves the panel sideways until the place meant for its arrow is at the cursor, whichever way it has flipped. */
const pointerCenter = (pointerOffset: number): Middleware => ({
  name: "pointer-center",
  options: pointerOffset,
  fn: ({ rects }) => ({ x: middleOfCursor(rects.reference) - rects.floating.width * pointerOffset }),
});

/** Finds the cursor along the panel's width, so that the arrow stays on it when an edge has pushed the panel aside. */
const arrowTip: Middleware = {
  name: "arrowTip",
  fn: ({ x, rects }) => ({ data: { x: middleOfCursor(rects.reference) - x } }),
};

/** True while the element changes its size, and a moment longer; `onRest` is called at the end of that. */
function useIsResizing(element: Element | null | undefined, onRest: () => void): boolean {
  const [isResizing, setResizing] = useState(false);
  useEffect(() => {
    if (!element) return;
    const endSoon = debounce(() => {
      onRest();
      setResizing(false);
    }, RESIZE_REST_MS);
    const noteResize = throttle(() => {
      setResizing(true);
      endSoon();
    }, RESIZE_INTERVAL_MS);
    // An observer first reports the size that the element has already.
    let hasSize = false;
    const observer = new ResizeObserver(() => {
      if (hasSize) noteResize();
      hasSize = true;
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      noteResize.cancel();
      endSoon.cancel();
      setResizing(false);
    };
  }, [element, onRest]);
  return isResizing;
}
