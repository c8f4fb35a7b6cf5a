/*
 * Watches one element and passes its size on at a limited rate: either once the changes pause, or
 * at intervals while they go on.
 */
import { type RefObject, useEffect, useRef } from "react";
import { debounce, throttle } from "#shared/throttle.ts";

interface ResizeEventOptions {
  mode?: "debounce" | "throttle";
  wait?: number;
}

/** Reports the content rectangle of an element after it changed its size. */
export function useResizeEvent(
  elementRef: RefObject<Element | null>,
  callback: (rectangle: DOMRectReadOnly) => void,
  { mode = "debounce", wait = 300 }: ResizeEventOptions = {},
): void {
  // The ref lets a caller pass a new function on each render without rebuilding the observer,
  // which would cancel a waiting report.
  const latestCallback = useRef(callback);
  latestCallback.current = callback;

  useEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    const report = (rectangle: DOMRectReadOnly) => latestCallback.current(rectangle);
    const limited = mode === "debounce" ? debounce(report, wait) : throttle(report, wait);
    const observer = new ResizeObserver(([entry]) => limited(entry!.contentRect));
    observer.observe(element);
    return () => {
      observer.disconnect();
      limited.cancel();
    };
  }, [elementRef, mode, wait]);
}
