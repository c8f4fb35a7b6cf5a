/*
 * Sorts a pointer press on a grid's content into a click, a rubber band or the possible start of a
 * drag, and reports points in the content's own coordinates. Without multiselect a press is
 * reported at once and nothing more is tracked. Otherwise listeners on the document follow the
 * pointer until it is released or cancelled, and one abort controller removes them together.
 * Pointer moves and scrolling share one step that stretches the band, so it also grows while the
 * pointer rests beyond an edge.
 */
import { type ComponentPropsWithoutRef, type PointerEvent, useEffect, useRef, useState } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { DRAG_DISTANCE } from "../../kit/hooks/use-drag-sensors.ts";
import type { Modifiers } from "../selection/modifier-keys.ts";
import type { Point } from "../selection/selection-state.ts";
import { type Rectangle, rectangleBetween } from "./grid-positions.ts";

/** Pixels a frame, for each pixel that the pointer is beyond the edge. */
const SCROLL_SPEED = 0.4;

const isMac = navigator.platform.startsWith("Mac");

interface SelectionZoneProps extends Pick<ComponentPropsWithoutRef<"div">, "children" | "style"> {
  multiselect: boolean;
  /** Where x is 0 in the points that the zone reports. */
  leftMargin: number;
  /** Whether a press at the point may become a drag, and so begins no rubber band. */
  canDrag(point: Point): boolean;
  onPress(point: Point, event: Modifiers): void;
  onBandStart(point: Point, event: Modifiers): void;
  onBandMove(point: Point): void;
  onBandEnd(): void;
}

const useStyles = defineStyles()({
  zone: { position: "relative", minHeight: "100%", overflow: "clip", userSelect: "none" },
  band: {
    position: "absolute",
    border: "1px solid var(--border-accent)",
    borderRadius: 3,
    background: "var(--border-accent-light)",
    pointerEvents: "none",
  },
});

/** The content of a scrolling element, on which the pointer clicks and draws a rubber band. */
export function SelectionZone({ children, style, ...props }: SelectionZoneProps) {
  const { classes } = useStyles();
  const [band, setBand] = useState<Rectangle>();
  // A gesture's listeners outlive the render that added them; through this ref they reach the
  // newest callbacks and margin.
  const latest = useRef(props);
  latest.current = props;
  const gesture = useRef<AbortController>(undefined);
  useEffect(() => () => gesture.current?.abort(), []);

  const press = (event: PointerEvent<HTMLDivElement>) => {
    const zone = event.currentTarget;
    const target = event.target as Element;
    // React also brings the presses in a card's popups here.
    if (!zone.contains(target) || target.closest("button")) return;
    // On a Mac, Control with the main button is a secondary click, which belongs to the context
    // menu.
    if (event.button !== 0 || (isMac && event.ctrlKey)) return;

    const pointOf = ({ clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">): Point => {
      // The zone's box moves up as its parent scrolls: with its top at -200, a pointer at clientY
      // 150 gives y 350.
      const { left, top } = zone.getBoundingClientRect();
      return { x: clientX - left - latest.current.leftMargin, y: clientY - top };
    };
    const start = pointOf(event);
    if (!props.multiselect) return props.onPress(start, event);

    gesture.current?.abort();
    const listening = new AbortController();
    gesture.current = listening;
    const { signal } = listening;
    const isBand = !props.canDrag(start);
    let pointer: Pick<MouseEvent, "clientX" | "clientY"> = event;
    let hasMoved = false;

    const follow = () => {
      const point = pointOf(pointer);
      // Once true it stays true, so a pointer that returns to its start does not count as a click
      // again.
      hasMoved ||= Math.hypot(point.x - start.x, point.y - start.y) > DRAG_DISTANCE;
      if (!isBand || !hasMoved) return;
      latest.current.onBandMove(point);
      setBand(rectangleBetween(start, point));
    };
    const move = (moved: MouseEvent) => {
      pointer = moved;
      follow();
    };
    const end = (ended: MouseEvent) => {
      listening.abort();
      setBand(undefined);
      // A band ends here even if it never moved: a still click then gives a start and an end with
      // no move between. A press that could drag is reported only now, with the modifiers of the
      // release.
      if (isBand) latest.current.onBandEnd();
      else if (!hasMoved && ended.type === "pointerup") latest.current.onPress(start, ended);
    };
    document.addEventListener("pointermove", move, { signal });
    document.addEventListener("pointerup", end, { signal });
    // A native drag, for example, takes the pointer away.
    document.addEventListener("pointercancel", end, { signal });
    if (!isBand) return;

    const scroller = zone.parentElement!;
    scroller.addEventListener("scroll", follow, { signal });
    const scrollBeyondEdges = () => {
      // Aborting the signal removes listeners but not a requested frame, so the loop has to check
      // it.
      if (signal.aborted) return;
      const { top, bottom } = scroller.getBoundingClientRect();
      // Zero between the edges. At 50 pixels below the bottom the next line scrolls 50 * 0.4 + 1 =
      // 21 pixels, at 10 above the top -5.
      const beyond = Math.min(0, pointer.clientY - top) + Math.max(0, pointer.clientY - bottom);
      if (beyond) scroller.scrollBy(0, beyond * SCROLL_SPEED + Math.sign(beyond));
      requestAnimationFrame(scrollBeyondEdges);
    };
    scrollBeyondEdges();
    props.onBandStart(start, event);
  };

  return (
    <div className={classes.zone} style={style} onPointerDown={press}>
      {children}
      {band && (
        <div
          className={classes.band}
          style={{ left: band.x + props.leftMargin, top: band.y, width: band.width, height: band.height }}
        />
      )}
    </div>
  );
}
