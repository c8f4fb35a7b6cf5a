import { type RefObject, useEffect, useRef } from "react";
import { throttle } from "#shared/throttle.ts";

/** Where a scrolling element hides content: before its visible part, after it, on both sides or nowhere. */
export type Overflow = "none" | "start" | "end" | "both";
type ScrollDirection = "vertical" | "horizontal";

const CHECK_INTERVAL_MS = 150;
/** A zoomed page reports fractions, so that a list at its end can seem to lack half a pixel. */
const TOLERANCE = 1;

export function detectOverflow(scrollStart: number, containerSize: number, scrollSize: number): Overflow {
  const hidesStart = scrollStart > TOLERANCE;
  const hidesEnd = scrollSize - scrollStart - containerSize > TOLERANCE;
  if (hidesStart && hidesEnd) return "both";
  if (hidesStart) return "start";
  return hidesEnd ? "end" : "none";
}

const overflowOf = (element: HTMLElement, direction: ScrollDirection) =>
  direction === "vertical"
    ? detectOverflow(element.scrollTop, element.clientHeight, element.scrollHeight)
    : detectOverflow(element.scrollLeft, element.clientWidth, element.scrollWidth);

/** Tells whether a scrolling element hides content, at once and after every scroll and change of content. */
export function useOverflowDetection(
  elementRef: RefObject<HTMLElement | null>,
  direction: ScrollDirection,
  onChange: (element: HTMLElement, overflow: Overflow) => void,
): void {
  const latestOnChange = useRef(onChange);
  latestOnChange.current = onChange;

  useEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    const check = () => latestOnChange.current(element, overflowOf(element, direction));
    const checkSoon = throttle(check, CHECK_INTERVAL_MS);
    const observer = new MutationObserver(checkSoon);

    check();
    element.addEventListener("scroll", checkSoon, { passive: true });
    observer.observe(element, { childList: true, subtree: true, characterData: true });
    return () => {
      checkSoon.cancel();
      element.removeEventListener("scroll", checkSoon);
      observer.disconnect();
    };
  }, [elementRef, direction]);
}
