/*
 * Keeps an element's outer and inner size in state, so that the component renders again when it
 * changes. Until the first measurement the sizes are zero.
 */
import { useLayoutEffect, useRef, useState } from "react";

interface Size {
  width: number;
  height: number;
  /** Without borders and inner spacing. */
  contentWidth: number;
  contentHeight: number;
}

const unmeasured: Size = { width: 0, height: 0, contentWidth: 0, contentHeight: 0 };

/** Measures the element to which the given reference is attached when the component first appears. */
export function useSize<Measured extends Element = HTMLDivElement>() {
  const sizeObserverRef = useRef<Measured>(null);
  const [size, setSize] = useState(unmeasured);

  useLayoutEffect(() => {
    const element = sizeObserverRef.current;
    if (!element) return;
    const observer = new ResizeObserver((entries) => {
      // The inline size is the width only in horizontal writing. An element that is not split
      // across columns has a single box, hence the index 0.
      for (const { borderBoxSize, contentBoxSize } of entries) {
        setSize({
          width: borderBoxSize[0]!.inlineSize,
          height: borderBoxSize[0]!.blockSize,
          contentWidth: contentBoxSize[0]!.inlineSize,
          contentHeight: contentBoxSize[0]!.blockSize,
        });
      }
    });
    // By default the content box is observed, so a change of border or padding that leaves it
    // alone is not reported.
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  return { sizeObserverRef, ...size };
}
