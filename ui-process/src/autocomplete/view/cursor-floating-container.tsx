import { FloatingPortal, flip, type Middleware, shift, useDismiss, useFloating } from "@floating-ui/react";
import { type ReactNode, useLayoutEffect, useMemo } from "react";
import { type TerminalElements, useCursorReference } from "../../terminal/floating/use-cursor-reference.ts";

/** The side of the cursor on which the popup stands. */
export type Side = "top" | "bottom";

interface CursorFloatingContainerProps {
  terminal: TerminalElements;
  floatingPortalNodeId: string;
  /** The popup keeps its column while the cursor stays near it. */
  isSticky: boolean;
  onPressOutside(): void;
  children(side: Side): ReactNode;
}

const STICKY_DISTANCE = 300;

/** Places a popup below the terminal's cursor, or above it where there is no room. */
export function CursorFloatingContainer({
  terminal,
  floatingPortalNodeId,
  isSticky,
  onPressOutside,
  children,
}: CursorFloatingContainerProps) {
  const cursor = useCursorReference(terminal);
  const sticky = useMemo(() => isSticky && stickHorizontally(), [isSticky]);
  const { refs, elements, floatingStyles, placement, isPositioned, context, update } = useFloating({
    open: true,
    onOpenChange: onPressOutside,
    strategy: "fixed",
    placement: "bottom-start",
    middleware: [flip(), shift(), sticky],
  });
  useDismiss(context, { escapeKey: false });
  useLayoutEffect(() => refs.setPositionReference(cursor), [refs, cursor]);
  useLayoutEffect(() => {
    if (!elements.floating) return;
    const observer = new ResizeObserver(update);
    observer.observe(elements.floating);
    return () => observer.disconnect();
  }, [elements.floating, update]);

  return (
    <FloatingPortal id={floatingPortalNodeId}>
      <div
        ref={refs.setFloating}
        // It is as large as the fullest popup, so that it does not change sides with the number of rows.
        style={{
          ...floatingStyles,
          zIndex: 12,
          pointerEvents: "none",
          visibility: isPositioned ? undefined : "hidden",
        }}
      >
        {children(placement.split("-")[0] as Side)}
      </div>
    </FloatingPortal>
  );
}

function stickHorizontally(): Middleware {
  let firstX: number | undefined;
  return {
    name: "sticky",
    fn({ x }) {
      firstX ??= x;
      return Math.abs(x - firstX) < STICKY_DISTANCE ? { x: firstX } : {};
    },
  };
}
