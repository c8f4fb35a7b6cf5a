/*
 * Measures the strip on scrolling, on resizing and when contentWidth changes, and reports the
 * hidden sides together with a scrolling flag that outlasts the last scroll event.
 */
import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { debounce } from "#shared/throttle.ts";
import { detectOverflow, type Overflow } from "../../kit/hooks/use-overflow-detection.ts";

const SCROLL_END_MS = 500;

/** On which sides the strip hides tabs, and whether it is being scrolled. A mouse wheel scrolls it sideways. */
export function useTabsScrollState(stripRef: RefObject<HTMLElement | null>, contentWidth: number) {
  const [scrollPosition, setScrollPosition] = useState<Overflow>("none");
  const [isScrolling, setScrolling] = useState(false);
  const measure = useEffectEvent(() => {
    const { scrollLeft, clientWidth, scrollWidth } = stripRef.current!;
    setScrollPosition(detectOverflow(scrollLeft, clientWidth, scrollWidth));
  });
  // New or removed tabs can change the scroll width without resizing or scrolling the strip, so
  // neither the observer nor the listener would notice them.
  useEffect(() => measure(), [contentWidth]);
  useEffect(() => {
    const strip = stripRef.current!;
    const listening = new AbortController();
    const options = { passive: true, signal: listening.signal };
    const settle = debounce(() => setScrolling(false), SCROLL_END_MS);
    const follow = () => {
      measure();
      setScrolling(true);
      // Each scroll event restarts the wait: with events at 0, 200 and 400 ms, the flag falls at
      // 900 ms.
      settle();
    };
    strip.addEventListener("scroll", follow, options);
    strip.addEventListener(
      "wheel",
      ({ deltaX, deltaY }) => deltaX === 0 && strip.scrollBy(deltaY, 0),
      options,
    );
    const observer = new ResizeObserver(() => measure());
    observer.observe(strip);
    return () => {
      listening.abort();
      // A pending timer would otherwise still set state after the cleanup.
      settle.cancel();
      observer.disconnect();
    };
  }, [stripRef]);
  return { scrollPosition, isScrolling };
}
